import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { ipcMain, type WebContents } from 'electron'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { AppError } from '../../src/models/core/app-error.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import type { LaunchSettings } from '../launch-settings.ts'
import type { Parts } from '../parts.ts'
import { setLocale } from '../ui-locale.ts'
import { createAppView } from '../window/app-window.ts'
import { createEditorGuard } from '../window/close-guards.ts'
import { createBridgeHandlers, installBridge } from './bridge-handlers.ts'

openStandin()

const server = createServer((request, response) => {
  response.setHeader('content-type', 'text/html')
  response.end(request.url === '/inner' ? 'inner' : '<iframe src="/inner"></iframe>')
})
const powerBlock = { wakeDisplay: vi.fn(), begin: vi.fn(), end: vi.fn() }
const parts: Parts = {}
const handlers = createBridgeHandlers({
  parts,
  stack: () => undefined,
  editor: createEditorGuard({ showDialog: async () => 0, isPublishing: () => false }),
  updates: { run: vi.fn(), openAvailable: vi.fn() },
  youtube: { start: vi.fn(), continue: vi.fn() },
  appInfo: () => ({}),
  changeLocale: async (locale) => ({ locale: setLocale(locale) }),
  openExternal: async () => {},
  powerBlock,
  clearPartition: async () => {},
})
const portOf = () => (server.address() as AddressInfo).port
const settings = () => ({ releaseTest: { port: portOf() } }) as LaunchSettings
let page: WebContents
const run = (code: string) => page.executeJavaScript(code)

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const localOrigin = `http://127.0.0.1:${portOf()}`
  setLocale('de')
  page = createAppView(settings()).webContents
  installBridge({ ipcMain, handlers, appPage: () => page, localOrigin })
  await page.loadURL(localOrigin)
})
afterAll(() => {
  setLocale('en')
  server.close()
})

test('only the interface itself gets the bridge, and nobody can change it', async () => {
  expect(await run('Object.isFrozen(vazuvedDesktop) && Object.keys(vazuvedDesktop).length')).toBe(50)
  expect(await run('"vazuvedDesktop" in document.querySelector("iframe").contentWindow')).toBe(false)
  const other = createAppView(settings()).webContents
  await other.loadURL(page.getURL())
  expect(await other.executeJavaScript('vazuvedDesktop.getState().catch((error) => error.message)')).toBe(
    'Untrusted IPC sender.',
  )
})

test('an interface without a choice of its own starts in the language of the program', async () => {
  expect(await run(`localStorage.getItem('radarez:locale')`)).toBe('de')
})

test('refusals reach the page in their own words, and leave things as they were', async () => {
  const refusal = (call: string) => run(`vazuvedDesktop.${call}.then(() => '', (error) => error.message)`)
  await run('vazuvedDesktop.setEditorState({ dirty: true, busy: false })')
  expect(await refusal('setEditorState({ dirty: 1, busy: false })')).toBe(
    'Editor state must contain boolean dirty and busy flags.',
  )
  expect(await refusal(`setUILocale('fr')`)).toBe('Unsupported UI language.')
  expect(await refusal(`cancelPublication({ publicationId: 'a/b' })`)).toBe('Ungültige Veröffentlichung.')
  expect(await refusal(`openAccount('tiktok')`)).toBe('Radarez startet noch. Versuche es gleich noch einmal.')
})

test('what is not there yet counts as idle', async () => {
  expect(await run('vazuvedDesktop.isPublicationActive()')).toBe(false)
  expect(await run('vazuvedDesktop.runPendingResearch()')).toEqual({ started: false, reason: 'unavailable' })
  expect(await run('vazuvedDesktop.syncTikTokStudio({})')).toEqual({ results: [] })
  expect(await run(`vazuvedDesktop.cancelPublication({ publicationId: 'a' })`)).toMatchObject({
    reason: 'not-running',
  })
})

