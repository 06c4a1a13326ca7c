/*
 * Renders the four free-text fields of a storyboard brief as controlled inputs. It holds no state:
 * a keystroke goes up through `onChange` as a patch with just the one field that changed, and the
 * new value comes back down in `brief`. The parent therefore has to merge the patch into its brief
 * and not replace the brief with it.
 */
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { TextArea, TextField } from '../../kit/TextField.tsx'
import type { StoryboardBrief, StoryboardKind } from '../../models/storyboard/storyboard-brief.ts'

/** What the plan is made from. */
export function BriefEditor({
  kind,
  brief,
  onChange,
}: {
  /**
   * Decides just whether the topic field says that it may be left empty; the fields are the same
   * for both kinds.
   */
  kind: StoryboardKind
  brief: StoryboardBrief
  onChange: (change: Partial<StoryboardBrief>) => void
}): JSX.Element {
  const { t } = useLocale()
  return (
    <div className="storyboard-editor">
      <TextArea
        label={t('Thema')}
        hint={kind === 'remix' && t('Leer lassen für das Thema des Originals')}
        rows={2}
        maxLength={300}
        value={brief.topic}
        onChange={(topic) => onChange({ topic })}
      />
      <TextField
        label={t('Für wen?')}
        placeholder={t('Zum Beispiel: junge Eltern mit wenig Zeit')}
        maxLength={200}
        value={brief.audience}
        onChange={(audience) => onChange({ audience })}
      />
      <TextField
        label={t('Idee für den Einstieg')}
        hint={t('Leer lassen, dann schlägt die KI einen vor')}
        maxLength={200}
        value={brief.hook}
        onChange={(hook) => onChange({ hook })}
      />
      <TextField
        label={t('Tonfall')}
        placeholder={t('Zum Beispiel: locker, ehrlich, ohne Übertreibung')}
        maxLength={120}
        value={brief.tone}
        onChange={(tone) => onChange({ tone })}
      />
    </div>
  )
}
