import { createHash } from 'node:crypto'
import { messageOf } from '../../../src/models/core/app-error.ts'
import { oneLine } from '../../../src/models/core/text.ts'
import type { PhotoManifest } from '../../../src/models/publishing/desktop-run.ts'
import type { PageDriver } from '../driver/page-driver.ts'
import { clockMs, until } from '../driver/steps.ts'
import type { SoundCandidate } from '../page/page-commands.ts'
import { FATAL_STEP, listKey } from '../publisher-settings.ts'
import { type MusicRecord, rankSounds } from './sound-choice.ts'
import { openSoundPicker } from './sound-picker-steps.ts'

/** A post that goes out without music, because the platform offers none. */
export interface OmittedMusic {
  omitted: true
  reason: 'photo-composer-music-unavailable'
  evidence: string
  observedAt: string
}

const STYLES = [
  'calm piano',
  'ambient instrumental',
  'acoustic guitar',
  'cinematic instrumental',
  'lofi instrumental',
  'gospel instrumental',
]
const SEARCH_FIELD = [
  'input[placeholder="Search sounds" i]',
  'input[placeholder="Search music" i]',
  'input[placeholder*="Musik suchen" i]',
  'input[placeholder*="Sounds suchen" i]',
].join(', ')
const SETTLED_AFTER_MS = 3000

const sourceTrackOf = ({ musicPreference }: PhotoManifest) =>
  musicPreference?.sourceTrack as { trackId?: string; title?: string } | null | undefined

/** Each publication begins with another style, and always with the same one. */
export function musicSearchPlan(manifest: PhotoManifest): string[] {
  const { publicationId, tiktokTitle, caption, nativeOptions } = manifest
  const key = publicationId || tiktokTitle || caption || ''
  const offset = (createHash('sha256').update(key).digest()[0] ?? 0) % STYLES.length
  const queries = [
    nativeOptions?.musicQuery,
    ...STYLES.slice(offset),
    ...STYLES.slice(0, offset),
    sourceTrackOf(manifest)?.title,
    'instrumental',
  ]
  return [...new Set(queries.map(oneLine).filter(Boolean))]
}

type Candidate = SoundCandidate & { score: number; query: string }

/** Takes a sound where Instagram's composer offers one. With `probeOnly`, nothing to choose is no failure yet. */
export async function chooseMusicLegacy(
  driver: PageDriver,
  manifest: PhotoManifest,
  { probeOnly = false }: { probeOnly?: boolean } = {},
): Promise<MusicRecord | OmittedMusic | undefined> {
  if (!(await openSoundPicker(driver))) return withoutPicker(driver, manifest, probeOnly)
  const candidate = await findSound(driver, manifest)
  if (!candidate) {
    throw new Error(
      'Kein eindeutig passender, für dieses Konto verfügbarer Musiktitel gefunden. Die Bilder bleiben vorbereitet.',
    )
  }
  const { label, query, score } = candidate
  if (!(await driver.page('select-sound', { label }))) {
    throw new Error('Der ausgewählte Musiktitel ist nicht mehr verfügbar.')
  }
  const title = oneLine(label)
    .replace(/\s+(?:Use|Verwenden|Auswählen|Select)$/i, '')
    .split(/ (?=\d{2}:\d{2})/)[0]
    ?.trim()
  if (!title) throw new Error('Der ausgewählte Musiktitel konnte nicht ausgelesen werden.')
  await until(
    driver.check,
    ({ text }) => oneLine(text).includes(title),
    'Die Plattform hat die Musikauswahl nicht bestätigt.',
  )
  const isRequested = query === manifest.nativeOptions?.musicQuery
  const match = score === 100 ? 'source' : isRequested ? 'requested-search' : 'topic-mood'
  return { title, match, query, observedAt: new Date().toISOString() }
}

async function withoutPicker(
  driver: PageDriver,
  { nativeOptions }: PhotoManifest,
  probeOnly: boolean,
): Promise<OmittedMusic | undefined> {
  const { stable, reason } = await driver.page('music-availability')
  const isOptional = nativeOptions?.instagramMusicOptional === true
  if (isOptional && stable) {
    return {
      omitted: true,
      reason: 'photo-composer-music-unavailable',
      evidence: reason,
      observedAt: new Date().toISOString(),
    }
  }
  if (probeOnly) return undefined
  throw new Error(
    isOptional
      ? 'Instagram-Musik ist nicht eindeutig verfügbar oder nicht verfügbar. Es wird nicht ohne bestätigten Composer-Hinweis veröffentlicht.'
      : 'Die Plattform bietet in diesem Foto-Composer keine Musikauswahl an. Es wird nicht ohne Musik veröffentlicht.',
  )
}

async function findSound(driver: PageDriver, manifest: PhotoManifest): Promise<Candidate | undefined> {
  const track = sourceTrackOf(manifest)
  for (const query of musicSearchPlan(manifest)) {
    if (await driver.page('field', { selector: SEARCH_FIELD })) {
      await driver.fill(SEARCH_FIELD, query)
      await driver.page('field', { selector: SEARCH_FIELD, focus: true })
      await driver.enter()
    }
    const source = query === oneLine(track?.title) ? track : null
    const found = await matchIn(driver, query, source?.trackId ?? null)
    if (found) return { ...found, query }
  }
  return undefined
}

async function matchIn(driver: PageDriver, query: string, trackId: string | null) {
  const startedAt = clockMs()
  let lastKey = ''
  let equalReads = 0
  let rows: SoundCandidate[] = []
  const read = async () => {
    rows = (await driver.page('sound-candidates', { trackId })) ?? []
    const key = listKey(rows)
    equalReads = key === lastKey ? equalReads + 1 : 1
    lastKey = key
    return rankSounds(rows, { trackId }, query)
  }
  const isSettled = () => rows.length > 0 && equalReads >= 3 && clockMs() - startedAt >= SETTLED_AFTER_MS
  try {
    await until(read, (found) => found || isSettled(), 'No sound matches yet.', 10_000)
  } catch (error) {
    if (FATAL_STEP.test(messageOf(error))) throw error
  }
  return rankSounds(rows, { trackId }, query)
}
