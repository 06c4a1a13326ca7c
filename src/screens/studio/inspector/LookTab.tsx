/*
 * Shows the look settings of the open slide and of the whole deck. A slide with a design of its
 * own gets its layout, colours, brand place and progress display first, each written as a patch to
 * that design. The colour theme and the background image belong to all slides and are shown either
 * way. Theme and design exclude each other: choosing a theme removes the design of every slide,
 * and on a slide with a design no theme is marked as chosen.
 */
import './LookTab.css'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { InspectorRow } from '../../../kit/inspector/InspectorRow.tsx'
import { SegmentedControl } from '../../../kit/inspector/SegmentedControl.tsx'
import { Pills } from '../../../kit/Pills.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import { clamp } from '../../../models/core/numbers.ts'
import type { DraftTheme } from '../../../models/drafts/draft-types.ts'
import { EDITOR_MAX_SLIDES } from '../../../models/editor/slide-list.ts'
import { styleColorPatch, styleTabColors } from '../../../models/editor/style-colors.ts'
import type { SlideDesign } from '../../../models/slide/slide-types.ts'
import { moveToTextZone, textZoneOf } from '../../../models/slide/text-placement.ts'
import { ownBrandName } from '../../../models/workspace/workspaces.ts'
import { useEditor } from '../editor-state.ts'
import { vaultImages } from '../image-choices.ts'
import { InlineColorPicker } from './InlineColorPicker.tsx'

/**
 * Each key picks the shown value out of `styleTabColors` and tells `styleColorPatch` what to
 * change, so it must be one that both know.
 */
const COLORS = [
  ['background', 'Hintergrund'],
  ['text', 'Textfarbe'],
  ['accent', 'Akzent'],
] as const

const TEXT_ZONES = [
  { value: 'top', label: 'Oben' },
  { value: 'middle', label: 'Mitte' },
  { value: 'bottom', label: 'Unten' },
] as const

const BRAND_PLACEMENTS = [
  { value: 'none', label: 'Aus' },
  { value: 'top-left', label: 'Oben links' },
  { value: 'top-right', label: 'Oben rechts' },
  { value: 'bottom-left', label: 'Unten links' },
  { value: 'bottom-right', label: 'Unten rechts' },
] as const

const PROGRESS_STYLES = [
  { value: 'none', label: 'Aus' },
  { value: 'counter', label: 'Zähler' },
  { value: 'dots', label: 'Punkte' },
] as const

/**
 * Typed with `DraftTheme`, so a value that is no theme fails to compile. As in the lists above,
 * the German labels are what `t` looks up when the options are rendered.
 */
const THEMES: readonly { value: DraftTheme; label: string }[] = [
  { value: 'paper', label: 'Warm' },
  { value: 'blue', label: 'Blau' },
  { value: 'dark', label: 'Dunkel' },
  { value: 'photo', label: 'Foto' },
]

/** Layout and colours, of this slide and of all. */
export function LookTab(): JSX.Element {
  const { t } = useLocale()
  const { props, slide, commands } = useEditor()
  const { theme, setTheme, studioImage, setStudioImage } = props
  const chooseTheme = (chosen: DraftTheme) => {
    commands.seal()
    setTheme(chosen)
    // With no design on any slide there is nothing to remove and no loss to announce, so the
    // slides aren't rewritten.
    if (!props.slides.some(({ design }) => design)) return
    // Clears every slide, not only the open one, since the theme is set for the deck. The other
    // fields of each slide are carried over.
    commands.changeSlides((slides) => slides.map((other) => ({ ...other, design: null })))
    props.notify('Das Farbthema ersetzt das Design aller Slides · mit Rückgängig wiederherstellen.')
  }
  const chooseBackground = (image: string) => {
    commands.seal()
    setStudioImage(image)
  }
  // The choice of no image comes first and shows its label in place of a thumbnail. The url is the
  // React key and also decides which button is pressed, so it has to differ between entries.
  const backgrounds = [{ url: '', label: 'Kein Hintergrundbild' }, ...vaultImages(props.vault)]
  return (
    <>
      {slide.design && <DesignSections design={slide.design} />}
      <CollapsibleSection title={t('Farbthema')} remember="ed.look.theme" defaultOpen={!slide.design}>
        <SegmentedControl
          label={t('Farbthema')}
          options={THEMES.map((option) => ({ ...option, label: t(option.label) }))}
          value={slide.design ? null : theme}
          onChange={chooseTheme}
        />
      </CollapsibleSection>
      <CollapsibleSection
        title={t('Hintergrund für alle Slides')}
        remember="ed.look.background"
        defaultOpen={false}
      >
        {props.slides.some(({ design }) => design) && (
          <p className="inspector-note">{t('Zeigt sich nur auf Slides mit einem Farbthema.')}</p>
        )}
        {props.slides.some(({ image }) => image) && (
          <p className="inspector-note">{t('Slides mit eigenem Bild behalten es.')}</p>
        )}
        <div className="look-backgrounds">
          {backgrounds.map(({ url, label }) => (
            <button
              key={url}
              type="button"
              aria-pressed={studioImage === url}
              aria-label={t(label) || t('Bild')}
              title={t(label)}
              onClick={() => chooseBackground(url)}
            >
              {url ? <ThumbnailImage src={url} sizes="96px" /> : t(label)}
            </button>
          ))}
        </div>
      </CollapsibleSection>
    </>
  )
}

