import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { RichTextField, visibleLength } from '../canvas/RichTextField.tsx'
import { SpanColorBar } from '../canvas/SpanColorBar.tsx'
import { ROLE_LABELS } from '../change-descriptions.ts'
import { useEditor } from '../editor-state.ts'
import { LegacyTypography } from './LegacyTypography.tsx'

const LENGTHS = { title: 150, body: 500 }

/** The texts of a slide that has no design of its own. */
export function LegacyTexts(): JSX.Element {
  const { t } = useLocale()
  const { slide, colors, commands } = useEditor()
  return (
    <>
      {(['title', 'body'] as const).map((role) => (
        <div key={role} className="inspector-text-field">
          <span className="inspector-text-label">{t(ROLE_LABELS[role])}</span>
          <div className="inspector-text">
            <RichTextField
              label={t(ROLE_LABELS[role])}
              owner={`inspector:legacy-${role}`}
              value={slide[role]}
              maxLength={LENGTHS[role]}
              onChange={(text) => commands.updateSlide({ [role]: text })}
            />
            <div className="inspector-text-foot">
              <SpanColorBar owner={`inspector:legacy-${role}`} colors={colors.words} />
              <span className="inspector-counter">
                {visibleLength(slide[role])} / {LENGTHS[role]}
              </span>
            </div>
          </div>
        </div>
      ))}
      <LegacyTypography text="title" />
      <LegacyTypography text="body" />
    </>
  )
}
