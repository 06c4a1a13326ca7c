/*
 * Finds controls in the Instagram and TikTok composers by English or German words, roles and
 * position, presses them, and reads back fields, switches, photo counts and chosen files. Helpers
 * narrow the visible elements to a list, which commonly ends in clickOnly or pointAt; these act on
 * a list of one and refuse an empty or longer one. composerCommands gathers the commands under the
 * names in PageCommands. A click's effect is rarely visible in the same call, so several answers
 * describe the page before it, and the command has to be asked again. Two things outlive a call on
 * globalThis: the upload capture, which must be installed before files are chosen, and the note
 * that a button was pressed by hand.
 */
import { hashtagKey } from '../../../src/models/core/hashtags.ts'
import {
  addressesOf,
  addressOf,
  ancestors,
  BUTTONS,
  bodyText,
  CONTROLS,
  centerOf,
  firstDialog,
  hasLabel,
  innermost,
  isComposer,
  isEnabled,
  isOnTop,
  isVisible,
  labelOf,
  renderedText,
  sha256Of,
  textOf,
  visibleAll,
} from './elements.ts'
import type { ClickAnswer, PageCommands, PagePoint, SwitchAnswer, UploadCapture } from './page-commands.ts'

// Opens the composers, fills them and reads them back. Each command acts only when exactly one control qualifies.

const createNames = /^(?:create|create new post|new post|erstellen|neuer beitrag|neuen beitrag erstellen)$/i
const createMarks = 'a,button,[role="button"],[aria-label],[title]'
/**
 * An input whose accept names several of these kinds matches more than one selector. Joined into
 * one list for querySelectorAll, they still yield it once.
 */
const photoPickers = ['image', '.png', '.jpg', '.jpeg'].map(
  (kind) => `input[type="file"][accept*="${kind}" i]`,
)
/**
 * Compared with the whole text, capitals included, which is why "Advanced settings" and "Advanced
 * Settings" both stand here.
 */
const optionLabels = [
  'Show more',
  'More options',
  'Weitere Optionen',
  'Mehr anzeigen',
  'Advanced settings',
  'Advanced Settings',
  'Erweiterte Einstellungen',
]

const turnOn = ['Turn on', 'Aktivieren']
/**
 * "Turn on" alone could belong to another question, so confirm-ai-label presses it only while this
 * wording is on the page.
 */
const aiQuestion = /Labeling AI-generated content|KI-generierte Inhalte kennzeichnen/i

/**
 * The pattern has to match a whole name: "Create" counts, "Create account" does not. Text, label
 * and title are tried separately, since an icon may carry its name in just one of them.
 */
const isCreateMark = (element: Element) =>
  [textOf(element), labelOf(element), element.getAttribute('title') ?? ''].some((name) =>
    createNames.test(name.trim()),
  )

/**
 * Where an icon brings its own title beside the word, an entry can read "Post Post", which an
 * exact comparison with "Post" would miss.
 */
const isTwice = (text: string, labels: readonly string[]) =>
  labels.some((label) => text === `${label} ${label}`)

/** What a menu's entries are made of where they are no buttons: a click on their words counts, too. */
const WORDS = 'button,[role="button"],span,div'

/** The entries for a post in the menu that "Create" opens. */
function instagramPostControls(): HTMLElement[] {
  const labels = ['Post', 'Beitrag']
  // "Post" is too common a word to stand by itself. An entry counts when, within the given levels,
  // it lies in a menu or near a visible Create mark. A mark inside the entry is left out, so that
  // an entry can't vouch for itself.
  const isInCreateMenu = (control: HTMLElement, levels: number) =>
    ancestors(control, levels).some(
      (ancestor) =>
        ancestor.getAttribute('role') === 'menu' ||
        visibleAll(createMarks, ancestor).some((mark) => !control.contains(mark) && isCreateMark(mark)),
    )
  const entriesOf = (selector: string, levels: number) => {
    // Entries inside a dialog are dropped, because the composer may have a button with the same
    // word.
    const named = visibleAll(selector).filter(
      (control) =>
        !control.closest('[role="dialog"]') &&
        isEnabled(control) &&
        (hasLabel(control, labels) || isTwice(textOf(control), labels)),
    )
    return innermost(named).filter((control) => isInCreateMenu(control, levels))
  }
  // Proper controls come first. Bare spans and divs are tried only when there are none, and with
  // twelve levels instead of six, as such words lie deeper in their menu.
  const controls = entriesOf(CONTROLS, 6)
  return controls.length > 0 ? controls : entriesOf(WORDS, 12)
}

/**
 * What Instagram asks or explains in between keeps the keyboard from its composer, and what TikTok asks new accounts the
 * mouse. It comes again until somebody has answered. Nothing is agreed to.
 */
function closeQuestion(): boolean {
  const isExplained = /now shared as reels|jetzt als reels geteilt/i
  const isAboutChecks = /automatic content checks/i
  const [button] = visibleAll('[role="dialog"]').flatMap((dialog) => {
    const text = textOf(dialog)
    // "Cancel" is accepted only in the dialog about content checks. Elsewhere it could abandon
    // something other than a question. In the same way "OK" is pressed only where the text is the
    // notice about reels.
    const refusals = ['Not now', 'Not Now', 'Jetzt nicht', ...(isAboutChecks.test(text) ? ['Cancel'] : [])]
    const labels = isExplained.test(text) ? ['OK'] : refusals
    return visibleAll(BUTTONS, dialog).filter((control) => hasLabel(control, labels))
  })
  // One button per call, even if several dialogs are open. True tells the caller that the page is
  // about to change and what was read before may no longer hold.
  button?.click()
  return button !== undefined
}

