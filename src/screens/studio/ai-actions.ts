/*
 * Has AI reword one text of a slide and writes the answer into the deck. assist starts from a
 * press, and takeUpAssists from wishes that were left unanswered; both end in write. There the
 * slide is marked as busy in assists, the answer is awaited and put in if the text is still the
 * one asked about, and the mark is cleared however it ends. Problems are shown as toasts, except
 * when the request was stopped.
 */
import { askOnce, leaveWish, wishesLeftAlone } from '../../clients/ask-once.ts'
import { lastingFetch } from '../../clients/workspace-scope.ts'
import { recoveryWay, wayElsewhere } from '../../features/ai/recovery-ways.ts'
import { isUnseen } from '../../kit/second-press.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { RECOVERY_LABELS, type Recovery, recoveryOf } from '../../models/ai/recovery.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { Slide, TextRole } from '../../models/slide/slide-types.ts'
import { firstWords } from '../../models/slide/slide-words.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import type { EditorCommands, TextAssist } from './editor-state.ts'
import { reword } from './element-texts.ts'
import { createLastingState } from './lasting-state.ts'
import type { EditorHost, OpenDeck } from './open-deck.ts'

const NO_ANSWER = 'Die KI hat gerade nicht geantwortet.'
export const CHANGED_MEANWHILE = 'Die Slides haben sich inzwischen geändert. Versuch es noch einmal.'
const TIMEOUT_MS = 120_000

/** What went wrong, with what helps against it. */
export function showFailure(message: string, recovery: Recovery | null): void {
  // Without a way to offer as a button, the toast carries the words of wayElsewhere after the
  // message instead.
  const onClick = recoveryWay({ recovery })
  const action = recovery && onClick && { label: RECOVERY_LABELS[recovery], onClick }
  showToast(
    action ? { message, tone: 'error', action } : { message: `${message} ${wayElsewhere(recovery)}`.trim() },
  )
}

export interface Assist {
  /** The name of its button. */
  id: string
  stop: () => void
}

/** The aid that writes on a slide. Another slide may be written on meanwhile. */
export const assists = createLastingState<Assist>()

const PATH = 'studio/text-assist'

/** What a page that is loaded anew, as phones do by themselves, has to know of a text on its way. */
interface AssistWish extends JsonRecord {
  draftId: string | null
  action: TextAssist
  kind: TextRole
  /**
   * The plain text at the time of asking, by which takeUpAssists finds the slide again.
   */
  text: string
  /**
   * Where the slide stood when asked; it may have moved since.
   */
  slideIndex: number
}

/** What AI writes into the open deck. */
export function createAiCommands(
  host: EditorHost,
  deck: OpenDeck,
): Pick<EditorCommands, 'assist' | 'takeUpAssists'> {
  async function write(slideIndex: number, id: string, wish: AssistWish, takesUp = false): Promise<void> {
    const slides = deck.slides()
    const asked = slides[slideIndex]!
    // The draft only serves to recognise the wish later, so it is left out of the request body.
    const { draftId, ...body } = wish
    const { kind: role, action } = wish
    // Kept as stored and not as plain text, because the comparison after the answer is made with
    // the stored value.
    const text = asked[role]
    const { notify, editor } = host.props()
    const { slideKeys } = editor
    // Taken once, so that the entry set here is also the one cleared at the end, even if the
    // slides have changed places by then.
    const slideKey = slideKeys.follow(slides)[slideIndex]!
    const handle = new AbortController()
    assists.set(slideKeys, slideKey, { id, stop: () => handle.abort() })
    try {
      const answer = await askOnce<{ options?: string[] }>(PATH, body, {
        wish,
        takesUp,
        timeoutMs: TIMEOUT_MS,
        signal: handle.signal,
        failure: NO_ANSWER,
        fetchImpl: lastingFetch,
      })
      const option = answer.options?.[0]
      // An answer without an option takes the same way as a failed request, through the catch
      // below.
      if (!option) throw new Error(NO_ANSWER)
      const answered = await deck.answerSlide(asked, (slide) =>
        // Whoever went on writing keeps their own words.
        slide[role] === text ? reword(slide, { [role]: plainText(option) }) : slide,
      )
      if (!answered) showFailure(CHANGED_MEANWHILE, null)
      // Any result other than 'shown' ends without a notice, since there is no visible change to
      // speak of.
      if (answered !== 'shown') return
      notify(action === 'shorter' ? 'Gekürzt · mit ⌘Z rückgängig' : 'Geändert · mit ⌘Z rückgängig')
    } catch (error) {
      // Stopped through the entry in assists, so there is no failure to report.
      if (handle.signal.aborted) return
      // A DOMException brings the browser's own wording, so NO_ANSWER stands in for it, as it does
      // for an empty message.
      const message = (!(error instanceof DOMException) && messageOf(error)) || NO_ANSWER
      showFailure(message, recoveryOf(error))
    } finally {
      assists.set(slideKeys, slideKey, null)
    }
  }

  return {
    async assist(role, action, slideIndex = deck.index(), id = `${role}:${action}`) {
      const slides = deck.slides()
      const text = slides[slideIndex]?.[role]
      const { topic, brand, editor, textsUnderWay } = host.props()
      const { slideKeys } = editor
      // By keyboard, "Stop" leaves the focus to the button beside it.
      if (!text || assists.get(slideKeys, slideKeys.follow(slides)[slideIndex]!) || isUnseen()) return
      const underWay = textsUnderWay()
      if (underWay) return showFailure(underWay, null)
      // Neighbours are the first four other slides in deck order, not the nearest: for index 2 of
      // 7 they are 0, 1, 3 and 4.
      await write(slideIndex, id, {
        draftId: editor.draftId,
        action,
        kind: role,
        text: plainText(text),
        slideIndex,
        slideCount: slides.length,
        topic: plainText(topic),
        language: brand.language,
        neighbours: slides
          .filter((_, index) => index !== slideIndex)
          .slice(0, 4)
          .map((slide) => firstWords(slide, slides)),
      })
    },
    takeUpAssists() {
      const { draftId } = host.props().editor
      const slides = deck.slides()
      for (const wish of wishesLeftAlone<AssistWish>(PATH)) {
        const { kind, text, slideIndex } = wish
        const isAsked = (slide: Slide | undefined) => plainText(slide?.[kind]) === text
        // The old place is tried first, which settles it when several slides share the text. If a
        // slide was put in before it, one asked about at 2 now stands at 3, and the search finds
        // it there; -1 means the text is gone and the wish is dropped.
        const place = isAsked(slides[slideIndex]) ? slideIndex : slides.findIndex(isAsked)
        // Whoever went on writing keeps their own words, and another slideshow may be opened, or be planned, much later.
        if (wish.draftId !== draftId || place < 0) leaveWish(PATH, wish)
        else void write(place, `${kind}:${wish.action}`, wish, true)
      }
    },
  }
}
