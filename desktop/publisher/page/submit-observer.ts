import {
  addressesOf,
  BUTTONS,
  collapse,
  innermost,
  isEnabled,
  textOf,
  visibleAll,
  withoutCaption,
} from './elements.ts'
import type { PageCommands, ReceiptReading, ReceiptRequest, SubmitObserver } from './page-commands.ts'
import { readBackCommands } from './read-back-commands.ts'

// Gathers what the platform says after the one final click. Nothing here ever presses it again.

const noticeSelector = '[role="alert"],[role="dialog"],[data-e2e*="toast" i],[class*="toast" i]'
const dialogSelector = '[role="dialog"],[role="alertdialog"],[class*="modal" i]'

const successWording = new RegExp(
  [
    String.raw`your\s+(?:photos?\s+)?(?:post|video|reel|photos?|carousel)\s+(?:(?:has been|was)\s+)?(?:published|posted|shared|is live)`,
    String.raw`\b(?:post|reel|video|photos?)\s+(?:shared|published|posted)\b`,
    String.raw`successfully\s+(?:posted|published|shared)`,
    String.raw`share\s+success[.!]?`,
    String.raw`(?:beitrag|fotos?|video|reel)\s+(?:wurden?\s+)?(?:veröffentlicht|geteilt|gepostet)`,
    String.raw`(?:beitrag|foto|video|reel)\s+ist\s+online`,
    String.raw`erfolgreich\s+(?:veröffentlicht|geteilt|gepostet)`,
  ].join('|'),
  'i',
)
const failureWording = new RegExp(
  [
    String.raw`(?:couldn['’]?t|could\s+not|failed\s+to|unable\s+to)\s+(?:be\s+)?(?:post|publish|share|upload)`,
    String.raw`(?:post|upload|share)\s+failed`,
    String.raw`something\s+went\s+wrong`,
    String.raw`try\s+again\s+later`,
    String.raw`(?:veröffentlichen|posten|teilen|hochladen)\s+fehlgeschlagen`,
    String.raw`konnte\s+nicht\s+(?:gepostet|veröffentlicht|geteilt|hochgeladen)`,
    String.raw`etwas\s+ist\s+schiefgelaufen`,
    String.raw`versuche?\s+es\s+später`,
  ].join('|'),
  'i',
)
const progressWording = new RegExp(
  [
    String.raw`\b(?:sharing|posting|publishing|uploading)\b`,
    String.raw`wird\s+(?:geteilt|gepostet|veröffentlicht|hochgeladen)`,
    String.raw`being\s+(?:uploaded|processed|published|posted)`,
    String.raw`will\s+be\s+(?:published|posted)\s+(?:soon|shortly)`,
  ].join('|'),
  'i',
)
const postLink =
  /^https:\/\/(?:(?:www\.)?tiktok\.com\/@[\w.]+\/(?:photo|video)\/\d+\/?|www\.instagram\.com\/(?:p|reel)\/[^/?]+\/?)$/i
const confirmLabels = [
  'Post now',
  'Jetzt posten',
  'Post anyway',
  'Trotzdem posten',
  'Continue to post',
  'Continue posting',
  'Weiter posten',
  'Publish now',
  'Jetzt veröffentlichen',
  'Post',
  'Posten',
]

/** The composer still shows the caption right after the click. */
function noticeTexts(caption: string): string[] {
  return visibleAll(noticeSelector)
    .map((notice) => withoutCaption(textOf(notice), caption))
    .filter(Boolean)
}

const noticeLinks = (isShown: boolean) =>
  visibleAll(noticeSelector).flatMap((notice) =>
    addressesOf(isShown ? visibleAll('a[href]', notice) : [...notice.querySelectorAll('a[href]')]),
  )