/** Presses the one element that was found. */
function clickOnly(found: readonly HTMLElement[], isProbe = false): ClickAnswer {
  const [only] = found
  // A probe reports the number and touches nothing. Otherwise the count in a refusal tells "not
  // there yet" (0) from "ambiguous" (2 or more).
  if (isProbe) return { count: found.length }
  if (!only || found.length > 1) return { clicked: false, count: found.length }
  only.scrollIntoView({ block: 'center' })
  only.click()
  return { clicked: true }
}

/**
 * For callers that need no count: none and several both become false.
 */
function clickIfOnly(found: readonly HTMLElement[]): boolean {
  return clickOnly(found).clicked === true
}

/** Where the one element that was found is, for a mouse. */
function pointAt(found: readonly HTMLElement[], press: boolean): PagePoint | null {
  const [only, ...others] = found
  if (!only || others.length > 0) return null
  // Measured before the press, since the click may move or remove the element. The hit says
  // whether a mouse at that point would reach it; it does not hold back a press made here.
  const point = centerOf(only)
  const hit = isOnTop(only, point)
  if (press) only.click()
  return { ...point, hit }
}

/**
 * Two marks inside one button lead to the same element. Without the Set, pointAt would take them
 * for two candidates and refuse. Marks outside any button drop out.
 */
const buttonsAround = (elements: readonly Element[]) => [
  ...new Set(elements.flatMap((element) => element.closest<HTMLElement>(BUTTONS) ?? [])),
]

/** Where the middle of the button is in its dialog, from 0 to 1. */
function placeIn(dialog: Element, button: Element): { right: number; down: number } {
  const outer = dialog.getBoundingClientRect()
  const { left, top, width, height } = button.getBoundingClientRect()
  // With a dialog at left 100, top 50, 800 wide and 600 high, a button of 32 by 32 at left 840,
  // top 334 gives right (840 + 16 - 100) / 800 = 0.945 and down (334 + 16 - 50) / 600 = 0.5, which
  // isAtArrow accepts. A button outside the dialog gives values below 0 or above 1.
  return {
    right: (left + width / 2 - outer.left) / outer.width,
    down: (top + height / 2 - outer.top) / outer.height,
  }
}

/** Half way down, in the right half. */
function isAtArrow(button: Element, dialog: Element): boolean {
  const { right, down } = placeIn(dialog, button)
  return right > 0.5 && down > 0.3 && down < 0.7
}

/**
 * Only text is looked at, so a button named by its aria-label alone still counts as wordless.
 */
const wordlessButtons = (dialog: Element) =>
  visibleAll(BUTTONS, dialog).filter((button) => !textOf(button) && isEnabled(button))

/** The first below the picture. */
function shapesByPlace(dialog: Element): HTMLElement[] {
  // Takes the lower left part of the dialog and there the leftmost button: of two at 0.05 and 0.12
  // from the left, the one at 0.05. The result is a list of one or none, as pointAt expects.
  const [first] = wordlessButtons(dialog)
    .map((button) => ({ button, ...placeIn(dialog, button) }))
    .filter(({ right, down }) => right < 0.5 && down > 0.7)
    .sort((a, b) => a.right - b.right)
  return first ? [first.button] : []
}

/**
 * The distance of 110 pixels is measured from the top of the window, not of the document, so
 * scrolling can change which menus qualify.
 */
function avatarMenus(): HTMLElement[] {
  return visibleAll('[aria-haspopup]').filter(
    (element) => element.querySelector('img') && element.getBoundingClientRect().top < 110,
  )
}

/**
 * Undefined stands for no field as well as for several: with two matches nobody can tell which one
 * the text belongs in.
 */
function fieldFor(selector: string): HTMLElement | undefined {
  const [field, ...others] = visibleAll(selector)
  return others.length > 0 ? undefined : field
}

const isInput = (element: Element): element is HTMLInputElement | HTMLTextAreaElement =>
  element.matches('input, textarea')
/**
 * What is typed into an input or textarea is in its value and not in its rendered text; an
 * editable element has only the latter.
 */
const textIn = (field: Element) => (isInput(field) ? field.value : renderedText(field))

// How TikTok and Instagram count a caption, and TikTok a title.
const captionCount = /^(\d[\d.,]*) ?\/ ?(?:4[.,]?000|2[.,]?200)$/
const titleCount = /^(\d+) ?\/ ?90$/

/**
 * Text typed too early can stand in a field without its page ever taking it: the post would go out without. Another
 * field may have such a counter, too, so one that has moved is enough.
 */
