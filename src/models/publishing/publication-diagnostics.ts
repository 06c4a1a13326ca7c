import { publicationDisplayChannels } from './publication-history.ts'
import { publicationIssue } from './publication-issues.ts'
import { projectPublicationChannel } from './publication-state.ts'
import type { PublicationRecord } from './publication-types.ts'

const safeId = (value: unknown) =>
  typeof value === 'string' && /^[A-Za-z0-9_-]{1,100}$/.test(value) ? value : null

function isoTime(value: string | null | undefined): string | null {
  const time = Date.parse(value ?? '')
  return Number.isNaN(time) ? null : new Date(time).toISOString()
}

const shownTransports = ['desktop', 'browser', 'extension']
const shownChannels = ['tiktok', 'instagram', 'youtube']

/**
 * What a user can copy to ask for help. Only the fields named here leave the record: no texts, pictures, addresses,
 * accounts or tokens.
 */
export function publicationDiagnostics(publication: PublicationRecord = {}): string {
  const { id, workspaceId, updatedAt, createdAt, transport = '', images, imageHashes } = publication
  const slides = [imageHashes, images].find((list) => Array.isArray(list)) ?? []
  return JSON.stringify(
    {
      app: 'Dividaro',
      publicationId: safeId(id),
      workspaceId: safeId(workspaceId),
      updatedAt: isoTime(updatedAt || createdAt),
      transport: shownTransports.includes(transport) ? transport : 'unknown',
      slides: slides.length,
      channels: publicationDisplayChannels(publication)
        .filter(([channel]) => shownChannels.includes(channel))
        .map(([channel, state]) => {
          const { status, confirmed, active } = projectPublicationChannel(state, channel, publication)
          return {
            channel,
            status,
            confirmed,
            active,
            updatedAt: isoTime(state.updatedAt || state.completedAt),
            issue: state.error ? publicationIssue(state.error) : null,
          }
        }),
    },
    null,
    2,
  )
}
