import { WebContentsView } from 'electron'
import type { AccountSetup, Parts } from '../parts.ts'
import { t } from '../ui-locale.ts'
import { isBlank, parsePublicAddress } from '../window/addresses.ts'
import { addressOf, livePage, openAddress, reloadAfterCrash, SHARED_PAGE } from '../window/page-tools.ts'
import type { ViewStack } from '../window/view-stack.ts'
import { fence } from './account-views.ts'
import { WARMUP_PLAN, warmupPageUrl } from './warmup-plan.ts'

const PROTON_PARTITION = 'persist:dividaro-2-mail-proton'
const PROTON_VIEW_KEY = 'mail-proton'
const ACCOUNT_HOST = 'account.proton.me'
const MAIL_HOST = 'mail.proton.me'
const PROTON_SIGNUP_URL = `https://${ACCOUNT_HOST}/mail/signup`
const PROTON_INBOX_URL = `https://${MAIL_HOST}/inbox`

/** Any page of the mail provider. */
export function protonUrl(address: unknown): boolean {
  const host = parsePublicAddress(address)?.hostname
  return host === 'proton.me' || host?.endsWith('.proton.me') === true
}

/** Whoever is signed out is sent to the account host, so any other page of the mail host is the mailbox. */
export function protonInboxReached(address: unknown): boolean {
  const url = parsePublicAddress(address)
  return url?.hostname === MAIL_HOST && !/\/(?:login|signup)(?:\/|$)/i.test(url.pathname)
}

export function protonSignupPage(address: unknown): boolean {
  const url = parsePublicAddress(address)
  return url?.hostname === ACCOUNT_HOST && /\/signup(?:\/|$)/i.test(url.pathname)
}

interface GuidedSetupOptions {
  stack: ViewStack
  parts: Parts
  /** Tells the interface to read the browser's state again. */
  announce(): void
}

/**
 * Opens the pages that a new account needs, and notices by their addresses alone how far its user has come. People fill
 * in and confirm everything themselves.
 */
export function createGuidedSetup({ stack, parts, announce }: GuidedSetupOptions): AccountSetup {
  const { accountViews, lifecycle } = stack
  const mailView = () => accountViews.get(PROTON_VIEW_KEY)
  const mailAddress = () => addressOf(mailView())

  function createMailView(): WebContentsView {
    const view = new WebContentsView({
      webPreferences: {
        partition: PROTON_PARTITION,
        ...SHARED_PAGE,
        spellcheck: false,
      },
    })
    const page = view.webContents
    fence(page, protonUrl)
    reloadAfterCrash(page)
    page.on('did-navigate', announce)
    page.on('did-navigate-in-page', announce)
    stack.setViewBounds(view)
    accountViews.set(PROTON_VIEW_KEY, view)
    return view
  }

  function mailboxState(): ReturnType<AccountSetup['mailboxState']> {
    const address = mailAddress()
    return {
      open: !isBlank(address),
      visible: lifecycle.state().foreground === PROTON_VIEW_KEY,
      signup: protonSignupPage(address),
      inbox: protonInboxReached(address),
    }
  }

  return {
    mailboxState,
    warmupPageUrl,
    warmupPlan: WARMUP_PLAN,

    async openMailbox(page) {
      if (parts.publisher?.isActive()) {
        throw new Error(t('Während einer Veröffentlichung kann das Postfach nicht geöffnet werden.'))
      }
      const known = mailView()
      const view = known && livePage(known) ? known : createMailView()
      stack.setShownView(view, PROTON_VIEW_KEY)
      // A half-filled sign-up stays as it is.
      const isThere = page === 'inbox' ? protonInboxReached(mailAddress()) : protonUrl(mailAddress())
      const target = page === 'inbox' ? PROTON_INBOX_URL : PROTON_SIGNUP_URL
      if (!isThere) await openAddress(view.webContents, target).catch(() => {})
      return mailboxState()
    },
  }
}