function textTaken(field: Element): string {
  const counter = isInput(field) ? titleCount : captionCount
  // A counter has to fill its line: "1,234 / 4000" gives "1,234", while a sentence containing such
  // numbers gives nothing.
  const counts = bodyText()
    .split('\n')
    .flatMap((line) => counter.exec(line.trim())?.[1] ?? [])
  // With "0/2200" alone the field is reported as empty, whatever stands in it. With "0/2200" and
  // "14/2200" one counter has moved, so the field's text is returned. Without any counter there is
  // no evidence against the text, and it is returned, too.
  const hasNothing = counts.length > 0 && counts.every((count) => count === '0')
  return hasNothing ? '' : textIn(field)
}

/**
 * A checkbox inside an element with the role matches twice, so results go through innermost before
 * they are counted.
 */
const switchSelector = '[role="switch"],input[type="checkbox"]'

/** On, off, or null when the element does not say. */
function stateOf(control: Element): boolean | null {
  // An input's live property is read, because its attribute keeps the initial state. For other
  // elements a missing attribute or a value such as "mixed" gives null, which must not be taken
  // for off.
  if (control instanceof HTMLInputElement) return control.checked
  const stated = control.getAttribute('aria-checked') ?? control.getAttribute('aria-pressed')
  return stated === 'true' ? true : stated === 'false' ? false : null
}

/** TikTok's switch is a checkbox without a size, in a box that says whether it is on. */
const shownState = (control: Element) => stateOf(control.closest('[aria-checked]') ?? control)

const aiWording =
  /\bai[ -]?generated|generated by ai|\b[ak]i[ -](?:generiert|info|label|hinweis|kennzeichnung)|\bmit ki (?:erstellt|generiert)/i

/**
 * What the user writes, as opposed to what the page says. A caption that mentions Facebook must
 * not pass for a switch, a choice or a place to share to.
 */
const TYPED = 'textarea,[contenteditable="true"]'

/** Beside the switches for one post, which name a page or profile, the settings have some for all that come. */
const ofAllPosts = /^(?=.*\b(?:share|teil)).*\b(?:automati|always\b|immer\b)/is
const onlyThreads = /^(?!.*facebook).*\bthreads\b/is
/** The row of a switch begins with its place. The profile behind that may be called "Urban Threads". */
const placeOfRow = /^(?:\S+ ){0,3}?(threads|facebook)(?!\W*(?:and |und )?(?:threads|facebook))/i

/** Whether the composer itself speaks of Facebook, or of a list of other places that hasn't been opened. */
function mayShareElsewhere(dialog: Element, isOpen: boolean): boolean {
  // The fields are removed from a copy, so the page keeps its caption.
  const copy = dialog.cloneNode(true) as Element
  for (const field of copy.querySelectorAll(TYPED)) field.remove()
  // Each attribute and each piece of text is judged by itself. Joined together, a harmless phrase
  // could excuse another one beside it.
  const phrases = [copy, ...copy.querySelectorAll('*')].flatMap((element) => [
    ...['aria-label', 'alt', 'title'].map((name) => element.getAttribute(name) ?? ''),
    ...[...element.childNodes].map((node) => (node instanceof Text ? node.data : '')),
  ])
  // While the list of places is closed, a mere "share" may lead to Facebook and counts. Once it is
  // open, Facebook has to be named.
  const isPlace = isOpen ? /facebook/i : /facebook|\b(?:share|teilen)\b/i
  const isOther = (phrase: string) =>
    [/^\s*(?:share|teilen)\s*$/i, ofAllPosts, onlyThreads].some((other) => other.test(phrase))
  // Before the list is opened, "Share to Threads" is excused by onlyThreads and a bare "Share" as
  // the composer's own button, while "Also share on…" remains and makes the answer true.
  return phrases.some((phrase) => isPlace.test(phrase) && !isOther(phrase))
}

/**
 * Climbs from a switch until the words around it name exactly one place. The answer is "Threads"
 * or "Facebook", with ", always" added for a setting that covers all posts; instagram-sharing
 * compares these strings, so both must change together.
 */
function shareChannelOf(control: Element, dialog: Element): string | undefined {
  for (const ancestor of ancestors(control, 6)) {
    // From here on the words would be those of the whole composer or of the caption, and no longer
    // those of a row.
    if (ancestor === dialog || ancestor.querySelector(TYPED)) return undefined
    // A second switch means that the row has been left: its words could belong to the other one.
    if (innermost([...ancestor.querySelectorAll(switchSelector)]).length > 1) return undefined
    if (!isVisible(ancestor)) continue
    const marks = [...ancestor.querySelectorAll('[aria-label], img[alt]')]
    const label = [textOf(ancestor), ...marks.map((mark) => labelOf(mark) || mark.getAttribute('alt'))].join(
      ' ',
    )
    // A long text is no row, and a switch for the AI label must never be taken for one that
    // shares.
    if (label.length > 500 || aiWording.test(label)) return undefined
    // "Share to Facebook Urban Threads" gives "Facebook" here, so the profile's name does not
    // count as a second place. Where the pattern finds nothing, the whole label is searched.
    const place = placeOfRow.exec(label)?.[1] ?? label
    const named = ['Threads', 'Facebook'].filter((name) => new RegExp(name, 'i').test(place))
    if (named.length === 1) return ofAllPosts.test(label) ? `${named[0]}, always` : named[0]
  }
  return undefined
}

