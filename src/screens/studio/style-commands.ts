import { flushSync } from 'react-dom'
import { setSectionOpen } from '../../kit/inspector/section-open-store.ts'
import { deepCopy } from '../../models/core/deep-values.ts'
import { applyLintFix, type LintFix, splitBodyInTwo } from '../../models/design-check/repairs.ts'
import { isBaseId } from '../../models/editor/slide-elements.ts'
import { EDITOR_MAX_SLIDES } from '../../models/editor/slide-list.ts'
import { setSlideLook } from '../../models/editor/slide-look.ts'
import { withoutUnderline } from '../../models/slide/editorial-underline.ts'
import type { Slide, TextRole } from '../../models/slide/slide-types.ts'
import { normalizeLookAmount, slideTikTokBoxColor } from '../../models/slide/text-looks.ts'
import { typography } from '../../models/slide/typography.ts'
import { loadTypographyFonts, measureContext } from '../../render/page-fonts.ts'
import {
  changeFont,
  elementLook,
  setElementLook,
  setLookOnAll,
  storable,
  TEXT_BOX_KEYS,
  withTextStyle,
  withTexts,
} from './deck-operations.ts'
import { type EditorCommands, PHONE_EDITOR } from './editor-state.ts'
import { createLookMemory, keepLooks } from './look-memory.ts'
import { type EditorHost, groundOf, type OpenDeck } from './open-deck.ts'
import { tellFull } from './slide-commands.ts'
import { applyTextDesignToAll } from './style-copy.ts'

/** Asks the hook lab for new first lines. */
export const HOOK_LAB_RUN_EVENT = 'radarez:hook-lab-run'
/** It may be folded. */
export const HOOK_LAB_SECTION = 'ed.hooklab'

type StyleCommands = Pick<
  EditorCommands,
  | 'applyToAll'
  | 'changeFont'
  | 'setSlideLook'
  | 'withSlideLook'
  | 'setLook'
  | 'setLookAmount'
  | 'setTextStyle'
  | 'applyTextDesign'
  | 'resetTextBox'
  | 'applyFix'
  | 'applyFixes'
  | 'openHookLab'
>

let offers = 0

