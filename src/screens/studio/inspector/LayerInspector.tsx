/*
 * Draws the tools for one layer, chosen by its type: text, icon, line or image. Simple edits go
 * through a small hook that binds a partial update to the layer's id and supplies `seal` and
 * `gesture` for the controls; typing, fonts, text size and replacing a sticker use commands of
 * their own. The rows for colour and opacity are shared between the types and rest on the same
 * hook. Layer values are not copied into local state here: controls show what the layer holds, and
 * edits come back through the editor.
 */
import './LayerInspector.css'
import { Copy, FlipHorizontal2, FlipVertical2, Trash } from 'lucide'
import { Fragment, type JSX, Suspense, useEffect, useRef } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { FontSizeField, FontWeightControl } from '../../../kit/inspector/FontFields.tsx'
import { InspectorRow } from '../../../kit/inspector/InspectorRow.tsx'
import { SegmentedControl } from '../../../kit/inspector/SegmentedControl.tsx'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { EditorColorField } from '../../../kit/inspector/SwatchColorField.tsx'
import { SwitchRow } from '../../../kit/inspector/SwitchRow.tsx'
import { radioGroupKeys } from '../../../kit/radio-group-keys.ts'
import { Tooltip } from '../../../kit/Tooltip.tsx'
import { LAYER_TYPE_LABELS } from '../../../models/editor/change-descriptions.ts'
import { getFontInfo } from '../../../models/slide/fonts.ts'
import { iconNodes } from '../../../models/slide/icon-drawings.ts'
import { ICON_LABELS, ICON_NAMES } from '../../../models/slide/icons.ts'
import type {
  IconLayer,
  ImageLayer,
  LineLayer,
  SlideLayer,
  TextLayer,
} from '../../../models/slide/slide-types.ts'
import { isNewText } from '../../../models/slide/slide-words.ts'
import { normalizeStickerStyle, stickerStylePatch } from '../../../models/slide/stickers.ts'
import { useFieldSteps } from '../canvas/field-steps.ts'
import { RichTextField, visibleLength } from '../canvas/RichTextField.tsx'
import { SpanColorBar } from '../canvas/SpanColorBar.tsx'
import { useEditor } from '../editor-state.ts'
import { drawnElementSize } from '../element-texts.ts'
import { FontPicker } from './FontPicker.tsx'
import { GeometryControls } from './GeometryControls.tsx'
import { StickerOutlineControl } from './StickerOutlineControl.tsx'
import { StickerPanel } from './StickerTab.tsx'
import { ALIGNMENTS } from './TextInspector.tsx'
import { TextLayerStyleGroup } from './TextLayerStyleGroup.tsx'
import { useInSight } from './use-in-sight.ts'

/**
 * Used both as the field's limit and in the counter beside it. The counter measures with
 * `visibleLength` and not with the raw length of the stored text.
 */
const TEXT_LENGTH = 500

/**
 * Typed over all layer types, so a new type without a name here fails the type check. Layers of
 * type 'image' are presented as stickers.
 */
const SECTION_NAMES: Record<SlideLayer['type'], string> = {
  text: 'Textebene gestalten',
  icon: 'Icon-Ebene gestalten',
  line: 'Linie gestalten',
  image: 'Sticker-Ebene gestalten',
}

/** The tools of a layer. */
export function LayerInspector({ layer }: { layer: SlideLayer }): JSX.Element {
  const { t } = useLocale()
  const { slide, canAddLayer, commands } = useEditor()
  /** Others may be selected together with it. */
  const onThisAlone = (act: () => void) => {
    // Has to come before the command. Otherwise duplicating or deleting would act on the other
    // selected elements as well.
    commands.update({ multi: [] })
    act()
  }
  return (
    <section aria-label={t(SECTION_NAMES[layer.type])}>
      <div className="inspector-texts-head">
        <h3>{t(LAYER_TYPE_LABELS[layer.type])}</h3>
        <IconButton
          size="compact"
          icon={Copy}
          label={t('Ebene duplizieren')}
          disabled={!canAddLayer}
          onClick={() => onThisAlone(commands.duplicateSelection)}
        />
        <IconButton
          size="compact"
          icon={Trash}
          label={t('Ebene löschen')}
          onClick={() => {
            // Remove first, then select: the other way round, the removal would hit the title.
            // Only a slide with a design gets the title selected afterwards.
            onThisAlone(commands.removeSelection)
            if (slide.design) commands.select('title')
          }}
        />
      </div>
      {/* Not the buttons above: whoever presses "duplicate" three times quickly means the same button. */}
      <Fragment key={layer.id}>
        {layer.type === 'text' && <TextTools layer={layer} />}
        {layer.type === 'icon' && <IconTools layer={layer} />}
        {layer.type === 'line' && <LineTools layer={layer} />}
        {layer.type === 'image' && <StickerTools layer={layer} />}
        <CollapsibleSection title={t('Position & Größe')} remember="ed.geometry" defaultOpen={false}>
          <GeometryControls id={layer.id} />
        </CollapsibleSection>
      </Fragment>
    </section>
  )
}

