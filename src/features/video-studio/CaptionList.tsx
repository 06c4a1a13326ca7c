import { Plus, X } from 'lucide'
import { type JSX, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import {
  addCaptionNear,
  editCaptionText,
  removeCaption,
  splitCaption,
} from '../../models/video/captions/caption-edits.ts'
import type { ResolvedCaption } from '../../models/video/captions/resolved-captions.ts'
import { formatTimecode } from '../../models/video/timeline-operations.ts'
import { CAPTION_LENGTH } from '../../models/video/video-project.ts'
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

  return (
    <div className="caption-list">
      {captions.map((caption) => (
        <div key={caption.id} className="caption-row" data-selected={caption.id === selectedId || undefined}>
          <time>{formatTimecode(caption.startMs)}</time>
          <CaptionField caption={caption} />
          <IconButton
            size="compact"
            icon={X}
            label={t('Entfernen')}
            onClick={() => change(removeCaption(project, caption.id))}
          />
        </div>
      ))}
      {isAdding && (
        <NewCaption
          onDone={(text) => {
            setIsAdding(false)
            if (text) change(addCaptionNear(project, playhead.ms, text))
          }}
        />
      )}
      {/* It is there all along, to have the focus next: the keys that follow would write in the caption above. */}
      <Button size="compact" look="plain" icon={Plus} hidden={isAdding} onClick={() => setIsAdding(true)}>
        {t('Untertitel hinzufügen')}
      </Button>
    </div>
  )
}

/** What is typed is in the film at once: as long as it isn't, a new text of its slide would replace it. */
function CaptionField({ caption: { id, text } }: { caption: ResolvedCaption }): JSX.Element {
  const { t } = useLocale()
  const { change, gesture } = useStudio()
  const [typed, setTyped] = useState<string | null>(null)
  const isTyping = typed !== null
  useEffect(() => {
    if (isTyping) return gesture?.end
  }, [isTyping, gesture])

  const write = (next: string) => {
    if (!isTyping) gesture?.begin()
    setTyped(next)
    // Without words, it would be gone before the next ones come.
    if (next.trim()) change((now) => editCaptionText(now, id, next))
  }
  const pressed = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== 'Enter') return
    const word = isTyping ? 0 : splitPosition(event.currentTarget, text)
    if (word > 0) change((now) => splitCaption(now, id, word))
    else event.currentTarget.blur()
  }
  return (
    <input
      aria-label={t('Untertitel bearbeiten')}
      value={typed ?? text}
      maxLength={CAPTION_LENGTH}
      onChange={(event) => write(event.currentTarget.value)}
      onKeyDown={pressed}
      onBlur={() => {
        if (typed?.trim() === '') change((now) => removeCaption(now, id))
        setTyped(null)
      }}
    />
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
      maxLength={CAPTION_LENGTH}
      onKeyDown={(event) => {
        isDiscarded.current = event.key === 'Escape'
        if (event.key !== 'Escape' && event.key !== 'Enter') return
        event.stopPropagation()
        event.currentTarget.blur()
      }}
      onBlur={(event) => onDone(isDiscarded.current ? '' : event.currentTarget.value.trim())}
    />
  )
}