/** A link to a post that wasn't there before. Photos are also called videos, and reels posts: only their names count. */
function isNewPost(link: string, beforeLinks: readonly string[]): boolean {
  const name = link.replace(/\/$/, '').split('/').at(-1) ?? ''
  return postLink.test(link) && !beforeLinks.some((before) => before.split(/[/?#]/).includes(name))
}

const dialogKey = (dialog: Element) => textOf(dialog).slice(0, 300)
const union = (...lists: readonly string[][]) => [...new Set(lists.flat())]

interface Watch {
  observer: MutationObserver
  state: SubmitObserver
  /** A question may stay while its answer is on its way: another press could post once more. */
  pressed: WeakSet<Element>
  notePress(event: Event): void
}
const watchHolder = globalThis as { __dividaroSubmitObserver?: Watch | undefined }

function latch(state: SubmitObserver, newLinks: string[]): void {
  const texts = noticeTexts(state.caption).filter(
    (text) => successWording.test(text) && !state.baselineTexts.includes(text),
  )
  if (texts.length === 0 && newLinks.length === 0) return
  state.explicitSuccess ||= texts.length > 0
  state.texts = union(state.texts, texts).slice(0, 3)
  state.newLinks = union(state.newLinks, newLinks)
  state.latched = true
}

function endWatch(): void {
  const watch = watchHolder.__dividaroSubmitObserver
  watch?.observer.disconnect()
  if (watch) document.removeEventListener('click', watch.notePress, true)
  watchHolder.__dividaroSubmitObserver = undefined
}

/** The upper half of a post's number is the second in which it was made. */
function madeAt(id: string): number {
  return /^\d+$/.test(id) ? Number(BigInt(id) >> 32n) * 1000 : 0
}

/** On the account's list of contents, exactly one new row with the caption is the post. */
function studioReading(request: ReceiptRequest): Partial<ReceiptReading> | undefined {
  const { beforeLinks, createdAfter = 0, expectedAccount, expectedCaption } = request
  if (createdAfter <= 0 || !expectedAccount || !expectedCaption) return undefined
  const { ready, rows } = readBackCommands['tiktok-content']({ account: expectedAccount, expectedCaption })
  if (!ready) return undefined
  const candidates = rows.filter(
    (row) =>
      madeAt(row.id) >= createdAfter &&
      isNewPost(row.url, beforeLinks) &&
      (row.captionMatched || row.captionPrefixMatched),
  )
  const pending = candidates.length === 1 ? (candidates[0] ?? null) : null
  const isVerified = pending?.public === true && !pending.underReview
  return {
    explicitSuccess: false,
    texts: [],
    newLinks: isVerified && pending ? [pending.url] : [],
    studioVerified: isVerified,
    pending,
    acceptedUnderReview: pending?.underReview ?? false,
  }
}

export const submitCommands = {
  'install-submit-observer'({ beforeLinks, expectedCaption }) {
    endWatch()
    const caption = collapse(expectedCaption)
    const state: SubmitObserver = {
      baselineTexts: noticeTexts(caption),
      baselineDialogs: visibleAll(dialogSelector).map(dialogKey),
      caption,
      explicitSuccess: false,
      texts: [],
      newLinks: [],
      latched: false,
    }
    const observer = new MutationObserver(() =>
      latch(
        state,
        noticeLinks(false).filter((link) => isNewPost(link, beforeLinks)),
      ),
    )
    const changes = { subtree: true, childList: true, characterData: true, attributes: true }
    observer.observe(document.body ?? document, changes)
    const pressed = new WeakSet<Element>()
    const notePress = ({ target }: Event) => {
      const button = target instanceof Element && target.closest(BUTTONS)
      if (button) pressed.add(button)
    }
    document.addEventListener('click', notePress, true)
    watchHolder.__dividaroSubmitObserver = { observer, state, pressed, notePress }
    return { installed: true }
  },

  'submit-observer'() {
    const watch = watchHolder.__dividaroSubmitObserver
    if (!watch) return null
    // A notice can change before the observer is called.
    latch(watch.state, [])
    return { ...watch.state }
  },

  'cleanup-submit-observer'() {
    endWatch()
    return true
  },

  'submit-receipt'(request) {
    const texts = noticeTexts(collapse(request.expectedCaption))
    const short = (list: string[], count: number) => list.slice(0, count).map((text) => text.slice(0, 160))
    const diagnostics = {
      url: location.href,
      texts: short(texts, 4),
      failures: short(
        texts.filter((text) => failureWording.test(text)),
        2,
      ),
      inProgress: texts.some((text) => progressWording.test(text)),
    }
    const isNew = (link: string) => isNewPost(link, request.beforeLinks)
    return {
      explicitSuccess: texts.some((text) => successWording.test(text)),
      texts: texts.slice(0, 3),
      newLinks: union([...noticeLinks(true), location.href].filter(isNew)),
      ...studioReading(request),
      diagnostics,
    }
  },

  'post-confirm'() {
    const watch = watchHolder.__dividaroSubmitObserver
    const known = watch?.state.baselineDialogs ?? []
    const dialogs = visibleAll(dialogSelector)
    const outer = dialogs.filter(
      (dialog) => !dialogs.some((other) => other !== dialog && other.contains(dialog)),
    )
    const matches = outer
      .filter((dialog) => !known.includes(dialogKey(dialog)))
      .flatMap((dialog) =>
        innermost(
          visibleAll(BUTTONS, dialog).filter(
            (control) =>
              isEnabled(control) && !watch?.pressed.has(control) && confirmLabels.includes(textOf(control)),
          ),
        ),
      )
    const [only] = matches
    return { count: matches.length, label: only && matches.length === 1 ? textOf(only) : null }
  },
} satisfies Partial<PageCommands>