/**
 * Binds changes to one layer. `change` takes only the fields that differ; the patch is typed as a
 * plain object, so the compiler does not catch a misspelt field name. `steps` is made to be spread
 * into controls that take both `seal` and `gesture`, while simple switches are given `seal` alone.
 */
function useLayerChange({ id }: SlideLayer) {
  const { commands } = useEditor()
  const { seal, gesture } = commands
  return { change: (patch: object) => commands.updateLayer(id, patch), steps: { seal, gesture } }
}

/**
 * The layer stores opacity from 0 to 1 and the slider shows percent, so 35 is written as 0.35.
 * Rounding is needed on the way back because 0.55 * 100 gives 55.00000000000001. For stickers the
 * slider ends at 5, so it cannot make them vanish entirely.
 */
function OpacityRow({ layer }: { layer: SlideLayer }): JSX.Element {
  const { t } = useLocale()
  const { change, steps } = useLayerChange(layer)
  const isSticker = layer.type === 'image'
  return (
    <RangeRow
      label={t('Deckkraft')}
      ariaLabel={t(isSticker ? 'Sticker-Deckkraft' : 'Deckkraft der Ebene')}
      display="%"
      min={isSticker ? 5 : 0}
      max={100}
      step={5}
      value={Math.round(layer.opacity * 100)}
      {...steps}
      onChange={(percent) => change({ opacity: percent / 100 })}
    />
  )
}

/**
 * One colour field for several layer types, with the slide's colours on offer. The name in `field`
 * decides which property of the layer is written.
 */
function ColorRow({
  layer,
  label,
  field,
}: {
  layer: IconLayer | LineLayer | TextLayer
  label: string
  /**
   * Pass 'fill' for icons only. For another layer the row would show `color` but write to `fill`.
   */
  field: 'color' | 'fill'
}): JSX.Element {
  const { colors } = useEditor()
  const { change, steps } = useLayerChange(layer)
  const value = field === 'fill' && layer.type === 'icon' ? layer.fill : layer.color
  return (
    <InspectorRow label={label}>
      <EditorColorField
        quick={0}
        label={label}
        value={value}
        colors={colors.slide}
        {...steps}
        onChange={(color) => change({ [field]: color })}
      />
    </InspectorRow>
  )
}

/**
 * Typing and sizing name the layer by its id. `changeFont` takes no id, so it depends on this
 * layer being the one that the editor has selected.
 */
