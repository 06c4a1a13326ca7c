import { afterAll, beforeAll, expect, test } from 'vitest'
import { type PlatformPages, startPlatformPages } from '../support/platform-pages.ts'
import { createTikTokLibrary, TIKTOK } from '../support/platforms/tiktok-library.ts'
import { type RunningProgram, startProgram } from '../support/start-program.ts'

const tiktok = createTikTokLibrary([])
let platforms: PlatformPages
let program: RunningProgram

beforeAll(async () => {
  platforms = await startPlatformPages([TIKTOK], tiktok.answer)
  program = await startProgram({ switches: platforms.switches })
  await program.opened()
})
afterAll(async () => {
  await program?.end()
  platforms?.close()
})

/** Runs code in the interface's page. */
const inPage = (code: string) =>
  program.atDesk(
    ({ pageAt }, text) => pageAt((address) => address.startsWith('http:'))?.executeJavaScript(text),
    code,
  )
/** Whatever the machine is doing meanwhile. */
const until = (code: string) => expect.poll(() => inPage(code), { timeout: 90_000 }).toBeTruthy()

const press = (label: string) =>
  until(`(() => {
    const button = [...document.querySelectorAll('main button')].find((each) => each.textContent === '${label}')
    if (!button || button.disabled) return false
    button.click()
    return true
  })()`)

const says = (text: string) => until(`document.querySelector('main').innerText.includes('${text}')`)

test('a search that TikTok stops shows its page, and goes on once its person has helped', async () => {
  tiktok.treatments.set('/search', 'captcha')
  await inPage(`fetch('/api/public-research', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ keyword: 'slow mornings' }),
  }).then(() => {
    location.hash = '#discover'
    // Lasts as long as the search does.
    void vazuvedDesktop.runPendingResearch()
  })`)
  await says('TikTok wants a quick check')
  // Its worker has then ended, and can be called again.
  await until(`vazuvedDesktop.getState().then(({ surface }) => surface === 'research')`)

  tiktok.treatments.set('/search', 'login')
  await press('Continue')
  await says('Sign in to TikTok')
})
