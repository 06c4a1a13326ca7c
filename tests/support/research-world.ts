import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright'
import { expect } from 'vitest'
import { findBrowser } from '../../scripts/find-browser.ts'
import { bundleExtension } from '../../scripts/research-extension.ts'
import type { PublicResearchJob } from '../../src/models/research/research-job.ts'
import type { WorkerGlobals, WorkerHost } from '../../src/models/research/worker-host.ts'
import { type PlatformPages, startPlatformPages } from './platform-pages.ts'
import {
  createTikTokLibrary,
  type LibraryPost,
  TIKTOK,
  TIKTOK_IMAGES,
  type TikTokLibrary,
} from './platforms/tiktok-library.ts'
import { type RunningService, startService } from './start-service.ts'

const routePictures = fileURLToPath(new URL('./route-pictures.ts', import.meta.url))

export interface ResearchWorld {
  service: RunningService
  tiktok: TikTokLibrary
  pages: PlatformPages
  /** Starts a search as a person does, and returns its id. */
  search(wish: { keyword: string; [field: string]: unknown }): Promise<string>
  /** The posts that the search has found, as Discover shows them. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read straight into replies
  found(id: string): Promise<any[]>
  pairingCode(): Promise<string>
  job(id: string): Promise<PublicResearchJob>
  steer(id: string, action: 'cancel' | 'resume' | 'restart'): Promise<void>
  /** Until the search is in this state. */
  reaches(id: string, status: PublicResearchJob['status']): Promise<PublicResearchJob>
  stop(): Promise<void>
}

/** The real service, and TikTok's public pages with these posts. */
export async function startResearchWorld(
  posts: LibraryPost[],
  { data, env }: { data?: string; env?: Record<string, string> } = {},
): Promise<ResearchWorld> {
  const tiktok = createTikTokLibrary(posts)
  const pages = await startPlatformPages([TIKTOK, TIKTOK_IMAGES], tiktok.answer)
  const service = await startService({
    data,
    env: {
      ...env,
      VAZUVED_RESEARCH_DISABLE_BROWSER_WAKE: '1',
      NODE_OPTIONS: `--import ${routePictures}`,
      FAKE_PICTURES: String(pages.port),
    },
  })
  const ask = async (path: string, body?: object) => {
    const answer = await service.request(path, { body, locale: 'de', headers: { Origin: service.url } })
    expect(answer.status, JSON.stringify(answer.body)).toBeLessThan(300)
    return answer.body
  }
  const follow = (id: string) => ask(`/api/public-research?jobId=${id}`)
  const job = async (id: string): Promise<PublicResearchJob> => (await follow(id)).job
  return {
    service,
    tiktok,
    pages,
    job,
    found: async (id) => (await follow(id)).posts,
    pairingCode: async () => (await ask('/api/pairing', {})).token,
    search: async (wish) => (await ask('/api/public-research', wish)).job.id,
    async steer(id, action) {
      await ask('/api/public-research', { action, jobId: id, keyword: 'any' })
    },
    async reaches(id, status) {
      await expect
        .poll(
          async () => {
            const { status: now, events } = await job(id)
            return now === status ? now : `${now}: ${events.at(-1)?.text}`
          },
          { timeout: 60_000 },
        )
        .toBe(status)
      return job(id)
    },
    async stop() {
      await service.stop()
      pages.close()
    },
  }
}

export interface ResearchBrowser {
  /** The extension's own page. */
  page: Page
  /** Changes the worker's surroundings while it runs. */
  setHost(values: Partial<WorkerHost>): Promise<void>
  close(): Promise<void>
}

/** A real browser with the extension, as a person installs it. */
export async function openResearchBrowser(
  { service, pages }: ResearchWorld,
  host: Partial<WorkerHost> = {},
): Promise<ResearchBrowser> {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-extension-'))
  const extension = await bundleExtension(join(folder, 'extension'))
  const script = join(extension, 'worker.js')
  const values = { serviceAddresses: [service.url], pace: 0.05, ...host }
  await writeFile(
    script,
    `globalThis.VAZUVED_RESEARCH_HOST = ${JSON.stringify(values)};\n${await readFile(script, 'utf8')}`,
  )
  const context = await chromium.launchPersistentContext(join(folder, 'profile'), {
    executablePath: findBrowser('full'),
    headless: false,
    ignoreDefaultArgs: ['--disable-extensions'],
    args: [
      '--headless=new',
      `--disable-extensions-except=${extension}`,
      `--load-extension=${extension}`,
      ...pages.switches,
    ],
  })
  const worker = context.serviceWorkers()[0] ?? (await context.waitForEvent('serviceworker'))
  const page = await context.newPage()
  await page.goto(new URL('page.html', worker.url()).href)
  return {
    page,
    async setHost(values) {
      await worker.evaluate((changes) => {
        Object.assign((globalThis as unknown as WorkerGlobals).VAZUVED_RESEARCH_HOST ?? {}, changes)
      }, values as object)
    },
    async close() {
      await context.close()
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
