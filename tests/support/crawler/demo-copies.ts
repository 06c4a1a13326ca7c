import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { fileURLToPath } from 'node:url'
import { fillWithDemoData } from '../../../scripts/dev/demo-data.ts'
import { FAKE_KEY, startFakeProviders } from '../fake-providers.ts'
import { HOME_NETWORK } from '../phone-door.ts'
import { type RunningService, startService } from '../start-service.ts'
import { storeTroubles } from './troubles.ts'

const root = fileURLToPath(new URL('../../..', import.meta.url))

export interface DemoCopies {
  /** The demo data as they were filled in. */
  template: string
  /** Starts a service on a copy of its own, which goes when the service stops. */
  start(port?: string): Promise<RunningService>
  remove(): Promise<void>
}

/** Demo data that may be changed and deleted at will, with AI providers that answer from here. */
export async function makeDemoCopies({ hasTroubles = false } = {}): Promise<DemoCopies> {
  const fakes = await startFakeProviders()
  const env = {
    FAKE_PROVIDERS: fakes.url,
    RADAREZ_PINTEREST_STUB: '1',
    RADAREZ_API_CHANNELS_STUB: '1',
    RADAREZ_HOOK_LAB_STUB: '1',
    RADAREZ_TRANSLATE_STUB: '1',
    NODE_OPTIONS: `--import=${new URL('../route-providers.ts', import.meta.url).href} --import=${HOME_NETWORK}`,
  }
  const folder = await mkdtemp(join(tmpdir(), 'radarez-crawl-'))
  const template = join(folder, 'template')
  await mkdir(template)
  const first = await startService({ data: template, env })
  await fillWithDemoData({ url: first.url, data: template, root, inPlainColours: true })
  await first.kill()
  await storeYoutubeChannel(template)
  if (hasTroubles) storeTroubles(template)

  let copies = 0
  return {
    template,
    async start(port = '0') {
      const data = join(folder, `copy-${++copies}`)
      await mkdir(data)
      for (const name of await readdir(template)) {
        if (name === 'service.lock') continue
        // Pictures are never written in place, so that links do.
        const how = /^(media|publications)$/.test(name) ? '-al' : '-a'
        execFileSync('cp', [how, join(template, name), data])
      }
      // Posts remember where their pictures lie.
      const library = new DatabaseSync(join(data, 'library.sqlite'))
      library.prepare('UPDATE docs SET value = replace(value, ?, ?)').run(`${template}/`, `${data}/`)
      library.close()
      const service = await startService({ data, env: { ...env, PORT: port } })
      const login = { identifier: 'loma.bsky.social', appPassword: 'abcd-efgh-ijkl-mnop' }
      await service.request('/api/api-channels/bluesky', { body: login })
      // Nothing but a voice, so that texts and pictures are made as before.
      const key = { provider: 'elevenlabs', apiKey: FAKE_KEY }
      await service.request('/api/ai/credentials', { body: key })
      return {
        ...service,
        async stop() {
          await service.kill()
          await rm(data, { recursive: true, force: true })
        },
      }
    },
    async remove() {
      await fakes.stop()
      await rm(folder, { recursive: true, force: true })
    },
  }
}

/** As if it had been connected on a computer whose keychain is elsewhere. */
function storeYoutubeChannel(data: string): Promise<void> {
  const channelId = 'UCloma12345678'
  const account = { id: `youtube-${channelId}`, channelId, title: 'Loma Mornings', workspaceIds: ['main'] }
  const accounts = [{ ...account, connectionState: 'reconnect-required' }]
  return writeFile(join(data, 'youtube-accounts.json'), JSON.stringify({ version: 1, accounts }))
}
