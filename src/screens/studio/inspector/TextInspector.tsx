import { Eye, EyeOff, List, Trash } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { FontSizeField, FontWeightControl } from '../../../kit/inspector/FontFields.tsx'
import { InspectorRow } from '../../../kit/inspector/InspectorRow.tsx'
import { EditorColorField } from '../../../kit/inspector/SwatchColorField.tsx'
import { Segmented } from '../../../kit/Segmented.tsx'
import { getFontInfo } from '../../../models/slide/fonts.ts'
import type { TextRole } from '../../../models/slide/slide-types.ts'
import { SLIDE_TEXT_LENGTH } from '../../../models/slide/stored-slide.ts'
import { textColor, textFontId } from '../../../models/slide/text-sizing.ts'
import { typography } from '../../../models/slide/typography.ts'
import { RichTextField, visibleLength } from '../canvas/RichTextField.tsx'
import { SpanColorBar } from '../canvas/SpanColorBar.tsx'
import { ROLE_LABELS } from '../change-descriptions.ts'
import { useEditor } from '../editor-state.ts'
import { drawnElementSize, resizeText, writeElementText } from '../element-texts.ts'
import { FontPicker } from './FontPicker.tsx'

/** The tools of a slide's title or body. */
export function TextInspector({ role }: { role: TextRole }): JSX.Element {
  const { t } = useLocale()
  const { slide, colors, commands } = useEditor()
  const { seal, gesture } = commands
  const design = slide.design ?? {}
  const name = t(ROLE_LABELS[role])
  const isVisible = design[`${role}Visible`] !== false
  const font = textFontId(design, role)
  const owner = `inspector:${role}`
  return (
    <section aria-label={t('{v0} bearbeiten', { v0: name })}>
      <div className="inspector-texts-head">
        <Segmented
          compact
          label={t('Textebene auswählen')}
          options={(['title', 'body'] as const).map((value) => ({ value, label: t(ROLE_LABELS[value]) }))}
          value={role}
          onChange={(id) => commands.select(id)}
        />
        <IconButton
          size="compact"
          icon={isVisible ? Eye : EyeOff}
          label={t(isVisible ? '{label} ausblenden' : '{label} einblenden', { label: name })}
          aria-pressed={!isVisible}
          onClick={() => {
            seal()
            commands.updateDesign({ [`${role}Visible`]: !isVisible })
          }}
        />
        <IconButton
          size="compact"
          icon={Trash}
          label={t('{v0} löschen', { v0: name })}
          disabled={!slide[role]}
          onClick={commands.removeSelection}
        />
        <IconButton
          size="compact"
          icon={List}
          label={t('Alle Texte anzeigen')}
          onClick={() => commands.select(null)}
        />
      </div>
      <div className="inspector-text">
        <RichTextField
          label={name}
          owner={owner}
          value={slide[role]}
          maxLength={SLIDE_TEXT_LENGTH[role]}
          placeholder={t(role === 'title' ? 'Überschrift eingeben' : 'Optionaler Gedanke oder kurzer Impuls')}
          onChange={(text) => commands.changeSlide((current) => writeElementText(current, role, text))}
        />
        <div className="inspector-text-foot">
          <SpanColorBar owner={owner} colors={colors.words} />
          <span className="inspector-counter">
            {visibleLength(slide[role])} / {SLIDE_TEXT_LENGTH[role]}
          </span>
        </div>
      </div>
      <CollapsibleSection title={t('Schrift')} remember="ed.text.font">
        <FontPicker
          value={font}
          label={t('Schrift')}
          sample={slide[role]}
          onChange={(id) => {
            const { weights } = getFontInfo(id)
            commands.changeFont(id, weights.includes(500) ? 500 : weights[0]!)
          }}
        />
        <FontWeightControl
          font={font}
          value={typography(font, role, design).weight}
          seal={seal}
          onChange={(weight) => commands.changeFont(getFontInfo(font).id, weight)}
        />
        <FontSizeField
          rowLabel={t('Größe')}
          label={t('Schriftgröße')}
          max={role === 'title' ? 160 : 96}
          value={drawnElementSize(slide, role)}
          seal={seal}
          gesture={gesture}
          onChange={(size) => commands.changeSlide((current) => resizeText(current, role, size))}
        />
        <InspectorRow label={t('Farbe')}>
          <EditorColorField
            quick={0}
            value={textColor(design, role)}
            colors={colors.slide}
            seal={seal}
            gesture={gesture}
            onChange={(color) => commands.updateDesign({ [`${role}Color`]: color })}
          />
        </InspectorRow>
      </CollapsibleSection>
    </section>
  )
}