/** Whoever switches Facebook off is asked whether they mean this post or all of them. */
function meanOnlyThis(): boolean {
  // The dot in "don.t" takes a straight as well as a curly apostrophe.
  const onlyThis = /^don.t share this\b|\bdies\S* .*\bnicht\b|^beitrag nicht\b/i
  const buttons = visibleAll('[role$="dialog"]').flatMap((dialog) => visibleAll(BUTTONS, dialog))
  const answer = buttons.find((button) => onlyThis.test(textOf(button)))
  answer?.click()
  return answer !== undefined
}

/**
 * Without a desired state this only reads. After a click, checked is still the state from before,
 * so the caller has to read again. A null state would differ from any desired one and cause a
 * click; callers therefore settle null before they come here.
 */
function setSwitch(control: HTMLElement, state: boolean | null, desired: boolean | undefined): SwitchAnswer {
  if (desired === undefined || desired === state) return { found: true, checked: state }
  control.click()
  return { found: true, changed: true, checked: state }
}

/**
 * A span and the div around it can have the same text. Only the inner one is kept, so that one
 * label isn't counted as two.
 */
const namedExactly = (names: RegExp) =>
  innermost(visibleAll('span, div, label').filter((element) => names.test(textOf(element))))

/** Undefined when the page has no such row. */
function instagramAiSwitch(desired: boolean | undefined): SwitchAnswer | undefined {
  const labels = namedExactly(/^(?:add ai label|ki-label hinzufügen|ki-kennzeichnung hinzufügen)$/i)
  const [label] = labels
  // Undefined lets ai-control go on to its next way of looking. An answer with found false ends
  // the search there, because the row exists but can't be used.
  if (!label) return undefined
  if (labels.length > 1) return { found: false }
  for (const ancestor of ancestors(label, 6)) {
    // An ancestor with this much text is more than the row, and a switch in it may serve something
    // else.
    if (textOf(ancestor).length >= 650) break
    const switches = innermost([
      ...ancestor.querySelectorAll<HTMLElement>(
        'input[type="checkbox"],[role="switch"],button[aria-checked]',
      ),
    ])
    const [control] = switches
    if (!control) continue
    const state = stateOf(control)
    // Two switches, or one that does not state whether it is on, are refused: a click could then
    // turn the label the wrong way.
    return switches.length > 1 || state === null ? { found: false } : setSwitch(control, state, desired)
  }
  return { found: false }
}

function labelledAiSwitch(desired: boolean | undefined): SwitchAnswer | undefined {
  const candidates =
    'input[type="checkbox"], [role="checkbox"], [role="switch"], button[aria-pressed], button[aria-checked]'
  const found = visibleAll(candidates).filter((control) => {
    const holder = control.closest('[data-e2e="aigc_container"],label') ?? control.parentElement
    // In what holds both, a long caption may stand before its label.
    return [holder, holder?.parentElement].some((part) => aiWording.test(textOf(part).slice(0, 650)))
  })
  const [control] = found
  if (!control) return undefined
  // An element that matches but states nothing counts as off here. It is clicked when the label is
  // wanted and left alone when it is not.
  return found.length > 1 ? { found: false } : setSwitch(control, shownState(control) ?? false, desired)
}

/** TikTok's switch can't be seen, or has no role. Its colour is no evidence. */
function plainAiSwitch(desired: boolean | undefined): SwitchAnswer {
  const labels = namedExactly(/^(?:ai-generated content|ki-generierte inhalte)$/i)
  const [label] = labels
  if (!label || labels.length > 1) return { found: false }
  let switches: HTMLElement[] = []
  for (const ancestor of ancestors(label, 3)) {
    if (textOf(ancestor).length >= 400) break
    const named = [...ancestor.querySelectorAll<HTMLElement>(switchSelector)]
    // Elements with a role or checkbox are searched without regard to visibility, since the
    // checkbox may have no size. Only when there is none does a class name have to do, and then
    // the element must be visible.
    switches = innermost(named.length > 0 ? named : visibleAll('[class*="switch" i]', ancestor))
    if (switches.length > 0) break
  }
  const text = bodyText()
  // The page's own statement is asked before the switch is, so it also answers where no single
  // switch was found.
  if (/Creator labeled as AI-generated|Vom Creator als KI-generiert gekennzeichnet/i.test(text)) {
    return { found: true, checked: true }
  }
  const [control] = switches
  if (!control || switches.length > 1) return { found: false }
  const state = shownState(control)
  if (state !== null) return setSwitch(control, state, desired)
  // The state is unknown, so the click is a one-way guess and checked stays null. Where the page
  // then shows the sentence tested above, the next call ends there instead of switching back.
  if (desired) {
    control.click()
    return { found: true, changed: true, checked: null }
  }
  const saysOff =
    /Add this label for AIGC|Labeling AI-generated content|KI-generierte Inhalte kennzeichnen|KI-Kennzeichnung aktivieren/i
  // Off is reported only if it was wanted and the page still offers the label. Otherwise null
  // admits that nothing is known.
  return { found: true, checked: desired === false && saysOff.test(text) ? false : null }
}

/**
 * Collects independent evidence: counts the page writes out, previews it shows, and files its
 * inputs hold. They are returned side by side, so that the caller can compare them.
 */
