/*
 * Sets font, weight, size, colour and alignment for one text role of a slide. Values are read from
 * the slide's `nativeTypography` under keys built from the role, such as `titleFontSize`, with a
 * fallback where nothing is stored. Font and weight are written together through `changeFont`; the
 * rest goes through `change`.
 */
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { FontWeightControl } from '../../../kit/inspector/FontFields.tsx'
import { InspectorRow } from '../../../kit/inspector/InspectorRow.tsx'
import { SegmentedControl } from '../../../kit/inspector/SegmentedControl.tsx'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { clamp } from '../../../models/core/numbers.ts'
import { ROLE_LABELS } from '../../../models/editor/change-descriptions.ts'
import { getFontInfo } from '../../../models/slide/fonts.ts'
import type { NativeTypography, TextRole } from '../../../models/slide/slide-types.ts'
import { nativeTextSize } from '../../../render/legacy-slides.ts'
import { useEditor } from '../editor-state.ts'
import { FontPicker } from './FontPicker.tsx'
import { InlineColorPicker } from './InlineColorPicker.tsx'
import { ALIGNMENTS } from './TextInspector.tsx'

/**
 * Smallest and largest size in px, used for the slider's range and again when a size is stored:
 * 180.4 for a title is rounded to 180 and kept as 150.
 */
const SIZES = { title: [22, 150], body: [16, 90] } as const

/** Fonts and colours of a slide that has no design of its own. */
export function LegacyTypography({ text: role }: { text: TextRole }): JSX.Element {
  const { t } = useLocale()
  const { props, slide, commands } = useEditor()
  const { theme, slideIndex } = props
  const style = slide.nativeTypography ?? {}
  const font = style[`${role}FontStyle`] ?? 'classic'
  const { weights } = getFontInfo(font)
  const stored = style[`${role}FontWeight`]
  // A stored weight counts only if the font offers it. With 600 stored and only 400 and 700 on
  // offer, there is no 500 either, so the first, 400, is taken.
  const weight = stored && weights.includes(stored) ? stored : weights.includes(500) ? 500 : weights[0]!
  const [min, max] = SIZES[role]
  // The stored settings are spread first, so a new title colour keeps the body's values; with
  // nothing stored the patch stands alone.
  const change = (patch: NativeTypography) =>
    commands.updateSlide({ nativeTypography: { ...slide.nativeTypography, ...patch } })
  // Shown while the role has no stored colour; it reaches the slide only once someone picks it.
  const themeColor = theme === 'paper' ? (role === 'title' ? '#202923' : '#6b756d') : '#ffffff'
  return (
    <CollapsibleSection title={t('{label} gestalten', { label: t(ROLE_LABELS[role]) })}>
      <FontPicker
        value={font}
        label={t('Schrift')}
        sample={slide[role]}
        onChange={(id) => {
          // The weight in use may not exist in the new font, so one is chosen from that font's own
          // list and handed over in the same call.
          const offered = getFontInfo(id).weights
          commands.changeFont(id, offered.includes(500) ? 500 : offered[0]!)
        }}
      />
      <FontWeightControl font={font} value={weight} onChange={(next) => commands.changeFont(font, next)} />
      <RangeRow
        label={t('Größe')}
        display="px"
        min={min}
        max={max}
        value={nativeTextSize(slide, role, slideIndex, theme)}
        gesture={commands.gesture}
        onChange={(size) => change({ [`${role}FontSize`]: clamp(Math.round(size), min, max) })}
      />
      <InlineColorPicker
        label={t('Farbe')}
        value={style[`${role}Color`] ?? themeColor}
        onChange={(color) => change({ [`${role}Color`]: color })}
      />
      <InspectorRow label={t('Ausrichtung')}>
        <SegmentedControl
          label={t('{label} ausrichten', { label: t(ROLE_LABELS[role]) })}
          options={ALIGNMENTS.map((option) => ({ ...option, label: t(option.label) }))}
          value={style[`${role}Align`] ?? 'left'}
          onChange={(align) => change({ [`${role}Align`]: align })}
        />
      </InspectorRow>
    </CollapsibleSection>
  )
}
