/*
 * Shows a small start window whose page is built as one HTML string and loaded from a data:
 * address. As the page runs no scripts, its buttons are links with a scheme of their own: the main
 * process stops the navigation, reads the choice from the address and resolves the promise that
 * showFailure returned. Every page drawn gets a new question number, which its links carry, so a
 * late click on a replaced page can't answer a later question. Closing the window answers a
 * waiting question with quit.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { BrowserWindow } from 'electron'
import type { UiLocale } from '../ui-locale.ts'

const ACTION_SCHEME = 'radarez-splash://'

const texts = {
  de: {
    starting: 'Wird gestartet …',
    failedTitle: 'Start fehlgeschlagen',
    failedDetail: 'Der lokale Dienst antwortet nicht.',
    retry: 'Erneut versuchen',
    quit: 'Beenden',
  },
  en: {
    starting: 'Starting…',
    failedTitle: 'Couldn’t start',
    failedDetail: 'The local service isn’t responding.',
    retry: 'Try again',
    quit: 'Quit',
  },
}

export type SplashChoice = 'retry' | 'quit'

export interface Splash {
  window: BrowserWindow
  showStarting(): void
  /** Resolves with what the user chooses; closing the window counts as `quit`. */
  showFailure(reason?: string): Promise<SplashChoice>
  close(): void
}

interface SplashOptions {
  locale: UiLocale
  /** Of the application. */
  root: string
  /**
   * Called when the window closes without close() of the splash having been called first.
   */
  onClosedByUser(): void
}

/** A small window without scripts that shows at once, while everything else still starts. */
export function createSplash({ locale, root, onClosedByUser }: SplashOptions): Splash {
  const icon = readIcon(root)
  // Resolver of the question that waits for an answer; undefined while none does.
  let choose: ((choice: SplashChoice) => void) | undefined
  let closedByProgram = false
  /** Tells the buttons of one question from those of the next. */
  let question = 0
  // The latest page, kept so that load() can bring it back after a stale click.
  let address = ''

  const window = new BrowserWindow({
    width: 440,
    height: 300,
    center: true,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    title: 'Radarez',
    titleBarStyle: 'hiddenInset',
    backgroundColor: '#0a0a0a',
    show: false,
    webPreferences: {
      sandbox: true,
      contextIsolation: true,
      javascript: false,
      webSecurity: true,
      devTools: false,
    },
  })
  const page = window.webContents

  // Clears the resolver before calling it, so a second click, or the window closing after a
  // choice, finds nothing left to settle.
  function settle(choice: SplashChoice): void {
    const settleChoice = choose
    choose = undefined
    settleChoice?.(choice)
  }

  function show(state: keyof typeof contents, reason?: string): void {
    if (window.isDestroyed()) return
    // Counts starting pages too: the first one is 1, so the first failure page asks question 2.
    question += 1
    const html = splashPage({ locale, state, icon, reason, question })
    // Encoding is needed because the styles contain # and %, which would otherwise start a
    // fragment or an escape within the address.
    address = `data:text/html;charset=utf-8,${encodeURIComponent(html)}`
    load()
  }

  function load(): void {
    // A load that is cut short by the next one rejects; that is expected here and must not surface
    // as an unhandled rejection.
    window.loadURL(address).catch(() => {})
  }

  // The window is created hidden and appears once its first page can be painted, so no empty frame
  // shows.
  window.once('ready-to-show', () => window.show())
  // Runs for both ways of closing. Code that awaits the choice goes on only after this handler has
  // returned, hence after onClosedByUser.
  window.on('closed', () => {
    settle('quit')
    if (!closedByProgram) onClosedByUser()
  })
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  // Fires for links clicked in the page but not for loadURL, so load() doesn't end up here again.
  // Whatever the target, the page itself never navigates.
  page.on('will-navigate', (event) => {
    event.preventDefault()
    if (!event.url.startsWith(ACTION_SCHEME)) return
    const [action, asked] = event.url.slice(ACTION_SCHEME.length).split('/')
    // The second click of two comes from a page that is on its way out, and may have kept the next one from loading.
    if (asked !== String(question)) load()
    else if (action === 'retry' || action === 'quit') settle(action)
  })
  // Comes after the listeners are in place, so that none of them misses an event of the first
  // page.
  show('starting')

  return {
    window,
    showStarting: () => show('starting'),
    showFailure(reason) {
      // The closed event has already passed, so nothing would ever settle a new promise.
      if (window.isDestroyed()) return Promise.resolve('quit')
      show('failed', reason)
      return new Promise((resolve) => {
        choose = resolve
      })
    },
    close() {
      // Must be set before the window closes, because the closed handler reads it to tell the
      // program from the user.
      closedByProgram = true
      if (!window.isDestroyed()) window.close()
    },
  }
}

