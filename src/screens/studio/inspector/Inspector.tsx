/*
 * Frames the editing tools: a head with undo, redo, slide steps and tabs, and a body that draws
 * the panel of the open tab. The tab comes from the editor state, so other parts of the editor can
 * switch panels too. Pointer events on the body fix the height of the checks while the pointer is
 * on the tools, and let it go when the pointer leaves or moves onto the checks. That height is
 * written straight to the element's style and not held in React state.
 */
import './Inspector.css'
import { ChevronLeft, ChevronRight, Redo2, Undo2, X } from 'lucide'
import type { JSX, PointerEvent } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { isTextEntry } from '../../../kit/text-entry.ts'
import { isBaseId } from '../../../models/editor/slide-elements.ts'
import { slideHasLookText, slideTikTokBoxColor, slideTikTokLook } from '../../../models/slide/text-looks.ts'
import { type EditorTab, useEditor } from '../editor-state.ts'
import { LayersPanel } from '../LayersPanel.tsx'
import { HOOK_LAB_SECTION } from '../style-commands.ts'
import { AddElements } from './AddElements.tsx'
import { HookLab } from './HookLab.tsx'
import { ImagePanel } from './ImagePanel.tsx'
import { LayerInspector } from './LayerInspector.tsx'
import { LegacyTexts } from './LegacyTexts.tsx'
import { LookTab } from './LookTab.tsx'
import { PostTab } from './PostTab.tsx'
import { RewriteButton } from './RewriteButton.tsx'
import { SheetGrip } from './SheetGrip.tsx'
import { SlideChecks } from './SlideChecks.tsx'
import { SlideElementList } from './SlideElementList.tsx'
import { StickerTab } from './StickerTab.tsx'
import { TextInspector } from './TextInspector.tsx'
import { TextLookPicker } from './TextLookPicker.tsx'

/**
 * The tabs that have a button of their own. 'elements' and 'more' have none: the first marks
 * 'layers' as pressed, the second replaces the row with a way back.
 */
const TABS: readonly [EditorTab, string][] = [
  ['text', 'Text'],
  ['image', 'Bild'],
  ['stickers', 'Sticker'],
  ['look', 'Look'],
  ['layers', 'Ebenen'],
]

/** What can be changed about the slide and its selection. One file per panel; each takes what it needs from the editor. */
export function Inspector(): JSX.Element {
  // The body is keyed by tab and the checks by slide. A change of either mounts new elements, so a
  // height fixed for one tab or slide does not carry over to the next.
  const { state, slideKey, commands } = useEditor()
  const { tab } = state
  return (
    <>
      <InspectorHead />
      <div
        className="inspector-body"
        key={tab}
        onPointerOver={keepToolsInPlace}
        onPointerLeave={releaseTools}
      >
        {tab !== 'more' && (
          <div className="inspector-checks" key={slideKey}>
            <SlideChecks />
          </div>
        )}
        {tab === 'text' && <TextTab />}
        {tab === 'image' && <ImagePanel />}
        {tab === 'stickers' && <StickerTab />}
        {tab === 'look' && <LookTab />}
        {tab === 'layers' && <LayersPanel />}
        {tab === 'elements' && <AddElements onImage={() => commands.update({ tab: 'image' })} />}
        {tab === 'more' && <PostTab />}
      </div>
    </>
  )
}

/**
 * Gives null on the 'more' tab, where no checks are drawn; callers have to allow for that.
 */
const checksIn = (body: Element) => body.querySelector<HTMLElement>('.inspector-checks')

/** Findings come and go with each change. They take no other room while the hand is on the tools below them. */
function keepToolsInPlace(event: PointerEvent): void {
  // `pointerover` bubbles, so this runs each time the pointer crosses from one element to another
  // inside the body. On the checks themselves the height is released so that they can be read in
  // full. Elsewhere `||=` keeps the first height: once fixed at 80px it stays 80px, even if a
  // change adds another finding. An element without height is left as it is.
  const checks = checksIn(event.currentTarget)
  if (checks?.contains(event.target as Node)) showAllChecks(event)
  else if (checks?.offsetHeight) checks.style.height ||= `${checks.offsetHeight}px`
}

/** What a tap presses is found only after its finger has left. */
const AFTER_TAP_MS = 300

/** A finger leaves with each touch. What somebody writes on stays in its place all the same. */
function releaseTools({ currentTarget, pointerType }: PointerEvent): void {
  // Reads the focus when it runs, not when the pointer left, because a tap may move the focus in
  // between. `currentTarget` is taken out of the event beforehand, since React clears it there
  // once the handler has returned.
  const release = () => {
    const { activeElement } = document
    const isWriting = currentTarget.contains(activeElement) && isTextEntry(activeElement)
    // A mouse or pen that leaves releases the height in any case. After a touch it stays fixed
    // while the focus is in a text field inside the body, so the field does not jump during
    // typing.
    if (pointerType !== 'touch' || !isWriting) showAllChecks({ currentTarget })
  }
  // Releasing at once on touch could move the tools before the click arrives, and the tap would
  // land on something else.
  if (pointerType === 'touch') setTimeout(release, AFTER_TAP_MS)
  else release()
}

