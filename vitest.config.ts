import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { BRIEF_PAGES, findBrowser } from './scripts/find-browser.ts'
import LongFirst from './scripts/long-first.ts'
import { sharedTests, threadTests } from './scripts/shared-tests.ts'
import type { FilmStep } from './tests/support/film-service.ts'
import { serviceForPages } from './tests/support/service-for-pages.ts'

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

/** Some thousand processes start in a run, most of them from the same sources. */
process.env.NODE_COMPILE_CACHE ??= path('./node_modules/.cache/compiled')
/** On Linux, memory of pictures is kept for the next ones: getting it anew takes longer than encoding them. */
process.env.MALLOC_MMAP_THRESHOLD_ ??= String(32 * 2 ** 20)
process.env.MALLOC_TRIM_THRESHOLD_ ??= String(256 * 2 ** 20)
/** The tests keep all cores busy: more helping threads in each process finish nothing sooner, and compute more. */
process.env.NODE_OPTIONS = [process.env.NODE_OPTIONS, '--v8-pool-size=1'].join(' ')

/** Signs are polled for, so only a failure waits to the end. What a starved machine failed gets a second try; the summary names it. */
const patience = {
  retry: 1,
  expect: { poll: { timeout: 15_000 } },
  setupFiles: [path('./tests/support/patience.ts')],
}

const inNode = {
  ...patience,
  sequence: { groupOrder: 0 },
  // Some of them always wait for a page, a film or a service.
  maxWorkers: availableParallelism() + 4,
  environment: 'node',
  testTimeout: 120_000,
  hookTimeout: 120_000,
} as const

/** Neither the single parts nor the whole product keep all cores busy by themselves: they run side by side. */
const inWindows = { ...patience, sequence: { groupOrder: 1 }, maxWorkers: availableParallelism() }

const inThread = {
  ...inNode,
  setupFiles: [...patience.setupFiles, path('./tests/support/own-windows.ts')],
  pool: 'threads' as const,
}

// *.test.ts runs in Node, *.test.tsx in a real browser, tests/e2e drives the whole product.
export default defineConfig({
  test: {
    reporters: ['default', './scripts/summary-reporter.ts'],
    sequence: { sequencer: LongFirst },
    projects: [
      {
        resolve: { alias: { electron: path('./desktop/standin/index.ts') } },
        test: {
          name: 'shared',
          ...inThread,
          setupFiles: [...inThread.setupFiles, path('./tests/support/known-english.ts')],
          include: sharedTests,
          isolate: false,
        },
      },
      {
        resolve: { alias: { electron: path('./desktop/standin/index.ts') } },
        test: { name: 'threads', ...inThread, include: threadTests },
      },
      {
        resolve: { alias: { electron: path('./desktop/standin/index.ts') } },
        test: {
          name: 'node',
          ...inNode,
          include: ['{src,server,desktop,extension,scripts}/**/*.test.ts'],
          exclude: [...sharedTests, ...threadTests],
        },
      },
      {
        plugins: [react(), serviceForPages()],
        publicDir: path('./public'),
        optimizeDeps: {
          include: [
            'react',
            'react-dom',
            'react-dom/client',
            'react/jsx-dev-runtime',
            'lucide',
            'vitest-browser-react',
          ],
        },
        test: {
          name: 'browser',
          ...inWindows,
          setupFiles: [...patience.setupFiles, path('./tests/support/in-english.ts')],
          include: ['src/**/*.test.tsx'],
          testTimeout: 30_000,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            commands: {
              modelResults: async () => (await import('./tests/support/model-results.ts')).modelResults(),
              filmService: async ({ context }, step: FilmStep) =>
                (await import('./tests/support/film-service.ts')).filmService(step, context),
            },
            provider: playwright({ launchOptions: { executablePath: findBrowser(), args: BRIEF_PAGES } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        resolve: { alias: { electron: path('./desktop/standin/index.ts') } },
        test: {
          name: 'e2e',
          ...inWindows,
          setupFiles: [
            ...patience.setupFiles,
            path('./tests/support/until-built.ts'),
            path('./tests/support/close-windows.ts'),
            path('./tests/support/tell-pages.ts'),
          ],
          environment: 'node',
          // Films are only looked at here: the quickest encoding takes half as long as that of the product.
          env: { DIVIDARO_FFMPEG: process.env.DIVIDARO_FFMPEG ?? path('./tests/support/quick-ffmpeg') },
          include: ['tests/e2e/**/*.test.ts'],
          globalSetup: ['./tests/e2e/build-interface.ts', './tests/e2e/bundle-service.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
})
