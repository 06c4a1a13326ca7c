/*
 * Shows how autosaving stands and offers the matching way out: trying again after a failure, or
 * downloading the draft. The status comes in as a prop, and clicks are passed on to the functions
 * that the components are given. The German constants are what `t` translates; in the hidden live
 * region they are also the remembered state, so they are compared as well as shown.
 */
import { Check, CloudOff, Download } from 'lucide'
import { type JSX, useState } from 'react'
import type { AutosaveControl } from '../../clients/draft-autosave.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Spinner } from '../../kit/Spinner.tsx'

const OFFLINE = 'Offline – wird gespeichert'
const REFUSED = 'Nicht gespeichert'
const SAVED = 'Gespeichert'

/** Whether the slideshow is saved, and a way to try again. */
export function SaveStatusChip({
  status,
  saveNow,
  isUploading,
}: AutosaveControl & { isUploading: boolean }): JSX.Element | null {
  const { t } = useLocale()
  if (status === 'off') return null
  // An upload counts as saving even while the status is 'saved'. Failures are asked for first
  // below, so they stay visible during an upload.
  const isSaving = status === 'saving' || isUploading
  return status === 'failed' || status === 'refused' ? (
    <Button
      look="plain"
      size="compact"
      icon={CloudOff}
      className="editor-offline"
      title={t('Jetzt erneut speichern')}
      onClick={() => void saveNow()}
    >
      {t(status === 'failed' ? OFFLINE : REFUSED)}
    </Button>
  ) : (
    <span className="editor-saved">
      {isSaving ? <Spinner size={14} /> : <Icon icon={Check} size={14} />}
      <span>{t(isSaving ? 'Speichert …' : SAVED)}</span>
    </span>
  )
}

/** Where nothing can be saved, slides are taken along instead. */
export function DownloadDraft({
  exportSlides,
  busy,
  exporting,
}: Pick<StudioEditorProps, 'exportSlides' | 'busy' | 'exporting'>): JSX.Element {
  const { t } = useLocale()
  return (
    <Button
      look="plain"
      size="compact"
      icon={Download}
      title={t('Entwurf herunterladen')}
      aria-label={t('Entwurf herunterladen')}
      disabled={busy || exporting}
      onClick={() => void exportSlides()}
    >
      {t('Download')}
    </Button>
  )
}

/** Screen readers hear when saving fails and when it works again, not of every pause in typing. */
export function SaveNews({ status }: Pick<AutosaveControl, 'status'>): JSX.Element {
  const { t } = useLocale()
  const [news, setNews] = useState('')
  const problem = { failed: OFFLINE, refused: REFUSED }[String(status)]
  // This sets state while rendering, so the comparison is what ends it: the next render finds the
  // same text and sets nothing.
  if (problem && news !== problem) setNews(problem)
  // With 'failed', 'saving', 'saved' the news is OFFLINE, still OFFLINE, then SAVED. A first
  // 'saved' finds no news and stays silent.
  if (status === 'saved' && news && news !== SAVED) setNews(SAVED)
  return (
    <span className="visually-hidden" role="status">
      {news && t(news)}
    </span>
  )
}
