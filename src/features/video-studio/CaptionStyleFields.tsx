import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { InspectorRow } from '../../kit/inspector/InspectorRow.tsx'
import { SegmentedControl } from '../../kit/inspector/SegmentedControl.tsx'
import { RangeRow } from '../../kit/inspector/SliderNumberField.tsx'
import { LinkButton } from '../../kit/TextLink.tsx'
import { setCaptionStyleOverride } from '../../models/video/captions/caption-edits.ts'
import type { ResolvedCaption } from '../../models/video/captions/resolved-captions.ts'
import { TEXT_STYLES, type TextStyle } from '../../models/video/text-styles.ts'
import { type CaptionStylePatch, captionStyleOf, commit } from '../../models/video/video-project.ts'
import { ChoiceTile } from './ChoiceTile.tsx'
import { StyleSample } from './StyleSample.tsx'
import { useStudio } from './studio-context.ts'

/** The look of all captions, or of the chosen one alone. */
export function CaptionStyleFields({
  selected,
  words,
}: {
  selected: ResolvedCaption | undefined
  words: readonly string[]
}): JSX.Element {
  const { t } = useLocale()
  const { project, change, gesture } = useStudio()
  const [scope, setScope] = useState<'all' | 'one'>('all')
  const { captions, styles } = project
  const own = scope === 'one' ? selected : undefined
  const edited = captionStyleOf(project, own)

  const setValues = (values: CaptionStylePatch) => {
    if (own) {
      change(setCaptionStyleOverride(project, own.id, { ...own.style, ...values }))
      return
    }
    const { styleId } = captions
    const caption = { ...styles.caption, [styleId]: { ...styles.caption[styleId], ...values } }
    change(commit(project, { styles: { caption } }))
  }
  const withStyle = (styleId: string) => commit(project, { captions: { ...captions, styleId } })
  const pick = (style: TextStyle) => {
    if (!own) return change(withStyle(style.id))
    const { id, label, position, ...look } = style
    change(setCaptionStyleOverride(project, own.id, look))
  }
  return (
    <>
      <InspectorRow label={t('Stil')} hint={selected ? undefined : t('Untertitel in der Zeitleiste wählen')}>
        <SegmentedControl
          label={t('Stil gilt für')}
          options={[
            { value: 'all', label: t('Alle') },
            { value: 'one', label: t('Nur diese'), disabled: !selected },
          ]}
          // The chosen one may be gone.
          value={own ? 'one' : 'all'}
          onChange={setScope}
        />
      </InspectorRow>
      <div className="choice-tiles choice-tiles-small">
        {TEXT_STYLES.map((style) => (
          <ChoiceTile
            key={style.id}
            label={t(style.label)}
            title={t(style.label)}
            isChosen={!own && captions.styleId === style.id}
            preview={() => (own ? null : { project: withStyle(style.id) })}
            onPick={() => pick(style)}
          >
            <StyleSample style={{ ...style, ...styles.caption[style.id] }} words={words} />
          </ChoiceTile>
        ))}
      </div>
      <RangeRow
        label={t('Größe')}
        min={36}
        max={110}
        step={2}
        value={edited.size}
        gesture={gesture}
        onChange={(size) => setValues({ size })}
      />
      <RangeRow
        label={t('Position')}
        display="%"
        scale={100}
        min={20}
        max={85}
        value={edited.position}
        gesture={gesture}
        onChange={(position) => setValues({ position })}
      />
      {own?.style && (
        <span>
          <LinkButton onClick={() => change(setCaptionStyleOverride(project, own.id, null))}>
            {t('Wie alle')}
          </LinkButton>
        </span>
      )}
    </>
  )
}
