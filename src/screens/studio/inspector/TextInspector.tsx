import './TextInspector.css'
import {
  CopyCheck,
  Eye,
  EyeOff,
  List,
  RotateCcw,
  Sparkles,
  TextAlignCenter,
  TextAlignEnd,
  TextAlignStart,
  Trash,
} from 'lucide'
import type { CSSProperties, JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { FontSizeField, FontWeightControl } from '../../../kit/inspector/FontFields.tsx'
import { InspectorRow } from '../../../kit/inspector/InspectorRow.tsx'
import { SegmentedControl } from '../../../kit/inspector/SegmentedControl.tsx'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { EditorColorField } from '../../../kit/inspector/SwatchColorField.tsx'
import { SwitchRow } from '../../../kit/inspector/SwitchRow.tsx'
import { Segmented } from '../../../kit/Segmented.tsx'
import { ROLE_LABELS } from '../../../models/editor/change-descriptions.ts'
import { isUnderlined, setUnderlined, underlineLayer } from '../../../models/slide/editorial-underline.ts'
import { getFontInfo } from '../../../models/slide/fonts.ts'
import type { TextRole } from '../../../models/slide/slide-types.ts'
import { requestedTextSize, textAlign, textColor, textFontId } from '../../../models/slide/text-sizing.ts'
import { plainText } from '../../../models/slide/text-spans.ts'
import { typography } from '../../../models/slide/typography.ts'
import { measureContext } from '../../../render/page-fonts.ts'
import { assists } from '../ai-actions.ts'
import { useFieldSteps } from '../canvas/field-steps.ts'
import { RichTextField, visibleLength } from '../canvas/RichTextField.tsx'
import { SpanColorBar } from '../canvas/SpanColorBar.tsx'
import { removeElements, setTextVisible } from '../deck-operations.ts'
import { useEditor } from '../editor-state.ts'
import { drawnElementSize } from '../element-texts.ts'
import { useLastingState } from '../lasting-state.ts'
import { FontPicker } from './FontPicker.tsx'
import { GeometryControls } from './GeometryControls.tsx'
import { StopAiButton } from './StopAiButton.tsx'
import { activeTextPreset, TEXT_PRESETS, textPresetChanges } from './text-presets.ts'
import { useInSight } from './use-in-sight.ts'

/** Visible characters of the fields. */
const LENGTHS = { title: 150, body: 500 }

export const ALIGNMENTS = [
  { value: 'left', label: 'Linksbündig', icon: TextAlignStart },
  { value: 'center', label: 'Zentriert', icon: TextAlignCenter },
  { value: 'right', label: 'Rechtsbündig', icon: TextAlignEnd },
] as const

const ASSISTS = [
  ['shorter', 'Kürzer'],
  ['stronger', 'Stärker'],
  ['rephrase', 'Anders sagen'],
] as const

/** The tools of a slide's title or body. */
export function TextInspector({ role }: { role: TextRole }): JSX.Element {
  const { t } = useLocale()
  const { slide, canApplyTextDesign, commands } = useEditor()
  const { seal } = commands
  const name = t(ROLE_LABELS[role])
  const isVisible = slide.design?.[`${role}Visible`] !== false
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
            commands.changeSlide((current) => setTextVisible(current, role, !isVisible, measureContext()))
          }}
        />
        <IconButton
          size="compact"
          icon={Trash}
          label={t('{v0} löschen', { v0: name })}
          disabled={!slide[role]}
          onClick={() => {
            seal()
            commands.changeSlide((current) => removeElements(current, [role]))
          }}
        />
        {canApplyTextDesign && (
          <IconButton
            size="compact"
            icon={CopyCheck}
            label={t('Textdesign auf alle Slides')}
            onClick={commands.applyTextDesign}
          />
        )}
        <IconButton
          size="compact"
          icon={List}
          label={t('Alle Texte anzeigen')}
          onClick={() => commands.select(null)}
        />
      </div>
      <TextEntry role={role} />
      <AssistButtons role={role} />
      <CollapsibleSection title={t('Textstile')} remember="ed.text.presets">
        <PresetChips role={role} />
      </CollapsibleSection>
      <CollapsibleSection title={t('Schrift')} remember="ed.text.font">
        <FontControls role={role} />
      </CollapsibleSection>
      <CollapsibleSection title={t('Effekte')} remember="ed.text.effects" defaultOpen={false}>
        <Effects role={role} />
      </CollapsibleSection>
      <CollapsibleSection
        title={t('Position & Größe')}
        remember="ed.geometry"
        defaultOpen={false}
        action={
          <IconButton
            size="compact"
            icon={RotateCcw}
            label={t('Position zurücksetzen')}
            onClick={() => {
              seal()
              commands.resetTextBox()
            }}
          />
        }
      >
        <GeometryControls id={role} />
      </CollapsibleSection>
    </section>
  )
}

function TextEntry({ role }: { role: TextRole }): JSX.Element {
  const { t } = useLocale()
  const part = useInSight<HTMLDivElement>()
  const { slide, colors, commands } = useEditor()
  const owner = `inspector:${role}`
  return (
    <div ref={part} className="inspector-text">
      <RichTextField
        label={t(ROLE_LABELS[role])}
        owner={owner}
        value={slide[role]}
        maxLength={LENGTHS[role]}
        steps={useFieldSteps(role)}
        placeholder={t(role === 'title' ? 'Überschrift eingeben' : 'Optionaler Gedanke oder kurzer Impuls')}
        onChange={(text) => commands.typeText(role, text)}
      />
      <div className="inspector-text-foot">
        <SpanColorBar owner={owner} colors={colors.words} />
        <span className="inspector-counter">
          {visibleLength(slide[role])} / {LENGTHS[role]}
        </span>
      </div>
    </div>
  )
}