function photoCount(): ReturnType<PageCommands['photo-count']> {
  const lines = bodyText()
    .split('\n')
    .map((line) => line.trim())
  const numbersIn = (pattern: RegExp) => [
    ...new Set(
      lines.flatMap((line) => {
        // The patterns carry no g flag, so exec starts afresh on each line. "Photos (3)" fills the
        // first group, "Fotos 3/35" the second, and both give 3.
        const found = pattern.exec(line)
        return found ? Number(found[1] ?? found[2]) : []
      }),
    ),
  ]
  const explicitCounts = numbersIn(/^(?:photos|fotos)\s*(?:\(\s*(\d+)\s*\)|(\d+)\s*\/\s*\d+)$/i)
  const uploaded = numbersIn(/^(\d+)\s+photos uploaded\.\s+Drag and drop to reorder\.?$/i)
  const previews = visibleAll('img').filter((image) =>
    (image.getAttribute('src') ?? '').startsWith('blob:'),
  ) as HTMLImageElement[]
  // A list without previews passes this test as well, which is why the length is checked beside
  // it. A single picture that is still loading makes the preview count null rather than too low.
  const isLoaded = previews.every(
    (image) => image.complete && image.naturalWidth > 0 && image.naturalHeight > 0,
  )
  // The same picture shown large and as a thumbnail has one address and counts once.
  const addresses = new Set(previews.map((image) => image.currentSrc || image.src))
  const previewCount = previews.length > 0 && isLoaded ? addresses.size : null
  const populated = [...document.querySelectorAll<HTMLInputElement>(photoPickers.join(', '))].filter(
    (input) => (input.files?.length ?? 0) > 0,
  )
  // With two filled inputs it is unclear which one the page uses, so no files are listed and
  // ambiguous is set.
  const files = populated.length === 1 ? [...(populated[0]?.files ?? [])] : []
  // Counts of 3 and 5 contradict each other and give null; a single 3 wins over the previews; with
  // none written out, four loaded previews give 4.
  return {
    count: explicitCounts.length > 1 ? null : (explicitCounts[0] ?? previewCount),
    explicitCounts,
    uploadedCount: uploaded.length === 1 ? (uploaded[0] ?? null) : null,
    previewCount,
    files: files.length,
    names: files.map(({ name }) => name),
    populatedInputs: populated.length,
    ambiguous: populated.length > 1,
  }
}

/**
 * The snapshot stays null until the watched input changes. The hashes are a promise because
 * reading the files takes longer than the event lasts.
 */
interface Capture {
  input: HTMLInputElement
  listener: (event: Event) => void
  snapshot: { files: File[]; hashes: Promise<string[]> } | null
}
const captureHolder = globalThis as { __dividaroUploadCapture?: Capture | undefined }

/**
 * The last argument has to match the one used when adding: without true, the listener for the
 * capture phase would stay.
 */
function endCapture(): void {
  const capture = captureHolder.__dividaroUploadCapture
  if (capture) document.removeEventListener('change', capture.listener, true)
  captureHolder.__dividaroUploadCapture = undefined
}

/**
 * Compares two moments: selectedCount is what the change event brought, inputFileCount what the
 * input holds now. A page that empties its input after taking three files gives 3 and 0. Rejects
 * when a file could not be read.
 */
async function readCapture({ input, snapshot }: Capture): Promise<UploadCapture> {
  const files = snapshot?.files ?? []
  const hashes = (await snapshot?.hashes) ?? []
  return {
    eventCount: 1,
    selectedCount: files.length,
    inputFileCount: input.files?.length ?? 0,
    files: files.map(({ name, size }, index) => ({ name, size, sha256: hashes[index] ?? '' })),
  }
}

const handsHolder = globalThis as { __dividaroPressedByHand?: boolean }

/** The page itself keeps such a class once its check is passed. */
const CAPTCHA = '[id*="captcha" i], body [class*="captcha" i]'

/**
 * In state, challenge is true even for a hidden captcha element or a password field, while
 * showsCaptcha demands that a captcha can be seen.
 */
