/*
 * Edits the plain title and body of a slide in the inspector, with typography sections below them
 * when the editor is `native`. Both fields write each change straight to the slide and read it
 * back from there, so no copy of the text is kept here. The editor's `editingId` can name one of
 * them, which then takes the focus.
 */
import { type JSX, useEffect, useRef } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { ROLE_LABELS } from '../../../models/editor/change-descriptions.ts'
import type { TextRole } from '../../../models/slide/slide-types.ts'
import { useFieldSteps } from '../canvas/field-steps.ts'
import { RichTextField, visibleLength } from '../canvas/RichTextField.tsx'
import { SpanColorBar } from '../canvas/SpanColorBar.tsx'
import { SLIDE_TEXT } from '../editor-shortcuts.ts'
import { useEditor } from '../editor-state.ts'
import { LegacyTypography } from './LegacyTypography.tsx'

/**
 * Serves as both the field's limit and the counter's second number, so the two agree: a title of
 * 12 visible characters shows 12 / 150.
 */
const LENGTHS = { title: 150, body: 500 }

/** The texts of a slide that has no design of its own. */
export function LegacyTexts(): JSX.Element {
  const { native } = useEditor()
  return (
    <>
      <LegacyText text="title" />
      <LegacyText text="body" />
      {native && <LegacyTypography text="title" />}
      {native && <LegacyTypography text="body" />}
    </>
  )
}

function LegacyText({ text: role }: { text: TextRole }): JSX.Element {
  const { t } = useLocale()
  const { slide, state, colors, commands } = useEditor()
  // The field and the colour bar are paired by this string; the role in it keeps title and body
  // apart.
  const owner = `inspector:legacy-${role}`
  const field = useRef<HTMLDivElement>(null)
  // Such texts can't be typed on the slide: a double click there leads here.
  const isWished = state.editingId === role
  // The caret goes behind the last character, since focus alone would not be sure to place it
  // there. If the editable element isn't found, the effect ends before `stopEditing` and leaves
  // the request standing.
  useEffect(() => {
    const text = isWished && field.current?.querySelector<HTMLElement>(SLIDE_TEXT)
    if (!text) return
    text.focus()
    document.getSelection()?.selectAllChildren(text)
    document.getSelection()?.collapseToEnd()
    commands.stopEditing()
  }, [isWished, commands])
  return (
    <div ref={field} className="inspector-text-field">
      <span className="inspector-text-label">{t(ROLE_LABELS[role])}</span>
      <div className="inspector-text">
        <RichTextField
          label={t(ROLE_LABELS[role])}
          owner={owner}
          value={slide[role]}
          maxLength={LENGTHS[role]}
          steps={useFieldSteps(role)}
          onChange={(written) => commands.updateSlide({ [role]: written })}
        />
        <div className="inspector-text-foot">
          <SpanColorBar owner={owner} colors={colors.words} />
          <span className="inspector-counter">
            {visibleLength(slide[role])} / {LENGTHS[role]}
          </span>
        </div>
      </div>
    </div>
  )
}