/** One click lets AI rewrite this text alone. */
function AssistButtons({ role }: { role: TextRole }): JSX.Element | null {
  const { t } = useLocale()
  const { props, slide, slideKey, commands } = useEditor()
  const running = useLastingState(assists, props.editor.slideKeys, slideKey)
  if (props.cloud || !plainText(slide[role]).trim()) return null
  return (
    <div role="group" aria-label={t('Text mit KI ändern')} className="text-assist">
      <Icon icon={Sparkles} size={14} />
      {ASSISTS.map(([action, label]) => (
        <Button
          key={action}
          size="compact"
          busy={running?.id === `${role}:${action}`}
          disabled={running !== null && running.id !== `${role}:${action}`}
          onClick={() => void commands.assist(role, action)}
        >
          {t(label)}
        </Button>
      ))}
      {running?.id.startsWith(`${role}:`) && <StopAiButton onClick={running.stop} />}
    </div>
  )
}

function PresetChips({ role }: { role: TextRole }): JSX.Element {
  const { t } = useLocale()
  const { slide, commands } = useEditor()
  const active = activeTextPreset(slide.design ?? {}, role)
  return (
    <div role="group" aria-label={t('Textstile')} className="text-presets">
      {TEXT_PRESETS.map((preset) => (
        <button
          key={preset.id}
          type="button"
          aria-label={t('Textstil {name}', { name: t(preset.label) })}
          aria-pressed={preset.id === active}
          data-preset={preset.id}
          style={{ '--preset-font': getFontInfo(preset.font).family } as CSSProperties}
          onClick={() => commands.setTextStyle(role, textPresetChanges(role, preset))}
        >
          <b aria-hidden="true" />
          {t(preset.label)}
        </button>
      ))}
    </div>
  )
}

function FontControls({ role }: { role: TextRole }): JSX.Element {
  const { t } = useLocale()
  const { slide, colors, commands } = useEditor()
  const { seal, gesture } = commands
  const design = slide.design ?? {}
  const font = textFontId(design, role)
  const drawn = drawnElementSize(slide, role)
  return (
    <>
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
        value={drawn}
        seal={seal}
        gesture={gesture}
        onChange={(size) => commands.sizeText(role, size)}
      />
      {drawn < requestedTextSize(design, role) && (
        <p className="inspector-note">{t('Rahmen begrenzt die Größe')}</p>
      )}
      <InspectorRow label={t('Ausrichtung')}>
        <SegmentedControl
          label={t('{label} ausrichten', { label: t(ROLE_LABELS[role]) })}
          options={ALIGNMENTS.map((option) => ({ ...option, label: t(option.label) }))}
          value={textAlign(design, role)}
          seal={seal}
          onChange={(align) => commands.updateDesign({ [`${role}Align`]: align })}
        />
      </InspectorRow>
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
    </>
  )
}

function Effects({ role }: { role: TextRole }): JSX.Element {
  const { t } = useLocale()
  const { slide, canAddLayer, commands } = useEditor()
  const { seal, gesture } = commands
  const design = slide.design ?? {}
  const label = t(ROLE_LABELS[role])
  const line = underlineLayer(slide)
  return (
    <>
      <SwitchRow
        label={t('Schatten')}
        ariaLabel={`${label}: ${t('Schatten')}`}
        checked={design[`${role}Shadow`] === true}
        seal={seal}
        onChange={(shadow) => commands.updateDesign({ [`${role}Shadow`]: shadow })}
      />
      {role === 'title' && (
        <SwitchRow
          label={t('Unterstreichung')}
          ariaLabel={t('Überschrift-Unterstreichung')}
          checked={isUnderlined(slide)}
          disabled={!isUnderlined(slide) && !canAddLayer}
          seal={seal}
          onChange={(underlined) => commands.changeSlide((current) => setUnderlined(current, underlined))}
        >
          {line && (
            <Button look="plain" size="compact" onClick={() => commands.select(line.id)}>
              {t('Linie gestalten')}
            </Button>
          )}
        </SwitchRow>
      )}
      <SwitchRow
        label={t('Großbuchstaben')}
        ariaLabel={t('{v0} in Großbuchstaben', { v0: label })}
        checked={design[`${role}TextTransform`] === 'uppercase'}
        seal={seal}
        onChange={(isUpper) =>
          commands.updateDesign({ [`${role}TextTransform`]: isUpper ? 'uppercase' : 'none' })
        }
      />
      <RangeRow
        label={t('Deckkraft')}
        ariaLabel={`${label}: ${t('Deckkraft')}`}
        display="%"
        min={0}
        max={100}
        step={5}
        value={Math.round((design[`${role}Opacity`] ?? 1) * 100)}
        seal={seal}
        gesture={gesture}
        onChange={(percent) => commands.updateDesign({ [`${role}Opacity`]: percent / 100 })}
      />
    </>
  )
}