export const composerCommands = {
  state: () => ({
    url: location.href,
    text: bodyText().slice(0, 20_000),
    challenge: document.querySelector(`${CAPTCHA}, input[type="password"]`) !== null,
    showsCaptcha: visibleAll(CAPTCHA).length > 0,
    links: addressesOf(visibleAll('a[href]')),
  }),

  click({ labels, dialog = false, probe = false, instagramChoice = false, allowDuplicateLabels = false }) {
    // If a dialog is demanded and none is open, the scope is missing and nothing matches, so the
    // answer is a count of 0 rather than a click elsewhere on the page.
    const scope = dialog ? firstDialog() : document
    const controls = instagramChoice ? instagramPostControls() : visibleAll(CONTROLS)
    const matching = controls.filter(
      (control) =>
        (hasLabel(control, labels) || (allowDuplicateLabels && isTwice(textOf(control), labels))) &&
        scope?.contains(control) &&
        isEnabled(control),
    )
    return clickOnly(innermost(matching), probe)
  },

  'watch-hands'({ labels }) {
    // Starts each watch from false, so an earlier press is not counted for the new labels.
    handsHolder.__dividaroPressedByHand = false
    // isTrusted is false for a click made by script, so the presses of clickOnly and pointAt leave
    // no note.
    const notePress = ({ isTrusted, target }: Event) => {
      const control = isTrusted && target instanceof Element && target.closest(CONTROLS)
      if (control && hasLabel(control, labels) && isEnabled(control))
        handsHolder.__dividaroPressedByHand = true
    }
    // In the capture phase the press is seen before the button's own handler runs, which might
    // disable the button or stop the event.
    document.addEventListener('click', notePress, true)
    return true
  },

  'pressed-by-hand': () => handsHolder.__dividaroPressedByHand === true,

  'held-back': ({ labels }) =>
    visibleAll(CONTROLS).some((control) => hasLabel(control, labels) && !isEnabled(control)),

  /** The arrow over the picture has no words. Its name depends on the language, its place doesn't. */
  'next-slide'({ names, probe = false }) {
    const dialog = firstDialog()
    if (!dialog) return { clicked: false, count: 0 }
    const marks = visibleAll('[aria-label]', dialog).filter((mark) => names?.includes(labelOf(mark)))
    // Known names decide alone, even if they match nothing; the place is used only when no names
    // are given. Several marks in one button are merged first, since clickOnly counts them.
    const arrows = names
      ? [...new Set(marks.map((mark) => mark.closest<HTMLElement>(BUTTONS) ?? mark))]
      : wordlessButtons(dialog).filter((button) => isAtArrow(button, dialog))
    return clickOnly(
      arrows.filter((arrow) => isVisible(arrow) && isEnabled(arrow)),
      probe,
    )
  },

  'click-target'({ label, press }) {
    // The label may also stand on the page behind, so the control must lie in a dialog. The class
    // name covers boxes without a role.
    const dialogs = visibleAll('[role="dialog"],[role="alertdialog"],[class*="modal" i]')
    const matching = visibleAll(CONTROLS).filter(
      (control) =>
        hasLabel(control, [label]) &&
        isEnabled(control) &&
        dialogs.some((dialog) => dialog.contains(control)),
    )
    return pointAt(innermost(matching), press)
  },

  create({ press }) {
    // Null here means "ask again": the page has just lost a question, and positions may shift.
    if (closeQuestion()) return null
    // Accepts the paths /create/ and /create/select/ but not, for instance, /create/story/.
    const isCreateLink = (element: Element) =>
      /^\/create\/(?:select\/)?$/i.test(addressOf(element)?.pathname ?? '')
    const marks = [...visibleAll(CONTROLS), ...visibleAll('[aria-label], [title], a[href]')]
    // Goes from a mark to the button or link around it. An icon and its link both arrive at the
    // same element, which the Set reduces to one.
    const found = marks
      .filter((element) => isEnabled(element) && (isCreateMark(element) || isCreateLink(element)))
      .flatMap((element) => element.closest<HTMLElement>('button, [role="button"], a') ?? [])
      .filter((element) => isVisible(element) && isEnabled(element))
    return pointAt(innermost([...new Set(found)]), press)
  },

  'instagram-entry'({ reel }) {
    closeQuestion()
    const entries = instagramPostControls().length
    const dialog = firstDialog()
    const kinds = reel ? ['video', '.mp4'] : ['image', '.png', '.jpg']
    const picker = kinds.map((kind) => `input[type="file"][accept*="${kind}" i]`).join(',')
    const inputs = [...(dialog?.querySelectorAll<HTMLInputElement>(picker) ?? [])].filter(
      (input) => !input.disabled,
    )
    const asksForFiles =
      /create (?:new )?post|neue[nr] beitrag|\bcomputer\b|drag photos and videos|fotos und videos/i
    // The two ways exclude each other: either one entry in the menu, or no entry and a dialog that
    // already asks for files through a single usable input. Both false means that the page is in
    // neither state yet, or that it is ambiguous.
    return {
      submenu: entries === 1,
      direct:
        entries === 0 &&
        dialog !== null &&
        isVisible(dialog) &&
        asksForFiles.test(textOf(dialog)) &&
        inputs.length === 1,
    }
  },

  'instagram-crop-menu'({ press }) {
    const dialog = firstDialog()
    if (!dialog || closeQuestion()) return null
    const names = /^(?:select crop|select aspect ratio|seitenverhältnis auswählen|zuschnitt auswählen)$/i
    const marked = visibleAll('[aria-label]', dialog).filter((element) => names.test(labelOf(element).trim()))
    // A known name is preferred. The place is a fallback for languages that the pattern does not
    // cover.
    return pointAt(marked.length > 0 ? buttonsAround(marked) : shapesByPlace(dialog), press)
  },

  'instagram-choice'({ names }) {
    const dialog = firstDialog()
    if (!dialog) return false
    const choices = visibleAll(WORDS, dialog).filter((element) => !element.closest(TYPED))
    return clickIfOnly(innermost(choices.filter((element) => hasLabel(element, names))))
  },

  'close-question': closeQuestion,

  /** A list to choose from has a field to search it. */
  question() {
    const asks = visibleAll('[role$="dialog"]').find(
      (dialog) =>
        !isComposer(dialog) && !dialog.querySelector('input') && visibleAll(BUTTONS, dialog).length > 0,
    )
    return { text: textOf(asks).slice(0, 160) }
  },

  'identity-menu'() {
    const [menu, ...others] = avatarMenus()
    if (!menu || others.length > 0) return false
    // Clicking an open menu would close it, so a repeated call must leave it alone.
    if (menu.getAttribute('aria-expanded') !== 'true') menu.click()
    return true
  },

  'identity-menu-close'() {
    const [menu, ...others] = avatarMenus()
    // The answer is true even when there was nothing to close.
    if (others.length === 0 && menu?.getAttribute('aria-expanded') === 'true') menu.click()
    return true
  },

  field({ selector, focus = false }) {
    const field = fieldFor(selector)
    if (!field) return null
    if (focus) {
      field.scrollIntoView({ block: 'center' })
      field.focus()
    }
    // The value comes from textTaken and can be empty although text stands in the field. maxLength
    // is the DOM's own number, -1 for an input without a limit; an editable element gives null.
    return { value: textTaken(field), maxLength: (isInput(field) && field.maxLength) || null }
  },

  'field-focus'({ selector }) {
    const field = fieldFor(selector)
    if (!field) return null
    field.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    field.focus()
    const selection = getSelection()
    let selectionOwned: boolean
    if (isInput(field)) {
      field.select()
      // An empty field has both ends at 0 and a length of 0, so it counts as selected.
      selectionOwned = field.selectionStart === 0 && field.selectionEnd === field.value.length
    } else {
      const range = document.createRange()
      range.selectNodeContents(field)
      selection?.removeAllRanges()
      selection?.addRange(range)
      const owner = selection?.rangeCount ? selection.getRangeAt(0).commonAncestorContainer : null
      // Checks where the selection really ended up, since an editor may move it. Typing with a
      // selection elsewhere would overwrite something else.
      selectionOwned = field.contains(owner)
    }
    return { focused: document.activeElement === field, selectionOwned, value: textIn(field) }
  },

  /** Has the page take the text. A pressed key would choose from a list that is open. */
  'field-leave'() {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    return true
  },

  /**
   * The list opens once the caret stands behind the hashtag, and is chosen from by pressing, not by clicking. It knows
   * small letters alone.
   */
  'hashtag-choice'({ selector, tag }) {
    const field = fieldFor(selector)
    const selection = getSelection()
    if (!field || !selection) return false
    // The tag has to stand between spaces or the ends of the text: "#sun" is not found in
    // "#sunset".
    const place = new RegExp(`(?<!\\S)${tag}(?!\\S)`)
    const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT)
    let end = -1
    while (end < 0 && texts.nextNode()) {
      const start = (texts.currentNode as Text).data.search(place)
      // In "Hi #sun" the tag starts at 3 and is 4 long, so the caret belongs at 7. The walker
      // stops on this node, and the lines below rely on its currentNode.
      if (start >= 0) end = start + tag.length
    }
    if (end < 0) return false
    const isThere = selection.focusNode === texts.currentNode && selection.focusOffset === end
    // A field that was left keeps its caret, and lists nothing until that comes anew.
    if (!isThere || document.activeElement !== field) {
      field.focus()
      selection.removeAllRanges()
      selection.collapse(texts.currentNode, end)
      // Until the editor knows, its list is that of another place.
      return false
    }
    // An option may show more than the tag, such as a number, so its parts are compared, too. A
    // missing "#" is added first: "sun" and "#sun" are equal.
    const choice = visibleAll('[role="option"]').find((option) =>
      [option, ...option.querySelectorAll('*')].some(
        (part) => hashtagKey(textOf(part).replace(/^#?/, '#')) === hashtagKey(tag),
      ),
    )
    for (const type of ['mousedown', 'mouseup', 'click']) {
      choice?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
    }
    return choice !== undefined
  },

  'instagram-sharing'({ disable = false, isOpen = false, isComplete = false }) {
    const dialog = firstDialog()
    if (!dialog) return { safe: false, reason: 'composer-missing', switches: 0 }
    // The question has to be answered before the switches can be trusted to show the result. No
    // reason is given, as the caller only needs to ask again.
    if (disable && meanOnlyThis()) return { safe: false, switches: 0 }
    const controls = innermost([...dialog.querySelectorAll<HTMLElement>(switchSelector)])
    const switchesFor = (channel: string) =>
      controls.filter((control) => shareChannelOf(control, dialog) === channel)
    const facebook = switchesFor('Facebook')
    const [control] = facebook
    const switches = controls.length
    if (!control && !mayShareElsewhere(dialog, isOpen)) {
      // What is set for all posts decides only where this one has no switch of its own.
      const [setting] = isComplete ? switchesFor('Facebook, always').filter(stateOf) : []
      setting?.click()
      // Without Facebook the finding lies in the reason, not in safe. If a setting was just
      // clicked, the reason is left out, so that this doesn't pass for a final answer.
      return { safe: false, ...(setting ? {} : { reason: 'no-facebook' }), switches }
    }
    if (!control || facebook.length > 1) {
      return { safe: false, reason: 'sharing-controls-not-unique', switches }
    }
    const isOn = stateOf(control)
    // After a click the page has to be asked again.
    if (disable && isOn) control.click()
    // isOn was read before the click: the call that switches off still answers false, and only a
    // later one that finds the switch off answers true. An unknown state stays false as well.
    return { safe: isOn === false, switches }
  },

  'expand-options': () =>
    clickIfOnly(innermost(visibleAll(WORDS).filter((element) => optionLabels.includes(textOf(element))))),

  'ai-control': ({ desired }) =>
    instagramAiSwitch(desired) ?? labelledAiSwitch(desired) ?? plainAiSwitch(desired),

  /** Another question may be open beside it, with a button of the same name. */
  'confirm-ai-label'() {
    const buttons = innermost(visibleAll(CONTROLS).filter((control) => hasLabel(control, turnOn)))
    // Prefers buttons with the question's words close around them. If none has them, all buttons
    // named alike remain, and clickIfOnly presses only if there is just one.
    const own = buttons.filter((button) => ancestors(button, 8).some((part) => aiQuestion.test(textOf(part))))
    return aiQuestion.test(bodyText()) && clickIfOnly(own.length > 0 ? own : buttons)
  },

  'photo-count': photoCount,

  'music-availability'() {
    const dialog = firstDialog()
    if (!dialog) return { stable: false, reason: 'composer-dialog-missing' }
    const text = textOf(dialog)
    const isRefused =
      /(?:music|musik|audio|ton).{0,80}?(?:not available|nicht verfügbar|unavailable|nicht angeboten)/i.test(
        text,
      ) || /\b(?:no|keinen?|kein)\s+(?:music|musik|audio|ton)\s+(?:available|verfügbar)/i.test(text)
    const controls = visibleAll('button,[role="button"],input,textarea,[contenteditable="true"]', dialog)
    const hasPicker = controls.some((control) =>
      /add sound|add music|sound hinzufügen|musik hinzufügen|music|musik/i.test(
        textOf(control) || labelOf(control) || (control.getAttribute('placeholder') ?? ''),
      ),
    )
    const isReady = controls.some(
      (control) =>
        control.matches('textarea,[contenteditable="true"]') ||
        /^(?:share|teilen|next|weiter|post|beitrag)$/i.test(textOf(control) || labelOf(control)),
    )
    // An explicit refusal decides even if a control for music is still shown.
    if (isRefused) return { stable: true, reason: 'explicit-unavailable' }
    // A missing picker proves something only once the composer has its field or buttons; before
    // that it may simply not have loaded.
    if (isReady && !hasPicker) return { stable: true, reason: 'photo-composer-without-music-picker' }
    return { stable: false, reason: 'no-explicit-unavailable-evidence' }
  },

  'instagram-readiness'() {
    closeQuestion()
    const dialog = firstDialog()
    if (!dialog) return { fieldReady: false, nextReady: false, dialog: false }
    const controls = visibleAll(BUTTONS, dialog)
    // Disabled buttons are kept here because the stage key counts them; nextReady leaves them out.
    const next = innermost(controls.filter((control) => /^(?:next|weiter)$/i.test(textOf(control))))
    const fields = visibleAll(
      '[contenteditable="true"][role="textbox"], textarea[aria-label*="caption" i], textarea[placeholder*="Beschriftung" i]',
      dialog,
    )
    // Some steps differ only in buttons without words.
    const nameOf = (control: Element) =>
      textOf(control) || labelOf(control.querySelector('[aria-label]') ?? control)
    // Gives a key such as "1:1:Back|Next". A caller can tell by a changed key that the composer
    // has moved to another step.
    const names = controls.map(nameOf).filter(Boolean).join('|').slice(0, 500)
    return {
      fieldReady: fields.length === 1,
      nextReady: next.filter(isEnabled).length === 1,
      stageKey: `${fields.length}:${next.length}:${names}`,
      dialog: true,
    }
  },

  'install-upload-capture'({ selector }) {
    // Ends an earlier capture first. Otherwise its listener would remain on the document with
    // nothing left that refers to it.
    endCapture()
    const inputs = document.querySelectorAll<HTMLInputElement>(selector)
    const [input] = inputs
    if (!input || inputs.length > 1) return { installed: false, count: inputs.length }
    const capture: Capture = { input, snapshot: null, listener: takeFiles }
    function takeFiles(event: Event): void {
      // Changes of other fields are ignored without ending the watch; the first change of this
      // input does end it.
      if (event.target !== input) return
      document.removeEventListener('change', takeFiles, true)
      // Copied during the event, because the page may empty the input as soon as its own handler
      // has run.
      const files = [...(input?.files ?? [])]
      const hashes = Promise.all(files.map(async (file) => sha256Of(await file.arrayBuffer())))
      // Keeps a failed read from being reported as unhandled while nobody waits for it.
      // readCapture awaits the original promise and still gets the error.
      hashes.catch(() => {})
      capture.snapshot = { files, hashes }
    }
    captureHolder.__dividaroUploadCapture = capture
    // On the document and in the capture phase, this runs before handlers on the input itself.
    document.addEventListener('change', takeFiles, true)
    return { installed: true, count: 1, multiple: input.multiple }
  },

  'upload-capture'() {
    const capture = captureHolder.__dividaroUploadCapture
    // Null covers both no capture and no file chosen yet.
    return capture?.snapshot ? readCapture(capture) : null
  },

  'cleanup-upload-capture'() {
    endCapture()
    return true
  },
} satisfies Partial<PageCommands>