/** Fonts, looks and what the design check mends. */
export function createStyleCommands(
  host: EditorHost,
  deck: OpenDeck,
  ai: Pick<EditorCommands, 'assist'>,
): StyleCommands {
  const looks = createLookMemory(deck, (index) => groundOf(host, index))
  /** The font that was chosen last, by the key of its slide. */
  const wishedFonts = new Map<number, symbol>()
  /** The text style that was chosen last, and the slide before the first one. */
  let tried: { role: TextRole; before: Slide; slide: Slide | undefined } | null = null
  const changeLooks = (change: (slides: Slide[]) => Slide[]) =>
    deck.changeSlides((slides) => looks.settle(slides, change(slides)))
  const changeLook = (change: (slide: Slide) => Slide) => {
    const index = deck.index()
    changeLooks((slides) => slides.map((slide, place) => (place === index ? change(slide) : slide)))
  }

  const offer = (repeat: (slides: Slide[]) => Slide[], isExact = true) =>
    host.update({ applyAllOffer: { key: ++offers, deck: deck.slides(), done: false, repeat, isExact } })

  function chooseLook(change: (slide: Slide) => Slide, repeat: (slides: Slide[]) => Slide[]): void {
    deck.seal()
    changeLook(change)
    // Whoever has returned to a look that came with the slideshow means that one, also on the other slides.
    if (looks.hasReturned()) offer((slides) => keepLooks(slides, repeat(slides)), false)
    else offer(repeat)
  }

  /** A fix that mends the slide by itself. */
  const mended = (slide: Slide, fix: LintFix): Slide => {
    const repaired = storable(slide, applyLintFix(slide, null, fix))
    const texts = 'patch' in fix ? (fix.patch.text ?? {}) : {}
    return Object.keys(texts).length > 0 ? withTexts(repaired, texts, measureContext()) : repaired
  }

  function splitSlide(index: number): void {
    const parts = splitBodyInTwo(deck.slides()[index]?.body)
    const isFull = deck.slides().length >= EDITOR_MAX_SLIDES
    if (parts && isFull) tellFull()
    if (!parts || isFull) return
    deck.seal()
    deck.changeSlides((slides) => {
      const slide = slides[index]!
      const [first, second] = parts.map((body) => withTexts(slide, { body }, measureContext()))
      const layers = withoutUnderline(second!)
      return slides.toSpliced(index, 1, first!, { ...deepCopy({ ...second!, layers }), title: '' })
    })
    deck.goTo(index + 1)
    host.props().notify('Auf 2 Slides aufgeteilt')
  }

  function openHookLab(): void {
    // People see what they pay for.
    setSectionOpen(HOOK_LAB_SECTION, true)
    // The hook lab hears it only once it is shown.
    flushSync(() => {
      deck.goTo(0, 'title')
      host.update({ tab: 'text', sheetOpen: true })
    })
    window.dispatchEvent(new Event(HOOK_LAB_RUN_EVENT))
  }

  return {
    applyToAll() {
      const { applyAllOffer } = host.state()
      if (!applyAllOffer || applyAllOffer.done) return
      host.update({ applyAllOffer: { ...applyAllOffer, done: true } })
      deck.seal()
      deck.changeSlides((slides) => looks.settle(slides, applyAllOffer.repeat(slides), applyAllOffer))
    },
    changeFont(font, weight) {
      const { slideKeys } = host.props().editor
      const keyShown = () => slideKeys.follow(deck.slides())[deck.index()]!
      const [key, asked] = [keyShown(), deck.slide()]
      const wish = Symbol(font)
      wishedFonts.set(key, wish)
      const change = (slide: Slide) => changeFont(slide, font, weight, measureContext())
      const faces = (['title', 'body'] as const).map((role) =>
        typography(font, role, { titleFontWeight: weight, bodyFontWeight: weight }),
      )
      // Frames follow their texts, so the font must be there to measure with.
      void loadTypographyFonts(...faces).then(() => {
        // One that was chosen since may have loaded sooner.
        if (wishedFonts.get(key) !== wish) return
        if (keyShown() !== key) return asked && void deck.answerSlide(asked, change)
        deck.seal()
        // It takes the look off.
        changeLook(change)
        offer((slides) => slides.map(change))
      })
    },
    setSlideLook({ look, boxColor }) {
      const change = (slide: Slide) => setSlideLook(slide, { look, boxColor })
      chooseLook(change, (slides) => slides.map(change))
    },
    withSlideLook(slides, index, look) {
      const slide = slides[index]!
      const changed = setSlideLook(slide, { look, boxColor: slideTikTokBoxColor(slide) })
      return looks.settle(slides, slides.with(index, changed))[index]!
    },
    setLook(look) {
      const id = deck.selectedId()
      if (!id) return
      const index = deck.index()
      chooseLook(
        (slide) => setElementLook(slide, id, look, measureContext()),
        (slides) => {
          const shown = slides[index] && elementLook(slides[index], id)
          return shown ? setLookOnAll(slides, id, shown, measureContext()) : slides
        },
      )
    },
    setLookAmount(amount) {
      const id = deck.selectedId()
      const lookAmount = normalizeLookAmount(amount) ?? undefined
      if (!id) return
      deck.changeSlide((slide) =>
        isBaseId(id)
          ? { ...slide, design: { ...slide.design, [`${id}LookAmount`]: lookAmount } }
          : {
              ...slide,
              layers: slide.layers.map((layer) => (layer.id === id ? { ...layer, lookAmount } : layer)),
            },
      )
    },
    setTextStyle(role, style) {
      const [index, slide] = [deck.index(), deck.slide()]
      if (!slide) return
      // Of several that are tried, each goes on the text as it was: white letters of one can't be read in the next.
      const before = tried?.role === role && tried.slide === slide ? tried.before : slide
      const change = (current: Slide) => withTextStyle(current, style, measureContext())
      deck.seal()
      deck.changeSlides((slides) =>
        looks.settle(slides.with(index, before), slides.with(index, change(before))),
      )
      deck.changeSlide(change)
      tried = { role, before, slide: deck.slide() }
    },
    applyTextDesign() {
      const { length } = deck.slides().filter((slide) => slide.design)
      if (!deck.slide()?.design || length < 2) return
      deck.seal()
      const index = deck.index()
      deck.changeSlides((slides) =>
        applyTextDesignToAll(slides, index, { context: measureContext() }).map((slide, position) =>
          storable(slides[position]!, slide),
        ),
      )
      host.props().notify('Textdesign auf alle Slides übertragen · mit ⌘Z rückgängig')
    },
    resetTextBox() {
      const unset = Object.fromEntries(TEXT_BOX_KEYS.map((key) => [key, undefined]))
      deck.changeSlide((slide) => ({ ...slide, design: { ...slide.design, ...unset } }))
    },
    applyFix(...shown) {
      const [now] = host.checks().fixesNow([shown], deck.slides())
      if (!now) return
      const [issue, fix] = now
      if ('patch' in fix) {
        deck.seal()
        deck.changeSlide((slide) => mended(slide, fix), issue.slideIndex)
      } else if ('split' in fix) splitSlide(issue.slideIndex)
      else if ('select' in fix) {
        deck.goTo(issue.slideIndex, fix.select)
        // On a phone, the open sheet has its field.
        const isPhone = matchMedia(PHONE_EDITOR).matches
        host.update({ tab: 'text', ...(!isPhone && { editingId: fix.select, caretAt: null }) })
      } else if ('ai' in fix) void ai.assist(fix.target, fix.ai, issue.slideIndex, issue.id)
      else if ('hookLab' in fix) openHookLab()
    },
    openHookLab,
    applyFixes(shown) {
      const fixes = host.checks().fixesNow(shown, deck.slides())
      if (fixes.length === 0) return
      deck.seal()
      deck.changeSlides((slides) =>
        slides.map((slide, index) =>
          fixes
            .filter(([issue]) => issue.slideIndex === index)
            .reduce((changed, [, fix]) => mended(changed, fix), slide),
        ),
      )
    },
  }
}
