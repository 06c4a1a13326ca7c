import './CaptionEditor.css'
import { Sparkles } from 'lucide'
import { type JSX, type RefObject, useEffect, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { ChannelLogo } from '../../../kit/brand-marks.tsx'
import { FieldError } from '../../../kit/FieldError.tsx'
import { TextArea, TextField } from '../../../kit/TextField.tsx'
import { platformName } from '../../../models/publishing/channel-capabilities.ts'
import { CAPTION_LIMITS, TITLE_MAX_LENGTH } from '../../../models/publishing/publication-copy.ts'
import { type CaptionLayout, type CopyField, type CopyValues, publishedCaptions } from '../compose-state.ts'

export interface CaptionEditorProps {
  channels: readonly string[]
  layout: CaptionLayout
  values: CopyValues
  /** The AI writes, the texts are being read, what to say about it, and why they can't be saved. */
  status: { writing: boolean; loading: boolean; note: string; problem: string }
  busy: boolean
  onEdit: (field: CopyField, text: string) => void
  /** By a press: what stood there can be brought back. */
  onReplace: (field: CopyField, text: string) => void
  onHashtagsLeft: () => void
  onWrite: () => void
  fields: {
    title: RefObject<HTMLInputElement | null>
    main: RefObject<HTMLTextAreaElement | null>
    instagram: RefObject<HTMLTextAreaElement | null>
    hashtags: RefObject<HTMLInputElement | null>
  }
  /** Opens Instagram's own description each time that it rises. */
  overrideRequest: number
}

/** Title, description and hashtags; Instagram follows TikTok until it gets a text of its own. */
export function CaptionEditor({
  channels,
  layout,
  values,
  status,
  busy,
  onEdit,
  onReplace,
  onHashtagsLeft,
  onWrite,
  fields,
  overrideRequest,
}: CaptionEditorProps): JSX.Element {
  const { t } = useLocale()
  const [overrideOpen, setOverrideOpen] = useState(false)
  useEffect(() => {
    if (overrideRequest > 0) setOverrideOpen(true)
  }, [overrideRequest])

  const { main, needsTitle, instagramOverride, youtube } = layout
  const { title, tiktok, instagram, hashtags } = values
  const showsOverride = instagramOverride && (overrideOpen || instagram.trim() !== tiktok.trim())
  const description = values[main]
  // Under the post, the hashtags count like any other text.
  const shown = publishedCaptions(values)
  const hasText = [title, tiktok, instagram].some((text) => text.trim() !== '')
  const { writing, loading, note, problem } = status

  function editDescription(text: string): void {
    onEdit(main, text)
    if (instagramOverride && !showsOverride) onEdit('instagram', text)
  }

  return (
    <section className="publish-section publish-texts" aria-busy={writing || undefined}>
      <header className="publish-section-head">
        <h3>{t('Text')}</h3>
        <Button
          look="plain"
          size="compact"
          icon={Sparkles}
          busy={writing}
          disabled={busy || loading}
          onClick={onWrite}
        >
          {writing ? t('KI schreibt …') : hasText ? t('Neu formulieren') : t('Text mit KI schreiben')}
        </Button>
      </header>
      {problem && <FieldError>{t(problem)}</FieldError>}
      {note && !problem && (
        <p className="publish-texts-note" role="status">
          {t(note)}
        </p>
      )}
      {needsTitle && (
        <TextField
          ref={fields.title}
          data-copy="title"
          label={t('Titel')}
          counter={{ used: title.trim().length, limit: TITLE_MAX_LENGTH }}
          value={title}
          maxLength={TITLE_MAX_LENGTH}
          placeholder={writing && !title.trim() ? t('Titel wird erstellt …') : t('Titel für deinen Beitrag')}
          onChange={(text) => onEdit('title', text)}
        />
      )}
      <TextArea
        ref={fields.main}
        data-copy={instagramOverride && !showsOverride ? 'tiktok instagram' : main}
        label={t('Beschreibung')}
        counter={{ used: shown[main].length, limit: CAPTION_LIMITS[main] }}
        rows={4}
        value={description}
        maxLength={CAPTION_LIMITS[main]}
        placeholder={
          writing ? t('Passende Beschreibung und Hashtags werden vorbereitet …') : t('Beschreibung')
        }
        onChange={editDescription}
      />
      {(instagramOverride || youtube) && (
        <ul className="publish-texts-channels" aria-label={t('Text pro Kanal')}>
          {instagramOverride && (
            <li>
              <ChannelLogo id="instagram" small />
              <span>
                {platformName('instagram')} ·{' '}
                {showsOverride ? t('Eigene Beschreibung') : t('Gleiche Beschreibung')}
              </span>
              <button
                type="button"
                className="publish-link"
                disabled={busy}
                onClick={() => {
                  if (showsOverride) onReplace('instagram', tiktok)
                  setOverrideOpen(!showsOverride)
                }}
              >
                {showsOverride ? t('Wie oben') : t('Anpassen')}
              </button>
            </li>
          )}
          {showsOverride && (
            <li>
              <TextArea
                ref={fields.instagram}
                data-copy="instagram"
                label={t('Instagram-Beschreibung')}
                counter={{ used: shown.instagram.length, limit: CAPTION_LIMITS.instagram }}
                rows={3}
                value={instagram}
                maxLength={CAPTION_LIMITS.instagram}
                onChange={(text) => onEdit('instagram', text)}
              />
            </li>
          )}
          {youtube && (
            <li>
              <ChannelLogo id="youtube" small />
              {platformName('youtube')}
              <span>
                ·{' '}
                {channels.includes('tiktok')
                  ? t('Titel und Beschreibung wie TikTok')
                  : t('Titel und Beschreibung von oben')}
              </span>
            </li>
          )}
        </ul>
      )}
      <TextField
        ref={fields.hashtags}
        data-copy="hashtags"
        label={t('Hashtags')}
        value={hashtags}
        placeholder={writing && !hashtags.trim() ? t('Hashtags werden recherchiert …') : t('#thema #nische')}
        onChange={(text) => onEdit('hashtags', text)}
        onBlur={onHashtagsLeft}
      />
    </section>
  )
}
