import type { WebContentsView } from 'electron'
import type { AccountPlatform } from '../../src/models/bridge/account-types.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { PartsContext } from '../compose.ts'
import type { AccountController, NativePublisher, Parts } from '../parts.ts'
import { t } from '../ui-locale.ts'
import { addressOf, loadUntilDomReady } from '../window/page-tools.ts'
import { runChannel, type StepTimings } from './channel-steps.ts'
import { createPublicationPreviewController } from './composer-preview.ts'
import { createConfirmationViews } from './confirmation-views.ts'
import { createNativePublisher, type IdleReport } from './native-publisher.ts'
import { CANCELLED } from './publisher-settings.ts'
import { createRunRequests } from './run-requests.ts'

interface OpenComposer {
  view: WebContentsView
  platform: AccountPlatform
}

const pathOf = (view: WebContentsView) => addressOf(view).split('?')[0]

/** Buttons of the question whether a post went out by hand. */
const POSTED = 0
const SEND_NOW = 1

/** Sends publications through the platforms' own pages, prepares them for sending by hand, and looks for them there. */
export function createPublishing(
  context: PartsContext,
  accounts: AccountController,
  timings: StepTimings = {},
): Pick<Parts, 'publisher' | 'preview' | 'proofs'> {
  const { settings, parts, main, powerBlock } = context
  const { dataDir: dataRoot, localOrigin } = settings
  const { stack, tell, window } = main
  const { lifecycle, accountViews: views } = stack
  const announce = () => tell('status', stack.browserState())
  const load = (view: WebContentsView, address: string) => loadUntilDomReady(view, address)
  const { inspectAccount, resolveForPublication: resolveAccount } = accounts
  /** Shown once the run has ended: nobody should work in a page that is still being driven. */
  let needsPerson: OpenComposer | undefined
  /** Where the run works, or has just worked. */
  let workplace: WebContentsView | undefined
  /** What the last run left for its owner to look at. */
  let toCheck: (OpenComposer & { publicationId: string; path: string | undefined }) | undefined

  const proofs = createConfirmationViews({
    parts,
    localOrigin,
    replaceService: context.service.replace,
    announce,
    finished(news, platform) {
      const { view, browserVisible } = lifecycle.state()
      const isBefore =
        toCheck?.publicationId === news.publicationId &&
        toCheck.platform === platform &&
        toCheck.view === view &&
        toCheck.path === pathOf(view)
      // It was found, and the button that still stands there would post it once more. Whoever looks elsewhere stays there.
      const isKept = preview.letGo(news.publicationId, platform)
      if (isBefore || (isKept && !browserVisible)) lifecycle.hide()
      announce()
      tell('publication-finished', news)
    },
  })
  const preview = createPublicationPreviewController({
    views,
    dataRoot,
    localOrigin,
    load,
    inspectAccount,
    resolveAccount,
    setVisible: (view, key) => stack.setShownView(view, key),
    wasInFront: lifecycle.wasInFront,
  })

  /** Whoever looks for templates or signs in somewhere else meanwhile stays there. */
  function leaveWorkplace(how: Parameters<typeof lifecycle.hide>[0]): void {
    const { view } = lifecycle.state()
    if (!view || view === workplace) lifecycle.hide(how)
  }

  function backToApp(): void {
    leaveWorkplace({ parkAccounts: false, muted: true })
    announce()
  }

  function endRun({ publicationId, completed, ...unsettled }: IdleReport): void {
    powerBlock.end()
    if (window.isDestroyed()) return
    lifecycle.finishBackground()
    leaveWorkplace({ parkAccounts: completed })
    const composer = needsPerson && { ...needsPerson, publicationId, path: pathOf(needsPerson.view) }
    needsPerson = undefined
    toCheck = composer
    try {
      if (composer) stack.setShownView(composer.view)
      composer?.view.webContents.once('did-navigate', () => {
        if (toCheck === composer) toCheck = undefined
      })
    } catch {
      // Its profile has been removed meanwhile.
    }
    announce()
    tell('publication-finished', { publicationId, completed })
    proofs.follow(unsettled)
  }

  const publisher = createNativePublisher({
    views,
    dataRoot,
    ask: createRunRequests(localOrigin),
    run: runChannel(timings),
    load,
    inspectAccount,
    resolveAccount,
    findPostedByHand: proofs.findPostedByHand,
    withHiddenPage: proofs.withHiddenPage,
    setVisible: (view, key) => stack.setShownView(view, key, { muted: true }),
    keepInBackground(view) {
      workplace = view
      lifecycle.keepInBackground(view)
    },
    wasInFront: lifecycle.wasInFront,
    onIdle: endRun,
    onAttention({ view, platform }) {
      needsPerson = view && { view, platform }
    },
    onAttentionResolved: backToApp,
    onChannelSettled({ publicationId, platform, view, isFilled }) {
      if (view && isFilled) preview.leaveBehind({ publicationId, platform, view })
      lifecycle.finishBackground()
      backToApp()
    },
  })
  window.on('closed', proofs.end)

  /** Only the person knows whether they have pressed the last button in a composer that was filled for them. */
  const publishPublication: NativePublisher['publishPublication'] = async (request) => {
    const post = {
      publicationId: textForm(request.publicationId),
      workspaceId: textForm(request.workspaceId) || 'main',
    }
    // A post that is due, or was sent from a phone, has nobody here to ask.
    const found = request.isAtDesk === true ? preview.foundOn(post.publicationId) : []
    const prepared = [...new Set([...found, ...(await preview.preparedOn(post.publicationId))])]
    const unsent = prepared.length > 0 ? await proofs.unsentOn(post, prepared) : []
    if (unsent.length > 0) {
      const answer = await askForPostByHand()
      if (answer === POSTED) {
        await proofs.reportPostedByHand(post, unsent)
        throw new Error('Nicht gesendet: Dieser Beitrag wurde schon von Hand gepostet.')
      }
      if (answer !== SEND_NOW) {
        if (request.isAtDesk === true) await proofs.callOff(post).catch(() => {})
        throw new Error(CANCELLED)
      }
    }
    return publisher.publishPublication(request)
  }

  const askForPostByHand = () =>
    context.showDialog({
      type: 'question',
      title: t('Schon von Hand gepostet?'),
      message: t('Dieser Beitrag war im Kontofenster schon ausgefüllt.'),
      detail: t('Hast du ihn auf der Plattform schon gepostet? Dann sendet Radarez ihn nicht noch einmal.'),
      buttons: [t('Ja, schon gepostet'), t('Nein, jetzt senden'), t('Abbrechen')],
      // It comes seconds after “Send”: a second Enter, or one that was meant for a text, answers nothing.
      defaultId: 2,
      cancelId: 2,
      noLink: true,
    })

  return { publisher: { ...publisher, publishPublication }, preview, proofs }
}