/**
 * Needs just the element, so the delayed release can call it without a whole event.
 */
function showAllChecks({ currentTarget }: Pick<PointerEvent, 'currentTarget'>): void {
  // Without the inline height the element takes the height of its content again.
  checksIn(currentTarget)?.style.removeProperty('height')
}

/**
 * Has two forms. On the 'more' tab it shows the post's title and a single button back to the text
 * tools; on the others it shows the slide's position, the step buttons and the tab row.
 */
function InspectorHead(): JSX.Element {
  const { t } = useLocale()
  const { props, state, history, commands } = useEditor()
  const { slides, slideIndex } = props
  const isPost = state.tab === 'more'
  // Adding elements has no tab button and counts as part of the layers, so that one button stays
  // pressed meanwhile.
  const isShown = (tab: EditorTab) => tab === state.tab || (tab === 'layers' && state.tab === 'elements')
  // Indexes start at 0 and the display at 1: in a deck of five, index 4 reads as slide 5 and
  // disables the forward button. The `>=` also covers an empty deck, where 0 is compared with -1.
  // Closing the tools changes only the sheet's two flags, so the open tab is kept.
  return (
    <div className="inspector-head">
      <SheetGrip />
      <div className="inspector-bar">
        <h2>{t(isPost ? 'Beitrag' : 'Slide bearbeiten')}</h2>
        <IconButton
          icon={Undo2}
          label={t('Rückgängig')}
          disabled={!history.canUndo}
          onClick={commands.undo}
        />
        <IconButton
          icon={Redo2}
          label={t('Wiederholen')}
          disabled={!history.canRedo}
          onClick={commands.redo}
        />
        <IconButton
          icon={X}
          label={t('Werkzeuge schließen')}
          onClick={() => commands.update({ sheetOpen: false, sheetExpanded: false })}
        />
      </div>
      {!isPost && (
        <div className="inspector-slide">
          <span aria-live="polite">
            <b>{t('Slide {v0}', { v0: slideIndex + 1 })}</b> {t('von {total}', { total: slides.length })}
          </span>
          <IconButton
            size="compact"
            icon={ChevronLeft}
            label={t('Vorherige Slide')}
            disabled={slideIndex === 0}
            onClick={() => commands.goTo(slideIndex - 1)}
          />
          <IconButton
            size="compact"
            icon={ChevronRight}
            label={t('Nächste Slide')}
            disabled={slideIndex >= slides.length - 1}
            onClick={() => commands.goTo(slideIndex + 1)}
          />
        </div>
      )}
      <div className="inspector-tabs" role="group" aria-label={t('Bearbeitungswerkzeuge')}>
        {isPost ? (
          <button type="button" className="inspector-back" onClick={() => commands.openTab('text')}>
            <Icon icon={ChevronLeft} size={14} />
            {t('Slide bearbeiten')}
          </button>
        ) : (
          TABS.map(([tab, label]) => (
            <button key={tab} type="button" aria-pressed={isShown(tab)} onClick={() => commands.openTab(tab)}>
              {t(label)}
            </button>
          ))
        )}
      </div>
    </div>
  )
}

/**
 * Chooses the tools by the selection, and the order of the cases counts. A selected layer comes
 * first, with or without a design. A slide without a design then gets the legacy fields, a
 * selected base text gets its own inspector, and what is left shows the list of elements.
 */
function TextTab(): JSX.Element {
  const { t } = useLocale()
  const { props, slide, slideKey, selectedId, layer, commands } = useEditor()
  const look = slideTikTokLook(slide)
  // The hook tools belong to the first slide only. The look of the whole slide is offered only
  // while nothing is selected and the slide has text that can take a look. LegacyTexts is keyed by
  // slide, so its local state does not pass to the next one.
  return (
    <>
      {props.slideIndex === 0 && (
        <CollapsibleSection title={t('Hook Lab')} remember={HOOK_LAB_SECTION} defaultOpen={false}>
          <HookLab />
        </CollapsibleSection>
      )}
      {!selectedId && slideHasLookText(slide) && (
        <CollapsibleSection title={t('Look')} remember="ed.slide-look">
          <TextLookPicker
            value={look}
            boxColor={slideTikTokBoxColor(slide)}
            image={slide.image}
            onChange={(chosen, { boxColor }) => commands.setSlideLook({ look: chosen, boxColor })}
          />
        </CollapsibleSection>
      )}
      {layer ? (
        <LayerInspector layer={layer} />
      ) : !slide.design ? (
        <LegacyTexts key={slideKey} />
      ) : isBaseId(selectedId) ? (
        <TextInspector role={selectedId} />
      ) : (
        <SlideElementList />
      )}
      <RewriteButton />
    </>
  )
}
