import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { registerAgentSurface } from '../../clients/agent-surfaces.ts'
import { desktopBridge, runsInDesktop } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { usePageWish, wishFor } from '../../clients/page-wishes.ts'
import { useEditorHistory } from '../../clients/use-editor-history.ts'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { deepEqual } from '../../models/core/deep-values.ts'
import { clamp } from '../../models/core/numbers.ts'
import type { ChangeDescription } from '../../models/editor/change-descriptions.ts'
import type { EditorSnapshot } from '../../models/editor/editor-history.ts'
import { elementBox, isShownElement, layerOf } from '../../models/editor/slide-elements.ts'
import { recordSlideVersion } from '../../models/editor/slide-versions.ts'
import { API_CHANNELS } from '../../models/publishing/channel-capabilities.ts'
import { lowerCaseColor } from '../../models/slide/colors.ts'
import { MAX_LAYERS } from '../../models/slide/layers.ts'
import { spanSwatches } from '../../models/slide/rich-text.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { createEditorSurface } from './assistant-surface.ts'
import type { ViewportCommands } from './canvas/canvas-viewport.ts'
import { undoInField } from './canvas/field-steps.ts'
import { isCroppable } from './crop-commands.ts'
import { createEditorCommands } from './editor-commands.ts'
import { focusShown, isInStrip, leaveStrip } from './editor-shortcuts.ts'
import type { Editor, EditorState } from './editor-state.ts'
import { createOpenDeck, type EditorHost } from './open-deck.ts'
import { knownChannels, readPublishChannels, savePublishChannels } from './publish-channels.ts'
import { readSafeZone } from './safe-zone-choice.ts'
import { takeUpPictures } from './slide-pictures.ts'
import { undoLabel } from './undo-label.ts'
import { useCriticHandoff } from './use-critic-handoff.ts'
import { useDeckChecks } from './use-deck-checks.ts'
import { useDesignAutofix } from './use-design-autofix.ts'
import { useLateFonts } from './use-late-fonts.ts'

function initialState(): EditorState {
  return {
    selectedId: null,
    multi: [],
    editingId: null,
    caretAt: null,
    tab: 'text',
    imageMode: null,
    stickerWish: null,
    sheetOpen: false,
    sheetExpanded: false,
    zoom: 1,
    cropDraft: null,
    cropStart: null,
    tabCrops: new Map(),
    safeZone: readSafeZone(),
    publishChannels: readPublishChannels(),
    applyAllOffer: null,
    gestureActive: false,
    historyFlash: null,
    previewOpen: false,
    shortcutsOpen: false,
    publishRequest: 0,
    planAt: null,
    renews: null,
    areChannelsWished: false,
  }
}

const FLASH_MS = 1800

