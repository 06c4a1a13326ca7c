import type { EditorHistoryBinding } from '../../clients/use-editor-history.ts'
import type { AnswerSlide, AnswerSlides, StudioEditorProps } from '../../features/frame/screen-props.ts'
import { deepEqual } from '../../models/core/deep-values.ts'
import type { ChangeDescription } from '../../models/editor/change-descriptions.ts'
import type { EditorSnapshot } from '../../models/editor/editor-history.ts'
import { elementBox } from '../../models/editor/slide-elements.ts'
import type { SlideGround } from '../../models/editor/word-color.ts'
import { normalizeCrop, shownCrop } from '../../models/slide/photo-crop.ts'
import type { Slide, SlideDesign } from '../../models/slide/slide-types.ts'
import { measureContext } from '../../render/page-fonts.ts'
import type { ViewportCommands } from './canvas/canvas-viewport.ts'
import { storable, withDesign } from './deck-operations.ts'
import type { EditorState } from './editor-state.ts'
import type { DeckChecks } from './use-deck-checks.ts'

/** What the commands reach of the mounted editor, always the newest of it. */
export interface EditorHost {
  props(): StudioEditorProps
  state(): EditorState
  update(patch: Partial<EditorState>): void
  history(): EditorHistoryBinding<ChangeDescription>
  viewport(): ViewportCommands | null
  checks(): DeckChecks
}

export const groundOf = (host: EditorHost, index: number): SlideGround => ({
  theme: host.props().theme,
  lightBehind: (place) => host.checks().luminance(index, place),
})

/** The deck as the commands see it: with what they have just changed, before it is drawn. */
export interface OpenDeck {
  slides(): Slide[]
  index(): number
  slide(): Slide | undefined
  /** The selection, if the slide has it. */
  selectedId(): string | null
  multi(): string[]
  changeSlides(change: (slides: Slide[]) => Slide[]): void
  /** Only what can be stored reaches the slide. */
  changeSlide(change: (slide: Slide) => Slide, index?: number): void
  /** For what takes its time: the slideshow may have been left by then. It is one undo step. */
  answerSlides: AnswerSlides
  answerSlide: AnswerSlide
  /** Shows an earlier or later state of the whole deck. */
  restore(state: EditorSnapshot): void
  goTo(index: number, selectedId?: string | null): void
  /** For whoever goes on without a word: what the slide shows stays, as an undo step of its own. */
  keepCrop(): void
  /** Of the slide that the editor itself went to last. */
  lastKey(): number | null
  seal(): void
  /** Tells of every new state of the slides. */
  follow(listener: (slides: readonly Slide[]) => void): void
  /** The editor has drawn what was changed. */
  drawn(): void
}

export function createOpenDeck(host: EditorHost): OpenDeck {
  let written: { slides?: Slide[]; index?: number } = {}
  let lastKey: number | null = null
  const followers = new Set<(slides: readonly Slide[]) => void>()

  const deck: OpenDeck = {
    slides: () => written.slides ?? host.props().slides,
    index: () => written.index ?? host.props().slideIndex,
    slide: () => deck.slides()[deck.index()],
    selectedId() {
      const { selectedId } = host.state()
      return elementBox(deck.slide(), selectedId) ? selectedId : null
    },
    multi() {
      const ids = host.state().multi.filter((id) => elementBox(deck.slide(), id))
      return ids.length > 1 ? ids : []
    },
    changeSlides(change) {
      host.props().setSlides((current) => {
        written.slides = change(current)
        return written.slides
      })
    },
    changeSlide(change, index = deck.index()) {
      deck.changeSlides((slides) => {
        const slide = slides[index]
        const changed = slide && storable(slide, change(slide))
        return changed && changed !== slide ? slides.with(index, changed) : slides
      })
    },
    answerSlides(change) {
      deck.seal()
      return host.props().answerSlides(change)
    },
    answerSlide(asked, change) {
      deck.seal()
      return host.props().answerSlide(asked, (slide, index) => storable(slide, change(slide, index)))
    },
    restore({ slides, theme, studioImage, sourceImageRights, texts }) {
      const { slideKeys } = host.props().editor
      // What is the same stays the same object, so that only the rest is drawn again.
      deck.changeSlides((shown) =>
        slides.map((slide) => {
          const same = shown[slideKeys.find(slide, shown)]
          return deepEqual(same, slide) ? same! : slide
        }),
      )
      const { setTheme, setStudioImage, setSourceImageRights, setTexts } = host.props()
      setTheme((current) => (theme as typeof current | undefined) ?? current)
      setStudioImage(studioImage ?? '')
      setSourceImageRights(sourceImageRights ?? false)
      if (texts) setTexts(texts)
    },
    keepCrop() {
      const { cropDraft, cropStart } = host.state()
      if (!cropDraft || !cropStart) return
      host.update({ cropDraft: null })
      const { slide: asked, photo } = cropStart
      const kept = normalizeCrop(cropDraft)
      const isShown = (design: SlideDesign) => deepEqual(kept, shownCrop(design))
      if (!kept || isShown(photo)) return
      const crop = (slide: Slide) =>
        isShown(slide.design ?? {}) ? slide : withDesign(slide, { imageCrop: kept }, measureContext())
      // Its slide may have another place by now.
      deck.answerSlide(asked, crop).catch(host.props().fail)
    },
    goTo(index, selectedId = null) {
      deck.keepCrop()
      written.index = index
      lastKey = host.props().editor.slideKeys.follow(deck.slides())[index] ?? null
      host.update({ selectedId, multi: [], editingId: null, cropDraft: null })
      host.props().setSlideIndex(index)
    },
    lastKey: () => lastKey,
    seal: () => host.history().endGesture(),
    follow: (listener) => void followers.add(listener),
    drawn() {
      written = {}
      for (const follower of followers) follower(deck.slides())
    },
  }
  return deck
}