test('only for a post that is due does a look at its account turn the display on', async () => {
  for (const request of [{ fresh: true }, { fresh: true, forDuePost: true }]) {
    await run(`vazuvedDesktop.inspectAccountProfile(${JSON.stringify(request)}).catch(() => {})`)
  }
  expect(powerBlock.wakeDisplay).toHaveBeenCalledOnce()
})

test.each(['research', 'proofs'] as const)(
  'while the window is busy with $0, no hidden checks begin, but whoever needs an account has a new look at it',
  async (part) => {
    const inspectAccount = vi.fn(async (_target: unknown) => ({}))
    const preflightAccounts = vi.fn(async ({ canWarm }: { canWarm: () => boolean }) => ({ began: canWarm() }))
    Object.assign(parts, { accounts: { inspectAccount, preflightAccounts }, [part]: { isBusy: () => true } })
    expect(await run('vazuvedDesktop.preflightAccounts({})')).toEqual({ began: false })
    await run('vazuvedDesktop.inspectAccountProfile({ fresh: true })')
    expect(inspectAccount).toHaveBeenCalledWith({ fresh: true })
    Object.assign(parts, { accounts: undefined, [part]: undefined })
  },
)

test('a publication keeps the computer awake and the accounts in place', async () => {
  const publisher = {
    isActive: vi.fn(() => false),
    brand: () => undefined,
    publishPublication: vi.fn(async () => ({ status: 'publishing' as const, publicationId: 'a' })),
    cancelPublication: vi.fn(),
  }
  parts.publisher = publisher
  publisher.publishPublication.mockRejectedValueOnce(new AppError('Nein.', { code: 'publisher-busy' }))
  const refused = await run('vazuvedDesktop.publishPublication({})')
  expect(refused).toEqual({ status: 'refused', code: 'publisher-busy', error: 'Nein.' })
  expect(powerBlock.end).toHaveBeenCalledOnce()
  const readOnly = Object.assign(new Error("EROFS: read-only file system, open '/a'"), { code: 'EROFS' })
  publisher.publishPublication.mockRejectedValueOnce(readOnly)
  const error = expect.stringContaining('schreibgeschützt')
  expect(await run('vazuvedDesktop.publishPublication({})')).toEqual({ status: 'refused', code: null, error })
  powerBlock.begin.mockClear()
  powerBlock.end.mockClear()
  await handlers.publishPublication({})
  publisher.isActive.mockReturnValue(true)
  expect([powerBlock.begin.mock.calls.length, powerBlock.end.mock.calls.length]).toEqual([1, 0])
  expect(await run('vazuvedDesktop.parkWorkspaceAccounts()')).toEqual({
    parked: false,
    reason: 'publication-active',
  })
  expect(await run('vazuvedDesktop.runPendingResearch()')).toEqual({ started: false, reason: 'busy' })
  parts.publisher = undefined
})

test('the page hears only news that it was promised', async () => {
  await run(`heard = []; for (const name of ['onAppCommand', 'onPublicationFinished', 'onAccountPreflight'])
    vazuvedDesktop[name]((news) => heard.push(news)); vazuvedDesktop.onAppCommand(1)(); 0`)
  const news: [string, unknown][] = [
    ['app-command', 'format-disk'],
    ['app-command', 'history-back'],
    ['publication-finished', { publicationId: 7, completed: true }],
    ['publication-finished', { publicationId: 'p', completed: 1 }],
    ['account-preflight', { workspaceId: 'main' }],
    ['account-preflight', { workspaceId: 'main', profiles: [], pendingProfileIds: [] }],
  ]
  for (const [name, value] of news) page.send(`vazuved-desktop:${name}`, value)
  await vi.waitFor(async () =>
    expect(await run('heard')).toEqual([
      'history-back',
      { publicationId: 'p', completed: false },
      { workspaceId: 'main', profiles: [], pendingProfileIds: [] },
    ]),
  )
})