function TextTools({ layer }: { layer: TextLayer }): JSX.Element {
  const { t } = useLocale()
  const part = useInSight<HTMLDivElement>()
  const { slide, colors, commands } = useEditor()
  const { change, steps } = useLayerChange(layer)
  const { id, font, weight } = layer
  // The text field and the colour bar under it get the same owner, which is how the bar finds its
  // field. The prefix sets it apart from a bare layer id.
  const owner = `inspector:${id}`
  // The size as drawn, which can be smaller than the size that was set. With 64 set and 48 drawn,
  // the size field shows 48 and a note says that the frame limits it.
  const drawn = drawnElementSize(slide, id)
  // `useFieldSteps` is a hook although it is called inside the markup, so the text field must not
  // be made conditional here. The weight control passes on the id from `getFontInfo` and not the
  // stored font name.
  return (
    <>
      <div ref={part} className="inspector-text">
        <RichTextField
          label={t('Text')}
          owner={owner}
          value={layer.text}
          maxLength={TEXT_LENGTH}
          steps={useFieldSteps(id)}
          // After the press that gives it the focus has placed the caret.
          onFocus={({ currentTarget }) => {
            // Text that somebody has already written keeps the caret where it was placed. Only
            // text that still counts as new is selected whole, so that the first key replaces it.
            if (!isNewText(layer.text)) return
            requestAnimationFrame(() => document.getSelection()?.selectAllChildren(currentTarget))
          }}
          onChange={(text) => commands.typeText(id, text)}
        />
        <div className="inspector-text-foot">
          <SpanColorBar owner={owner} colors={colors.words} />
          <span className="inspector-counter">
            {visibleLength(layer.text)} / {TEXT_LENGTH}
          </span>
        </div>
      </div>
      <CollapsibleSection title={t('Schrift')} remember="ed.text.font">
        <FontPicker
          value={font}
          label={t('Schrift')}
          sample={layer.text}
          onChange={(chosen) => {
            // Not every font has every weight. The present one is kept if the new font offers it;
            // otherwise the font's first weight is taken. Going from 800 to a font with 400 and
            // 700, listed in that order, gives 400.
            const { weights } = getFontInfo(chosen)
            // Font and weight go into one command, so the layer does not pass through a pair that
            // does not exist. The `!` needs each font to list at least one weight.
            commands.changeFont(chosen, weights.includes(weight) ? weight : weights[0]!)
          }}
        />
        <FontWeightControl
          font={font}
          value={weight}
          seal={steps.seal}
          onChange={(next) => commands.changeFont(getFontInfo(font).id, next)}
        />
        <FontSizeField
          rowLabel={t('Größe')}
          label={t('Schriftgröße')}
          value={drawn}
          {...steps}
          onChange={(size) => commands.sizeText(id, size)}
        />
        {drawn < layer.size && <p className="inspector-note">{t('Rahmen begrenzt die Größe')}</p>}
        <InspectorRow label={t('Ausrichtung')}>
          <SegmentedControl
            label={t('Textebene ausrichten')}
            options={ALIGNMENTS.map((option) => ({ ...option, label: t(option.label) }))}
            value={layer.align}
            seal={steps.seal}
            onChange={(align) => change({ align })}
          />
        </InspectorRow>
        <ColorRow layer={layer} label={t('Farbe')} field="color" />
      </CollapsibleSection>
      <TextLayerStyleGroup layer={layer} />
      <CollapsibleSection title={t('Effekte')} remember="ed.layer.effects" defaultOpen={false}>
        <SwitchRow
          label={t('Schatten')}
          ariaLabel={t('Schatten der Textebene')}
          checked={layer.shadow}
          seal={steps.seal}
          onChange={(shadow) => change({ shadow })}
        />
        <OpacityRow layer={layer} />
      </CollapsibleSection>
    </>
  )
}

/**
 * The icons form one radio group with a single tab stop: only the chosen one can be reached with
 * Tab, and `radioGroupKeys` handles the keys inside the group.
 */
function IconTools({ layer }: { layer: IconLayer }): JSX.Element {
  const { t } = useLocale()
  const { change, steps } = useLayerChange(layer)
  // The word 'none' stands for an unfilled shape, and the row for the fill colour is hidden then.
  const isFilled = layer.fill !== 'none'
  // Switching the fill on starts with the icon's line colour. Switching it off writes 'none' over
  // the chosen fill, so switching it on again brings the line colour and not the earlier fill.
  return (
    <>
      <div
        role="radiogroup"
        aria-label={t('Bibliotheks-Icon')}
        className="icon-choices"
        onKeyDown={radioGroupKeys}
      >
        {ICON_NAMES.map((name) => (
          <Tooltip key={name} label={t(ICON_LABELS[name])}>
            <button
              type="button"
              role="radio"
              aria-checked={name === layer.name}
              tabIndex={name === layer.name ? 0 : -1}
              onClick={() => {
                // These are plain buttons without a `seal` prop, so the handler calls it before
                // the change.
                steps.seal()
                change({ name })
              }}
            >
              <Icon icon={iconNodes(name) as never} size={18} />
            </button>
          </Tooltip>
        ))}
      </div>
      <ColorRow layer={layer} label={t('Farbe')} field="color" />
      <SwitchRow
        label={t('Form füllen')}
        checked={isFilled}
        seal={steps.seal}
        onChange={(fills) => change({ fill: fills ? layer.color : 'none' })}
      />
      {isFilled && <ColorRow layer={layer} label={t('Füllfarbe')} field="fill" />}
      <RangeRow
        label={t('Linienstärke')}
        min={0.75}
        max={4}
        step={0.05}
        value={layer.strokeWidth}
        {...steps}
        onChange={(strokeWidth) => change({ strokeWidth })}
      />
      <OpacityRow layer={layer} />
    </>
  )
}

/**
 * The thickness runs from 1 to 80 pixels here, far beyond the 0.75 to 4 of an icon's strokes. The
 * values for the line ends are those of the SVG attribute `stroke-linecap`; the translated labels
 * are only for display.
 */