function DesignSections({ design }: { design: SlideDesign }): JSX.Element {
  const { t } = useLocale()
  const { props, slide, commands } = useEditor()
  const colors = styleTabColors(design)
  // A design may leave these out: without a placement its image counts as filling the slide, and
  // without a style no progress is shown.
  const { progressStyle = 'none', imagePlacement = 'full' } = design
  const isCovered = imagePlacement === 'full' && slide.image !== ''
  const isUnnamed = !ownBrandName(props.brand.brand)
  // An unnamed brand with a place set leaves the pills without a selection and brings up the note
  // below them. With top-left stored and no brand name nothing is marked; once there is a name,
  // top-left is.
  const isPlaced = (design.brandPlacement ?? 'none') !== 'none'
  // Shared by the pickers of these sections, while the dot fields write by themselves. A null
  // patch ends it before `seal`, so a helper with nothing to change leaves the design untouched.
  const change = (patch: SlideDesign | null) => {
    if (!patch) return
    commands.seal()
    commands.updateDesign(patch)
  }
  // Generic over the option, so that the literal values survive the copy and reach `onChange` with
  // their narrow type.
  const translated = <Option extends { label: string }>(options: readonly Option[]) =>
    options.map((option) => ({ ...option, label: t(option.label) }))
  return (
    <>
      <CollapsibleSection title={t('Layout')} remember="ed.look.layout">
        <InspectorRow label={t('Textposition')}>
          <SegmentedControl
            label={t('Textposition')}
            options={translated(TEXT_ZONES)}
            value={textZoneOf(slide)}
            onChange={(zone) => change(moveToTextZone(slide, zone))}
          />
        </InspectorRow>
        {COLORS.map(([key, label]) => (
          <InlineColorPicker
            key={key}
            label={t(label)}
            value={colors[key]}
            onChange={(color) => change(styleColorPatch(key, color, design))}
          />
        ))}
        {isCovered && (
          <p className="inspector-note">{t('Das Bild dieser Slide verdeckt die Farbe des Hintergrunds.')}</p>
        )}
      </CollapsibleSection>
      <CollapsibleSection
        title={t('App-Name & Slide-Anzeige')}
        remember="ed.look.more"
        defaultOpen={false}
        className="look-more"
      >
        <h3>{t('App-Name')}</h3>
        <Pills
          label={t('App-Name')}
          options={translated(BRAND_PLACEMENTS)}
          // Each place can be chosen again once the brand has a name.
          value={isUnnamed && isPlaced ? undefined : (design.brandPlacement ?? 'none')}
          onChange={(brandPlacement) => {
            // Slides keep the name that they were made under, until it gets a place: they take what the brand is called by now.
            if (brandPlacement !== 'none') props.setBrand(({ brand: _none, ...form }) => form)
            // Runs for each choice, while the brand is touched only for a real place: 'none'
            // leaves the brand form as it was.
            change({ brandPlacement })
          }}
        />
        {isUnnamed && isPlaced && (
          <p className="inspector-note">
            {t('Gib deiner Marke einen Namen (Einstellungen → Marke) und wähle dann hier seinen Platz.')}
          </p>
        )}
        <InspectorRow label={t('Slide-Anzeige')}>
          <SegmentedControl
            label={t('Slide-Anzeige')}
            options={translated(PROGRESS_STYLES)}
            value={progressStyle}
            onChange={(style) => change({ progressStyle: style })}
          />
        </InspectorRow>
        {progressStyle === 'dots' && (
          <>
            <DotsField label={t('Anzahl Punkte')} name="progressCount" design={design} />
            <DotsField label={t('Aktiver Punkt')} name="progressActive" design={design} />
          </>
        )}
      </CollapsibleSection>
    </>
  )
}

/** Empty follows the slideshow. */
function DotsField({
  label,
  name,
  design,
}: {
  label: string
  /**
   * Also the key in the design that is read and written, so one component serves both numbers.
   */
  name: 'progressCount' | 'progressActive'
  design: SlideDesign
}): JSX.Element {
  const { commands } = useEditor()
  const typed = (text: string) => {
    const number = Math.round(Number(text))
    // Null hands the value back to the slideshow. Empty, unreadable and zero input all end there,
    // and so does 0.4, which rounds to 0. Other numbers are held in range: 2.6 becomes 3, -5
    // becomes 1, and too large a number becomes the slide limit.
    commands.updateDesign({ [name]: text && number ? clamp(number, 1, EDITOR_MAX_SLIDES) : null })
  }
  return (
    <InspectorRow label={label}>
      <input
        type="number"
        className="look-number"
        aria-label={label}
        min={1}
        max={EDITOR_MAX_SLIDES}
        value={design[name] ?? ''}
        onChange={(event) => typed(event.target.value)}
      />
    </InspectorRow>
  )
}
