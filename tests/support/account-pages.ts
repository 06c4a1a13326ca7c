import { type PageAnswer, type PlatformPages, startPlatformPages } from './platform-pages.ts'
import { ownProfile } from './platforms/instagram.ts'

const TIKTOK = 'www.tiktok.com'
const INSTAGRAM = 'www.instagram.com'
const ACCOUNT_MAIL = 'account.proton.me'
const MAIL = 'mail.proton.me'

/**
 * `building`: the page never shows whose it is. `silent`: it never loads. `broken`: it can't be reached. `endless`: its
 * last script never comes.
 */
type Treatment = 'captcha' | 'expired' | 'building' | 'silent' | 'broken' | 'endless'

export interface AccountPages extends PlatformPages {
  /** How the platforms treat an account. Without an entry it is simply signed in. */
  treatments: Map<string, Treatment>
}

type OwnPage = (host: string, path: string, handle: string) => string | undefined | Promise<never>

interface PublicPages {
  hosts: readonly string[]
  answer(host: string, path: string): Promise<string | PageAnswer | undefined>
}

/**
 * The platforms, and the mail provider, as people with accounts meet them. Whoever is signed in may find further pages
 * there, and everybody those that are public.
 */
export async function startAccountPages(
  ownPage: OwnPage = () => undefined,
  publicPages: PublicPages = { hosts: [], answer: async () => undefined },
): Promise<AccountPages> {
  const treatments = new Map<string, Treatment>()

  async function platformPage(host: string, path: string, cookies: string) {
    const address = new URL(path, `https://${host}`)
    const isLogin = /^\/(?:accounts\/)?login\/?$/.test(address.pathname)
    // Other pages name the creator whose posts they show.
    const newcomer = (isLogin || address.pathname === '/') && address.searchParams.get('handle')
    if (newcomer) return signIn(newcomer)
    const handle = /(?:^|; )sessionid=([^;]+)/.exec(cookies)?.[1]
    const treatment = handle === undefined ? 'expired' : treatments.get(handle)
    if (treatment === 'silent' || address.pathname === '/last.js') return new Promise<never>(() => {})
    if (treatment === 'broken') return { breaksOff: true } as const
    if (treatment === 'captcha') return '<div id="captcha-box">Slide to verify</div>'
    if (treatment === 'building') return feed('')
    const isSignedIn = handle !== undefined && treatment !== 'expired'
    if (isLogin) return isSignedIn ? { location: '/' } : signInForm
    if (!isSignedIn && address.pathname.startsWith('/tiktokstudio/')) return { location: '/login' }
    const own = isSignedIn ? ownPage(host, path, handle) : undefined
    // Whoever is signed in finds their profile on the start page.
    const isOwnStart = isSignedIn && address.pathname === '/'
    const page = own ?? (isOwnStart ? undefined : await publicPages.answer(host, path))
    if (page !== undefined) return page
    if (!isSignedIn) return host === TIKTOK ? feed(loginButtons) : signInForm
    const profile = `<a href="/@${handle}" data-e2e="nav-profile">Ich</a>`
    const last = treatment === 'endless' ? '<script async src="/last.js"></script>' : ''
    return feed(`<nav>${host === TIKTOK ? profile : ownProfile(handle)}</nav>${last}`)
  }

  function mailPage(host: string, path: string, cookies: string) {
    const hasMailbox = cookies.includes('mailbox=')
    if (host === MAIL) return hasMailbox ? 'Inbox' : { location: `https://${ACCOUNT_MAIL}/login` }
    if (path !== '/mail/created') return '<input name="name"><a href="/mail/created">Create</a>'
    return { cookie: `mailbox=1; Domain=proton.me; Path=/; ${lasting}`, location: `https://${MAIL}/inbox` }
  }

  const hosts = [TIKTOK, INSTAGRAM, ACCOUNT_MAIL, MAIL, ...publicPages.hosts]
  const pages = await startPlatformPages(hosts, (host, path, cookies) =>
    [ACCOUNT_MAIL, MAIL].includes(host) ? mailPage(host, path, cookies) : platformPage(host, path, cookies),
  )
  return { ...pages, treatments }
}

/** Of TikTok's, only the one that nobody sees says what it is for. */
export const loginButtons = `<button id="header-login-button" data-e2e="top-login-button" hidden>Log in</button>
  <button id="header-login-button" onclick="location.assign('/login')">Log in</button>`

const lasting = 'Max-Age=31536000; Secure; HttpOnly'

const signIn = (handle: string): PageAnswer => ({
  cookie: `sessionid=${handle}; Path=/; ${lasting}`,
  location: '/',
})

const signInForm = '<form><input name="handle"><input type="password"><button>Log in</button></form>'

/** Other people's posts are no proof of who is signed in. */
const feed = (navigation: string) =>
  `${navigation}<article><a href="/@someone" aria-label="Profile">someone</a></article>`