/** Puts the open draft, what is selected in it and what can be done with it together. */
export function useEditorOf(
  props: StudioEditorProps,
  viewport: RefObject<ViewportCommands | null>,
): Editor & { slideKeys: readonly number[] } {
  const { editor: context, slides, slideIndex, theme, studioImage, sourceImageRights, draftId } = props
  const { draftTitle, topic, caption, pendingTranslation } = props
  const { brand = '' } = props.brand
  const texts = useMemo(
    () => ({ brand, draftTitle, topic, caption, pendingTranslation }),
    [brand, draftTitle, topic, caption, pendingTranslation],
  )
  const { t, locale } = useLocale()
  const [state, setState] = useState(initialState)
  const newest = useRef({ props, state })

  const slideKeys = context.slideKeys.follow(slides)

  const flash = (change: ChangeDescription | null) => {
    const label = undoLabel(change, { t, locale })
    if (label) update({ historyFlash: { label, key: Date.now() } })
  }
  const restore = (restored: EditorSnapshot, change: ChangeDescription | null) => {
    deck.restore(restored)
    // Others may have added or moved slides since, so the place that the step had says nothing.
    const place = restored.slides.findIndex((slide, index) => !deepEqual(slide, slides[index]))
    const last = restored.slides.length - 1
    // Where no slide differs, the last ones have gone, or the step changed nothing that is still there.
    const beside = restored.slides.length < slides.length ? last : slideIndex
    // What changes many slides was done from one of them, and nobody has to leave it.
    const isSeenHere = !deepEqual(restored.slides[slideIndex], slides[slideIndex])
    const stays = change?.action === 'text-design' || (change?.action === 'slides' && isSeenHere)
    // Whoever takes back an order stays with their slide; after an added one, they are back on the one before it.
    const seen = slides[slideIndex]
    const sorted =
      change?.action === 'slide-order' && seen ? context.slideKeys.find(seen, restored.slides) : -1
    const isWithdrawn = change?.action === 'slide-add' && restored.slides.length < slides.length
    const changed = sorted >= 0 ? sorted : isWithdrawn ? place - 1 : place
    const shown = stays ? slideIndex : place < 0 ? beside : changed
    const index = clamp(change?.slideIndex === undefined ? slideIndex : shown, 0, last)
    // A slide that comes back may well go again.
    if (!change?.action.startsWith('slide-')) leaveStrip()
    else if (isInStrip()) focusShown()
    const isSelectable = isShownElement(restored.slides[index], change?.selection)
    if (change?.slideIndex !== undefined) deck.goTo(index, isSelectable ? (change.selection ?? null) : null)
    else if (index !== slideIndex) deck.goTo(index)
    flash(change)
  }
  const history = useEditorHistory<ChangeDescription>({
    history: context.history,
    slides,
    theme,
    studioImage,
    sourceImageRights,
    texts,
    contextKey: context.key,
    onRestore: restore,
  })

  const checks = useDeckChecks(props, state.publishChannels)
  const newestChecks = useRef(checks)
  const newestHistory = useRef(history)
  const [{ host, deck, commands, surface, update }] = useState(() => {
    const made: EditorHost = {
      props: () => newest.current.props,
      state: () => newest.current.state,
      update(patch) {
        newest.current.state = { ...newest.current.state, ...patch }
        setState(newest.current.state)
      },
      history: () => newestHistory.current,
      viewport: () => viewport.current,
      checks: () => newestChecks.current,
    }
    const opened = createOpenDeck(made)
    return {
      host: made,
      deck: opened,
      commands: createEditorCommands(made, opened),
      surface: createEditorSurface(made, opened),
      update: made.update,
    }
  })
  useLayoutEffect(() => {
    newest.current.props = props
    newestHistory.current = history
    newestChecks.current = checks
    deck.drawn()
  })

  useLateFonts(slides, slideKeys, host, deck)

  const slide = slides[Math.min(slideIndex, slides.length - 1)]!
  const slideKey = slideKeys[slides.indexOf(slide)]!
  // A slide that the frame shows by itself, after another window has moved or deleted some: what was selected, or is
  // being typed, belongs to the one before.
  const shownKey = useRef(slideKey)
  useLayoutEffect(() => {
    if (shownKey.current !== slideKey && deck.lastKey() !== slideKey) deck.goTo(slideIndex)
    shownKey.current = slideKey
  }, [slideKey, slideIndex, deck])
  const { image } = slide
  useLayoutEffect(() => {
    const { cropDraft, cropStart } = host.state()
    // The photo before was cropped otherwise.
    if (cropDraft && cropStart?.slide.image !== image) commands.startCrop()
  }, [image, host, commands])

  const { applyAllOffer, historyFlash, publishChannels } = state
  useEffect(() => {
    if (applyAllOffer && !applyAllOffer.done && applyAllOffer.deck !== slides) update({ applyAllOffer: null })
  }, [applyAllOffer, slides, update])
  useEffect(() => {
    if (!historyFlash) return
    const timer = setTimeout(() => update({ historyFlash: null }), FLASH_MS)
    return () => clearTimeout(timer)
  }, [historyFlash, update])

  // Its first save gives a new draft its id: the choice made before stays.
  const firstDraftId = useRef(draftId)
  const draftSaved = useEffectEvent(() => savePublishChannels(publishChannels))
  useEffect(() => {
    if (firstDraftId.current !== draftId) draftSaved()
    firstDraftId.current = draftId
  }, [draftId])

  const { status } = props.autosave
  const record = useEffectEvent(() => recordSlideVersion(draftId, slides, context.slideKeys))
  useEffect(() => {
    if (status === 'saved') record()
  }, [status])

  const { videoOpen } = props
  useEffect(
    () =>
      desktopBridge()?.onAppCommand?.((command) => {
        // The video studio stands in front of the slides, and has steps of its own.
        if ((command !== 'undo' && command !== 'redo') || videoOpen) return
        // A text that is being typed takes its own steps back first.
        const isTaken = undoInField(command)
        if (!isTaken) commands[command]()
      }),
    [commands, videoOpen],
  )

  useEffect(() => registerAgentSurface('editor', surface), [surface])
  useEffect(() => {
    context.settle = commands.settle
    return () => {
      // Also for whoever leaves for another page.
      commands.settle()
      context.settle = null
    }
  }, [context, commands])
  const { selectedId: chosenId, multi: chosenIds } = state
  useEffect(() => commands.dropStrayText([chosenId, ...chosenIds]), [chosenId, chosenIds, commands])
  useEffect(() => {
    takeUpPictures(deck, context)
    commands.takeUpAssists()
  }, [deck, context, commands])
  usePageWish('studio', (wish) => {
    const wanted = 'publishDraft' in wish ? wish.publishDraft : wish.stickersFor
    if (wanted !== null && wanted !== draftId) return false
    if ('publishDraft' in wish) {
      commands.settle()
      const { publishDraft, planAt, channels, renews = null } = wish
      const wished = channels && { publishChannels: knownChannels(channels), areChannelsWished: true }
      if (channels?.some((channel) => API_CHANNELS.some((id) => id === channel))) {
        wishFor('further-channels', { draftId: publishDraft, channels })
      }
      update({ publishRequest: state.publishRequest + 1, planAt, renews, ...wished })
    } else commands.openTab('stickers')
    return true
  })
  useCriticHandoff(props.cloud ? null : draftId, () => commands.openTab('more'))

  const selectedId = elementBox(slide, state.selectedId) ? state.selectedId : null
  const multi = state.multi.filter((id) => elementBox(slide, id))
  useDesignAutofix(checks.lint, commands)
  const colors = useMemo(() => colorsOf(slide, props.brand.colors), [slide, props.brand.colors])
  return {
    props,
    state,
    slide,
    slideKey,
    slideKeys,
    selectedId,
    layer: layerOf(slide, selectedId),
    multi: multi.length > 1 ? multi : [],
    native: runsInDesktop(),
    canAddLayer: slide.layers.length < MAX_LAYERS,
    canCrop: isCroppable(slide),
    canApplyTextDesign: slide.design !== null && slides.filter((other) => other.design).length > 1,
    colors,
    history,
    checks,
    commands,
  }
}

function colorsOf({ design }: Slide, brandColors: unknown): Editor['colors'] {
  const valid = (colors: readonly unknown[]) => [
    ...new Set(colors.map(lowerCaseColor).filter((color) => color !== null)),
  ]
  const brand = valid(Array.isArray(brandColors) ? brandColors : [])
  const { accent, ink, background, underlineColor, imageStyle } = design ?? {}
  const slide = valid([accent, ink, background, underlineColor, ...(imageStyle?.palette ?? [])])
  return { brand, slide, words: spanSwatches({ brand, extra: slide }) }
}