/** The product's mark, from the built interface or its sources. */
function readIcon(root: string): string {
  // The first folder with a readable icon wins. If neither has one, the page gets a plain square
  // drawn by the styles, and the start goes on.
  for (const folder of ['dist/app', 'public']) {
    try {
      const icon = readFileSync(join(root, folder, 'brand/ribbon/app-icon-128.png'))
      return `<img src="data:image/png;base64,${icon.toString('base64')}" width="64" height="64" alt="">`
    } catch {
      // Perhaps in the next folder.
    }
  }
  return '<div class="mark"></div>'
}

function escapeHtml(text: string): string {
  // Turns each special character into its numeric entity, so < becomes &#60;. Quotes are included,
  // which keeps a text whole inside an attribute as well.
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)
}

/**
 * In characters. A longer reason gets a smaller icon and tighter padding, to leave it more room.
 */
const LONG_REASON = 120

type Texts = Record<keyof (typeof texts)['en'], string>

/**
 * The keys are the states that show() accepts. Both functions take the same parameters, so
 * splashPage can call either without telling them apart.
 */
const contents = {
  starting: (text: Texts, _question: number) => `
    <h1>Radarez</h1>
    <p role="status">${text.starting}</p>
    <div class="track"><div class="bar"></div></div>`,
  failed: (text: Texts, question: number) => `
    <h1>${text.failedTitle}</h1>
    <p role="alert">${text.failedDetail}</p>
    <nav><a class="primary" href="${ACTION_SCHEME}retry/${question}">${text.retry}</a><a href="${ACTION_SCHEME}quit/${question}">${text.quit}</a></nav>`,
}

function splashPage({
  locale,
  state,
  icon,
  reason,
  question,
}: {
  locale: UiLocale
  state: keyof typeof contents
  icon: string
  reason: string | undefined
  question: number
}): string {
  const wording = texts[locale === 'de' ? 'de' : 'en']
  // The caller's reason replaces the standard detail before escaping, so it passes through
  // escapeHtml like the fixed texts. The cast restores the keys that Object.fromEntries forgets.
  const text = Object.fromEntries(
    Object.entries({ ...wording, failedDetail: reason ?? wording.failedDetail }).map(([key, value]) => [
      key,
      escapeHtml(value),
    ]),
  ) as Texts
  return `<!doctype html>
<html lang="${locale === 'de' ? 'de' : 'en'}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">
<title>Radarez</title>
<style>${styles}</style>
</head>
<body data-state="${state}">
  <main${reason && reason.length > LONG_REASON ? ' class="long"' : ''}>${icon}${contents[state](text, question)}
  </main>
</body>
</html>`
}

/**
 * The whole body drags the window, and a drag region swallows clicks; links and long reasons
 * therefore opt out with no-drag.
 */
const styles = `
  :root { color-scheme: dark }
  * { box-sizing: border-box; margin: 0 }
  body {
    height: 100vh; display: grid; place-items: center; background: #0a0a0a; color: #f2f2f2;
    font: 13px/20px Inter, -apple-system, system-ui, sans-serif;
    user-select: none; -webkit-app-region: drag; cursor: default;
  }
  main {
    display: flex; flex-direction: column; align-items: center; gap: 8px; max-height: 100vh; padding: 24px;
    text-align: center;
  }
  main > * { flex: none }
  img, .mark { margin-bottom: 12px }
  /* However much there is to say, both buttons show. */
  [role='alert'] { flex-shrink: 1; overflow-y: auto }
  .long { padding: 16px 24px }
  .long > :is(img, .mark) { width: 32px; height: 32px; margin: 0 }
  .long > nav { margin-top: 8px }
  .long > p { -webkit-app-region: no-drag }
  .mark { width: 64px; height: 64px; border-radius: 14px; background: #5b9dff }
  h1 { font-size: 20px; line-height: 26px; font-weight: 600; letter-spacing: -0.018em }
  p { color: #b0b0b0 }
  .track { width: 160px; height: 3px; margin-top: 14px; border-radius: 2px; background: #262626; overflow: hidden }
  .bar { width: 40%; height: 100%; border-radius: 2px; background: #5b9dff; animation: pass 1.4s ease-in-out infinite }
  @keyframes pass { from { transform: translateX(-100%) } to { transform: translateX(250%) } }
  @media (prefers-reduced-motion: reduce) { .bar { width: 100%; opacity: 0.5; animation: none } }
  nav { display: flex; gap: 8px; margin-top: 16px }
  a {
    height: 32px; padding: 6px 14px; border-radius: 8px; background: #1c1c1c; box-shadow: inset 0 0 0 1px #333333;
    color: #f2f2f2; font-weight: 500; text-decoration: none; -webkit-app-region: no-drag; -webkit-user-drag: none;
  }
  a:hover { background: #262626 }
  .primary { background: #5b9dff; box-shadow: none; color: #06152e; font-weight: 600 }
  .primary:hover { background: #78aeff }
  a:focus-visible { outline: 2px solid #8cbaff; outline-offset: 2px }
`
