import { type JSX, type KeyboardEvent, useRef } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { CAPTION_LENGTH } from '../../models/video/video-project.ts'

const countWords = (text: string) => text.split(/\s+/).filter(Boolean).length

/** Before which word Enter cuts an unchanged caption; 0 when the caret stands at one of its ends. */
export function splitPosition(field: HTMLInputElement, caption: string): number {
  const text = field.value.trim()
  const before = countWords(field.value.slice(0, field.selectionStart ?? 0))
  return text === caption && before < countWords(text) ? before : 0
}

/** A caption being typed in the timeline. */
export function CaptionInput({
  caption,
  onClose,
  onText,
  onSplit,
}: {
  caption: { text: string }
  onClose: () => void
  onText: (text: string) => void
  onSplit: (wordIndex: number) => void
}): JSX.Element {
  const { t } = useLocale()
  const isDone = useRef(false)
  const finish = (change?: () => void) => {
    if (isDone.current) return
    isDone.current = true
    onClose()
    change?.()
  }
  const commit = (field: HTMLInputElement) => {
    const text = field.value.trim()
    finish(() => text !== caption.text && onText(text))
  }
  const pressed = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    if (event.key === 'Escape') finish()
    if (event.key !== 'Enter') return
    const word = splitPosition(event.currentTarget, caption.text)
    if (word > 0) finish(() => onSplit(word))
    else commit(event.currentTarget)
  }
  return (
    <input
      ref={(field) => {
        field?.focus()
        field?.select()
      }}
      className="timeline-caption-input"
      aria-label={t('Untertitel bearbeiten')}
      defaultValue={caption.text}
      maxLength={CAPTION_LENGTH}
      onPointerDown={(event) => event.stopPropagation()}
      onKeyDown={pressed}
      onBlur={(event) => commit(event.currentTarget)}
    />
  )
}