function LineTools({ layer }: { layer: LineLayer }): JSX.Element {
  const { t } = useLocale()
  const { change, steps } = useLayerChange(layer)
  return (
    <>
      <ColorRow layer={layer} label={t('Farbe')} field="color" />
      <RangeRow
        label={t('Linienstärke')}
        display="px"
        min={1}
        max={80}
        value={layer.strokeWidth}
        {...steps}
        onChange={(strokeWidth) => change({ strokeWidth })}
      />
      <InspectorRow label={t('Linienende')}>
        <SegmentedControl
          label={t('Linienende')}
          options={[
            { value: 'round', label: t('Rund') },
            { value: 'butt', label: t('Gerade') },
            { value: 'square', label: t('Eckig') },
          ]}
          value={layer.cap}
          seal={steps.seal}
          onChange={(cap) => change({ cap })}
        />
      </InspectorRow>
      <OpacityRow layer={layer} />
    </>
  )
}

/**
 * Flips, shadow, outline and the place behind the text are all sent through `restyle`. Opacity
 * belongs to the layer itself and goes past it.
 */
function StickerTools({ layer }: { layer: ImageLayer }): JSX.Element {
  const { t } = useLocale()
  const { slide, colors, state } = useEditor()
  const { change, steps } = useLayerChange(layer)
  // A wish to replace a sticker names its layer. For any other layer it reads as 0, which leaves
  // the replacement section closed.
  const wish = state.stickerWish?.id === layer.id ? state.stickerWish.number : 0
  // The switches read from the normalized style and not from the raw layer. The comparisons with
  // `true` below make an unset option count as off.
  const style = normalizeStickerStyle(layer)
  // Callers name only what changes; `stickerStylePatch` turns that, together with the layer, into
  // the update. Sending the bare change to the layer would skip this step.
  const restyle = (changes: object) => change(stickerStylePatch(layer, changes))
  // `as const` keeps the keys as literals, so that `style[key]` is typed as one of the two flip
  // fields.
  const flips = [
    ['flipX', 'Horizontal spiegeln', FlipHorizontal2],
    ['flipY', 'Vertikal spiegeln', FlipVertical2],
  ] as const
  // The wish number is the key of the replacement section. If it goes from 1 to 2 for the same
  // sticker, the section mounts anew, opens again even if it had been closed by hand, and scrolls
  // into view.
  return (
    <>
      <InspectorRow label={t('Spiegeln')}>
        <span role="group" aria-label={t('Spiegeln')}>
          {flips.map(([key, label, icon]) => (
            <IconButton
              key={key}
              size="compact"
              icon={icon}
              label={t(label)}
              aria-pressed={style[key] === true}
              onClick={() => {
                // Each press flips the present state, so a second press takes the first one back
                // as a new change.
                steps.seal()
                restyle({ [key]: !style[key] })
              }}
            />
          ))}
        </span>
      </InspectorRow>
      <StickerOutlineControl layer={layer} colors={colors.slide} {...steps} onChange={restyle} />
      <SwitchRow
        label={t('Schatten')}
        ariaLabel={t('Sticker-Schatten')}
        checked={style.shadow === true}
        seal={steps.seal}
        onChange={(shadow) => restyle({ shadow })}
      />
      {/* Only a design's own texts have anything behind them. */}
      {slide.design && (
        <SwitchRow
          label={t('Hinter dem Text')}
          ariaLabel={t('Sticker hinter dem Text')}
          checked={style.behindText === true}
          seal={steps.seal}
          onChange={(behindText) => restyle({ behindText })}
        />
      )}
      <OpacityRow layer={layer} />
      <OtherStickers key={wish} layer={layer} isWanted={wish > 0} />
    </>
  )
}

/**
 * `isWanted` decides whether the section starts open. `defaultOpen` is a starting value, so the
 * caller has to remount this component to open it again.
 */
function OtherStickers({ layer, isWanted }: { layer: ImageLayer; isWanted: boolean }): JSX.Element {
  const { t } = useLocale()
  const { commands } = useEditor()
  // Sits on a wrapper around the whole section, so there is something to scroll to even while the
  // panel inside is still loading.
  const part = useRef<HTMLDivElement>(null)
  // Runs after mounting, when the element exists. Without a wish the view stays where it is, so
  // selecting a sticker does not scroll the tools.
  useEffect(() => {
    if (isWanted) part.current?.scrollIntoView()
  }, [isWanted])
  // The loading boundary lies inside the section, so the heading stays visible while the panel
  // loads. The chosen item is sent with this layer's id and replaces its picture instead of adding
  // a new layer.
  return (
    <div ref={part}>
      <CollapsibleSection title={t('Sticker ersetzen')} defaultOpen={isWanted}>
        <Suspense fallback={null}>
          <StickerPanel mode="replace" onInsert={(item, on) => commands.replaceSticker(layer.id, item, on)} />
        </Suspense>
      </CollapsibleSection>
    </div>
  )
}
