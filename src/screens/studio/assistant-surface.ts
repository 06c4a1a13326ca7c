import { isOccupied } from '../../kit/occupied.ts'
import { t } from '../../locales/translate.ts'
import type { EditorSurface } from '../../models/assistant/assistant-surfaces.ts'
import { describeSlide, isSameText } from '../../models/assistant/describe-slide.ts'
import { AppError } from '../../models/core/app-error.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../models/core/json.ts'
import { clamp } from '../../models/core/numbers.ts'
import { createManualSlide, EDITOR_MAX_SLIDES, removeSlideAt } from '../../models/editor/slide-list.ts'
import { safeZoneRects } from '../../models/slide/safe-zones.ts'
import { CHANGED_MEANWHILE } from './ai-actions.ts'
import { addSticker } from './deck-operations.ts'
import { aspectOf } from './element-commands.ts'
import { reword, rewritten } from './element-texts.ts'
import type { EditorHost, OpenDeck } from './open-deck.ts'
import { orderPicture } from './slide-pictures.ts'
import { checkedPlatform } from './use-deck-checks.ts'

const CAPTION_LENGTH = 3000
const LOGO_WIDTH = 0.26

const isText = (value: unknown): value is string => typeof value === 'string'
const trimmed = (value: unknown) => (isText(value) ? value.trim() : '')

const textsIn = ({ title, body }: JsonRecord) => ({
  ...(isText(title) && { title }),
  ...(isText(body) && { body }),
})

/** What the assistant can do in the open editor. Everything it passes comes from a model's answer. */
export function createEditorSurface(
  host: EditorHost,
  deck: OpenDeck,
  isBusy = () => isOccupied() || host.state().gestureActive,
): EditorSurface {
  /** Whoever has gone on to write or drag by then stays there, else the next letters would land in that slide. */
  const show = (index: number) => {
    if (!isBusy()) deck.goTo(index)
  }
  /** From a one-based number. */
  const indexOf = (number: unknown): number => {
    const index = Number(number) - 1
    if (!deck.slides()[index]) throw new AppError(t('Slide {n} gibt es nicht.', { n: String(number ?? '') }))
    return index
  }

  const commands: Record<string, (args: JsonRecord, report: (text: string) => void) => unknown> = {
    'editor.goToSlide'({ slide }) {
      show(indexOf(slide))
      return { slide: Number(slide) }
    },
    'editor.setCaption'({ text }) {
      const { caption: before, setCaption } = host.props()
      setCaption((isText(text) ? text : '').slice(0, CAPTION_LENGTH))
      return { caption: true, before }
    },
    async 'editor.setTexts'({ changes }) {
      const accepted = recordsOf(changes).filter(
        ({ slide, title, body }) => deck.slides()[Number(slide) - 1] && (isText(title) || isText(body)),
      )
      if (!accepted[0]) throw new AppError('Keine Textänderung erkannt.')
      let changed: number[] = []
      const answered = await deck.answerSlides((slides) => {
        const texts = slides.map((slide, index) => {
          const change = accepted.find((entry) => Number(entry.slide) - 1 === index)
          // What its person wrote since counts more.
          const isMeant = !change?.before || isSameText(describeSlide(slide, index), recordOf(change.before))
          return change && isMeant ? reword(slide, textsIn(change)) : slide
        })
        changed = [...texts.keys()].filter((index) => texts[index] !== slides[index])
        return changed.length > 0 ? texts : slides
      })
      if (!answered) throw new AppError(CHANGED_MEANWHILE)
      show(changed[0]!)
      return { changed: changed.length }
    },
    'editor.removeSlide'({ slide }) {
      const index = indexOf(slide)
      if (deck.slides().length < 2) throw new AppError('Die letzte Slide bleibt.')
      deck.seal()
      deck.changeSlides((slides) => removeSlideAt(slides, index))
      deck.goTo(Math.min(index, deck.slides().length - 1))
      return { removed: Number(slide) }
    },
    async 'editor.replaceImage'({ slide, prompt }, report) {
      const index = indexOf(slide)
      if (!trimmed(prompt)) throw new AppError('Beschreib das Bild.')
      const asked = deck.slides()[index]!
      show(index)
      report(t('Erstelle ein neues Bild für Slide {n} …', { n: index + 1 }))
      const order = { editor: host.props().editor, prompt: trimmed(prompt) }
      const made = await orderPicture(deck, asked, order)
      return { slide: made.index + 1, image: made.image }
    },
    async 'editor.addSlide'({ position, title, body, logo, logoUrl }, report) {
      const count = deck.slides().length
      if (count >= EDITOR_MAX_SLIDES)
        throw new AppError(t('Mehr als {n} Slides gehen nicht.', { n: EDITOR_MAX_SLIDES }))
      const place = Number.parseInt(String(position), 10)
      const index = Number.isNaN(place) ? count : clamp(place - 1, 0, count)
      const template = deck.slides()[Math.max(0, index - 1)]
      // It shows the same photo, which its crop belongs to.
      const { image = '', design = null } = template ?? {}
      const blank = { ...createManualSlide(template), image, design }
      let slide = rewritten(blank, { title: trimmed(title), body: trimmed(body) })
      const address = trimmed(logoUrl)
      if (logo === true && address) {
        report(t('Setze dein Logo …'))
        const item = { kind: 'image', url: address, width: 0, height: 0, name: '' } as const
        const aspect = await aspectOf(item)
        const zones = safeZoneRects(checkedPlatform(host.state().publishChannels))
        slide = addSticker(slide, item, { aspect, zones, width: LOGO_WIDTH })?.slide ?? slide
      }
      const added = deck.answerSlides((slides) => slides.toSpliced(index, 0, slide))
      // Whoever writes on a later one stays on it, at its new place.
      if (index <= deck.index() && isBusy()) host.props().setSlideIndex(deck.index() + 1)
      if (!(await added)) throw new AppError(CHANGED_MEANWHILE)
      show(index)
      return { slide: index + 1, ...(logo === true && !address && { missingLogo: true }) }
    },
  }

  return {
    slideshow: () => host.props().editor.draftId,
    writeAside: (write) => host.props().writeAside(write),
    slideKeys: () => host.props().editor.slideKeys.follow(deck.slides()),
    snapshot: () => ({
      draftId: host.props().draftId,
      slide: deck.index() + 1,
      count: deck.slides().length,
      maxSlides: EDITOR_MAX_SLIDES,
    }),
    async apply(command, args, report = () => {}) {
      const run = Object.hasOwn(commands, command) ? commands[command] : undefined
      if (!run) throw new AppError('Diese Änderung kann ich im Editor nicht ausführen.')
      return run(args, report)
    },
  }
}
