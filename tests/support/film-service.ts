import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { BrowserContext } from 'playwright'
import { ffmpegPath } from '../../server/video/media-tools.ts'
import { canMount } from './read-only-disk.ts'
import { keepFromService, letReachService, serveToPages } from './service-for-pages.ts'
import { type RunningService, startService } from './start-service.ts'

let service: RunningService
let tools = ''
let emptyDisk = () => {}

/** The real one computes two seconds for the smallest film, so equal ones are made once. */
const ffmpeg = `#!/bin/bash
here=\${0%/*} film=\${*: -1}
while [ -e "$here/hangs" ]; do sleep 0.5; done
read -r made _ < <(cksum <<< "\${*//"\${film%/*}"/}")
[ -e "$here/$made" ] || { "${ffmpegPath()}" "$@" && cp "$film" "$here/$made"; } && cp "$here/$made" "$film"
`

async function open(data?: string): Promise<void> {
  const env = { DIVIDARO_FFMPEG: join(tools, 'ffmpeg'), RADAREZ_VIDEO_ENCODER: 'libx264' }
  service = await startService({ data, env })
  serveToPages(service)
}

/** A slideshow whose reel is planned for tomorrow, made of its slides. Answers its id. */
async function planReel(): Promise<string> {
  // Whoever only starts the tests needs none of it.
  const { aDraft, aReviewedRequest } = await import('./publishing.ts')
  const ask = async (path: string, body: object) => (await service.request(`/api/${path}`, { body })).body
  const { id: draftId } = await ask('drafts', aDraft({ id: crypto.randomUUID() }))
  const wish = { draftId, channels: ['instagram'], instagramMediaType: 'reel' }
  const { id: publicationId, reviewToken } = await ask('publications', await aReviewedRequest(wish))
  const slotAt = new Date(Date.now() + 86_400_000).toISOString()
  await ask('schedule/jobs', { publicationId, reviewToken, slotAt, idempotencyKey: `plan-${publicationId}` })
  return draftId
}

/** What browser tests do to a service that makes films, and to what it needs for them. */
const steps = {
  async start(profile: BrowserContext) {
    await letReachService(profile)
    tools = await mkdtemp(join(tmpdir(), 'radarez-ffmpeg-'))
    await open()
  },
  async kill() {
    await service.kill()
    await open(service.data)
  },
  async end(profile: BrowserContext) {
    serveToPages(null)
    await keepFromService(profile)
    await service.kill()
    for (const folder of [service.data, tools])
      await rm(folder, { recursive: true, force: true, maxRetries: 3 })
  },
  /** Undoes all that follow. */
  async mend() {
    await writeFile(join(tools, 'ffmpeg'), ffmpeg, { mode: 0o700 })
    await rm(join(tools, 'hangs'), { force: true })
    emptyDisk()
    emptyDisk = () => {}
  },
  hangFfmpeg: () => writeFile(join(tools, 'hangs'), ''),
  removeFfmpeg: () => rm(join(tools, 'ffmpeg')),
  planReel,
  /** Answers whether it could. */
  async fillDisk() {
    if (!canMount) return false
    const folder = join(service.data, 'video-exports')
    await mkdir(folder, { recursive: true })
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=4k', 'tmpfs', folder])
    emptyDisk = () => execFileSync('umount', ['--lazy', folder])
    return true
  },
}

export type FilmStep = keyof typeof steps

export const filmService = async (step: FilmStep, profile: BrowserContext): Promise<unknown> =>
  steps[step](profile)
