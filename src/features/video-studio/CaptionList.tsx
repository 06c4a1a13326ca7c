import { Plus, X } from 'lucide'
import { type JSX, type KeyboardEvent, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import {
  addCaption,
  editCaptionText,
  removeCaption,
  splitCaption,
} from '../../models/video/captions/caption-edits.ts'
import type { ResolvedCaption } from '../../models/video/captions/resolved-captions.ts'
import { formatTimecode } from '../../models/video/timeline-operations.ts'
import { splitPosition } from './CaptionInput.tsx'
import { useStudio } from './studio-context.ts'

/** Every caption as a line to edit. */
export function CaptionList({
  captions,
  selectedId,
}: {
  captions: readonly ResolvedCaption[]
  selectedId: string | null
}): JSX.Element {
  const { t } = useLocale()
  const { project, playhead, change } = useStudio()
  const [isAdding, setIsAdding] = useState(false)

  const pressed = (event: KeyboardEvent<HTMLInputElement>, { id, text }: ResolvedCaption) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    const word = splitPosition(event.currentTarget, text)
    if (word > 0) change(splitCaption(project, id, word))
    else event.currentTarget.blur()
  }
  return (
    <div className="caption-list">
      {captions.map((caption) => (
        <div key={caption.id} className="caption-row" data-selected={caption.id === selectedId || undefined}>
          <time>{formatTimecode(caption.startMs)}</time>
          <input
            key={caption.text}
            aria-label={t('Untertitel bearbeiten')}
            defaultValue={caption.text}
            onKeyDown={(event) => pressed(event, caption)}
            onBlur={(event) => {
              const text = event.currentTarget.value.trim()
              if (text !== caption.text) change(editCaptionText(project, caption.id, text))
            }}
          />
          <IconButton
            size="compact"
            icon={X}
            label={t('Entfernen')}
            onClick={() => change(removeCaption(project, caption.id))}
          />
        </div>
      ))}
      {isAdding ? (
        <NewCaption
          onDone={(text) => {
            setIsAdding(false)
            if (text) change(addCaption(project, playhead.ms, text))
          }}
        />
      ) : (
        <Button size="compact" look="plain" icon={Plus} onClick={() => setIsAdding(true)}>
          {t('Untertitel hinzufügen')}
        </Button>
      )}
    </div>
  )
}

function NewCaption({ onDone }: { onDone: (text: string) => void }): JSX.Element {
  const { t } = useLocale()
  const isDiscarded = useRef(false)
  return (
    <input
      ref={(field) => field?.focus()}
      className="caption-new"
      aria-label={t('Untertitel hinzufügen')}
      onKeyDown={(event) => {
        isDiscarded.current = event.key === 'Escape'
        if (event.key !== 'Escape' && (event.key !== 'Enter' || event.nativeEvent.isComposing)) return
        event.stopPropagation()
        event.currentTarget.blur()
      }}
      onBlur={(event) => onDone(isDiscarded.current ? '' : event.currentTarget.value.trim())}
    />
  )
}
