import { join } from 'node:path'
import { WebContentsView } from 'electron'
import type { AccountProfile } from '../../src/models/bridge/account-types.ts'
import { recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { accountOrigin } from '../accounts/account-platforms.ts'
import { fence } from '../accounts/account-views.ts'
import { bounded } from '../bounded.ts'
import type { PartsContext } from '../compose.ts'
import { isPublishing, type StudioMetrics } from '../parts.ts'
import { serviceHeaders } from '../service/service-headers.ts'
import { livePage, openAddress, UNSEEN_PAGE } from '../window/page-tools.ts'
import { createStudioMetricsSync, type StudioPayload } from './studio-metrics.ts'

const LABEL = 'TikTok-Studio-Zahlen'
const FIRST_PASS_MS = 180_000
const PASS_MS = 3_600_000
const LOAD_LIMIT_MS = 25_000
const POST_LIMIT_MS = 20_000

/** A page of the account that nobody sees, high enough to list about 30 posts at once. */
export async function createStudioMetricsView(
  { partition, platform }: AccountProfile,
  address: string,
): Promise<WebContentsView> {
  if (!partition || platform !== 'tiktok') throw new Error('TikTok-Kontoprofil ist nicht verfügbar.')
  const view = new WebContentsView({ webPreferences: { partition, ...UNSEEN_PAGE, spellcheck: false } })
  view.setBounds({ x: 0, y: 0, width: 1280, height: 4000 })
  fence(view.webContents, (target) => accountOrigin(platform, target))
  try {
    await bounded(openAddress(view.webContents, address), LOAD_LIMIT_MS, LABEL)
    return view
  } catch (error) {
    livePage(view)?.close()
    throw error
  }
}

/** Reads the numbers of every TikTok account about once a day while the program is open. */
export function createStudioMetrics({ settings, parts }: PartsContext): StudioMetrics {
  const { localOrigin, dataDir } = settings

  async function tell(
    path: string,
    payload: StudioPayload | { workspaceId: string; platform: string; source: string },
  ) {
    const reply = await fetch(`${localOrigin}/api/${path}`, {
      method: 'POST',
      headers: { ...serviceHeaders(localOrigin, payload.workspaceId), 'Content-Type': 'application/json' },
      body: JSON.stringify(payload),
      signal: AbortSignal.timeout(POST_LIMIT_MS),
    })
    const answer = recordOf(await reply.json().catch(() => ({})))
    if (reply.ok) return answer
    throw new Error(textForm(answer.error) || 'TikTok-Studio-Zahlen konnten nicht gespeichert werden.')
  }

  const sync = createStudioMetricsSync({
    listProfiles: async () => (await parts.accounts?.listAccountProfiles()) ?? [],
    createView: createStudioMetricsView,
    post: (payload: StudioPayload) => tell('results/tiktok-studio', payload),
    busy: () => isPublishing(parts) || (parts.research?.isBusy() ?? false),
    file: join(dataDir, 'tiktok-studio-sync.json'),
    onResult(result) {
      console.log(`[Radarez] ${LABEL} ${JSON.stringify(result)}`)
      const { profileId, status } = result
      // Planned posts need this account, too: its owner should hear of it before their time.
      if (status === 'login-required') {
        parts.accounts?.inspectAccount({ profileId, fresh: true }).catch(() => {})
      }
    },
  })
  const pass = () => void sync.run().catch(() => {})
  setTimeout(pass, FIRST_PASS_MS).unref()
  setInterval(pass, PASS_MS).unref()
  return {
    run: sync.run,
    async forget({ platform, workspaceId }) {
      if (platform !== 'tiktok') return
      const others = (await parts.accounts?.listAccountProfiles({ workspaceId })) ?? []
      // The next reading of another one takes its place by itself.
      if (others.some((other) => other.platform === platform)) return
      await tell('channels/metrics/disconnect', { workspaceId, platform, source: 'tiktok-studio' })
    },
  }
}
