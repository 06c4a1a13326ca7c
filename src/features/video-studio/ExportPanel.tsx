import './ExportPopover.css'
import { Check, Download, TriangleAlert } from 'lucide'
import { type JSX, type MouseEvent, useRef } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { checkExport, type ExportProgress, type FinishedExport } from '../../clients/video-exporter.ts'
import { exportDownloadUrl } from '../../clients/video-studio-client.ts'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { InspectorRow } from '../../kit/inspector/InspectorRow.tsx'
import { SwitchRow } from '../../kit/inspector/SwitchRow.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { LinkButton } from '../../kit/TextLink.tsx'
import { getFormattingLocale } from '../../locales/translate.ts'
import { percentText } from '../../models/core/display-values.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import { drawnContentHash } from '../../models/drafts/drawn-content.ts'
import { hasPendingImages } from '../../models/drafts/pending-images.ts'
import { outdatedCaptionSlides } from '../../models/video/captions/followed-captions.ts'
import { captionWarnings, resolveCaptions } from '../../models/video/captions/resolved-captions.ts'
import { estimateBytes, type PreflightIssue, preflight } from '../../models/video/export-plan.ts'
import { isSameFilm } from '../../models/video/join-films.ts'
import { animationWarnings } from '../../models/video/text-animation.ts'
import { formatTimecode } from '../../models/video/timeline-operations.ts'
import {
  commit,
  EXPORT_PRESETS,
  type ExportPreset,
  projectDurationMs,
  type VideoProject,
} from '../../models/video/video-project.ts'
import type { SlideLook } from '../../render/video/slide-assets.ts'

/** `problem`: why the last one failed. German. */
export type ExportRun =
  | { phase: 'idle'; problem?: string }
  | { phase: 'running'; progress: ExportProgress }
  | { phase: 'done'; result: FinishedExport; exported: ExportedFilm; problem?: string }

/** What an export began with. */
export interface ExportedFilm {
  project: VideoProject
  /** Names what its slides showed. */
  drawn: string
}

const MOST_ISSUES = 4

function formatMegabytes(bytes: number): string {
  return (bytes / 1_000_000).toLocaleString(getFormattingLocale(), {
    maximumFractionDigits: bytes < 10_000_000 ? 1 : 0,
  })
}

/** Preparing the pictures takes the first part of the bar. */
function percentage({ phase, completed, total }: ExportProgress): number {
  const share = completed / Math.max(1, total)
  return Math.round(100 * (phase === 'render' ? 0.6 + 0.4 * share : 0.6 * share))
}

/** What an export will be, how far it is, and what came of it. */
export function ExportPanel({
  run,
  project,
  look,
  isMusicReady,
  isVoiceMissing = false,
  onChange,
  onStart,
  onCancel,
  onLost,
}: {
  run: ExportRun
  project: VideoProject
  look: SlideLook
  isMusicReady: boolean
  isVoiceMissing?: boolean
  onChange: (project: VideoProject) => void
  onStart: () => void
  onCancel: () => void
  /** The finished video can't be fetched. */
  onLost: (error: unknown) => void
}): JSX.Element {
  const { t } = useLocale()
  const { slides } = look
  const isRunning = run.phase === 'running'
  const isDone = run.phase === 'done'
  const isOutdated = isDone && !showsSame(run.exported, project, look)
  const isShown = (index: number) => project.shots.some(({ slideIndex }) => slideIndex === index)
  const issues = preflight(project, slides, {
    missingImages: [...slides.keys()].filter((index) => isShown(index) && hasPendingImages([slides[index]])),
    musicReady: isMusicReady,
    voiceOverReady: !isVoiceMissing,
    animationWarnings: animationWarnings(project, slides),
    captionWarnings: project.captions.enabled ? captionWarnings(resolveCaptions(project)) : [],
    outdatedCaptions: project.captions.enabled ? outdatedCaptionSlides(project, slides) : [],
  })
  return (
    <div className="video-export" aria-busy={isRunning}>
      {isDone && <Finished result={run.result} isOutdated={isOutdated} onLost={onLost} />}
      <ExportOptions project={project} isLocked={isRunning} onChange={onChange} />
      <Outlook project={project} />
      {issues.length > 0 && <Issues issues={issues} />}
      {!isRunning && run.problem && (
        <p role="alert" className="video-export-error">
          {t(run.problem)}
        </p>
      )}
      {isRunning ? (
        <Progress progress={run.progress} onCancel={onCancel} />
      ) : (
        <Button
          look={isDone && !isOutdated ? 'neutral' : 'primary'}
          disabled={issues.some(({ level }) => level === 'block')}
          onClick={onStart}
        >
          {t(isDone ? 'Noch einmal exportieren' : 'Export starten')}
        </Button>
      )}
    </div>
  )
}

/** Beats are measured anew at any time, and the slides' own timing follows the film's. */
function showsSame(exported: ExportedFilm, project: VideoProject, look: SlideLook): boolean {
  const heard = (film: VideoProject) => ({ ...film, audio: { ...film.audio, beats: null } })
  return isSameFilm(heard(exported.project), heard(project)) && exported.drawn === drawnContentHash(look)
}

function ExportOptions({
  project,
  isLocked,
  onChange,
}: {
  project: VideoProject
  isLocked: boolean
  onChange: (project: VideoProject) => void
}): JSX.Element {
  const { t } = useLocale()
  const { preset, fps, srt } = project.export
  const set = (fields: Partial<VideoProject['export']>) =>
    onChange(commit(project, { export: { ...project.export, ...fields } }))
  return (
    <>
      <Segmented
        label={t('Format')}
        onPanel
        className="segmented-full"
        options={Object.values(EXPORT_PRESETS).map(({ id, label }) => ({
          value: id as ExportPreset,
          label,
          disabled: isLocked,
        }))}
        value={preset}
        onChange={(next) => set({ preset: next })}
      />
      <InspectorRow label={t('Bildrate')} disabled={isLocked}>
        <Segmented
          label={t('Bildrate')}
          compact
          onPanel
          options={[30, 60].map((rate) => ({
            value: String(rate),
            label: `${rate} fps`,
            disabled: isLocked,
          }))}
          value={String(fps)}
          onChange={(rate) => set({ fps: rate === '60' ? 60 : 30 })}
        />
      </InspectorRow>
      <SwitchRow
        label={t('Untertitel auch als SRT')}
        checked={srt}
        disabled={isLocked || project.captions.items.length === 0}
        onChange={(next) => set({ srt: next })}
      />
    </>
  )
}

/** How long, how large. */
function Outlook({ project }: { project: VideoProject }): JSX.Element {
  const { captions, textAnimations, export: options } = project
  const { width, height } = EXPORT_PRESETS[options.preset]
  const durationMs = projectDurationMs(project)
  const motion = Object.keys(textAnimations).length > 0 || (captions.enabled && captions.mode !== 'line')
  const bytes = estimateBytes({ durationMs, fps: options.fps, width, height, motion })
  return (
    <p className="video-export-outlook">
      <span>{formatTimecode(durationMs)}</span>
      <span>≈ {formatMegabytes(bytes)} MB</span>
      <span>
        {width} × {height}
      </span>
    </p>
  )
}

function Issues({ issues }: { issues: readonly PreflightIssue[] }): JSX.Element {
  const { t } = useLocale()
  const textOf = ({ slideIndex, message }: PreflightIssue) =>
    slideIndex === undefined ? t(message) : `${t('Slide {v0}', { v0: slideIndex + 1 })}: ${t(message)}`
  return (
    <ul className="video-export-issues">
      {issues.slice(0, MOST_ISSUES).map((issue, index) => (
        <li key={index} data-level={issue.level}>
          <Icon icon={TriangleAlert} size={14} />
          {textOf(issue)}
        </li>
      ))}
    </ul>
  )
}

function Progress({ progress, onCancel }: { progress: ExportProgress; onCancel: () => void }): JSX.Element {
  const { t } = useLocale()
  const percent = percentage(progress)
  const text = progress.phase === 'render' ? 'Video wird gerendert …' : 'Bilder werden vorbereitet …'
  return (
    <div className="video-export-progress">
      <progress max={100} value={percent} aria-label={t(text)} />
      <p>
        <Spinner size={14} />
        <span role="status">{t(text)}</span>
        <small>{percentText(percent)}</small>
        <LinkButton onClick={onCancel}>{t('Abbrechen')}</LinkButton>
      </p>
    </div>
  )
}

function Finished({
  result,
  isOutdated,
  onLost,
}: {
  result: FinishedExport
  /** Then the next video is what its person wants. */
  isOutdated: boolean
  onLost: (error: unknown) => void
}): JSX.Element {
  const { t } = useLocale()
  // A browser would save the refusal as a file.
  const isChecked = useRef(false)
  const fetchFile = (event: MouseEvent<HTMLAnchorElement>) => {
    if (isChecked.current) return
    event.preventDefault()
    const link = event.currentTarget
    checkExport(result.id).then(() => {
      isChecked.current = true
      link.click()
      isChecked.current = false
    }, onLost)
  }
  const { id, durationMs, bytes, loudness, srt } = result
  const decibels = (value: number | null) =>
    (value ?? 0).toLocaleString(getFormattingLocale(), { maximumFractionDigits: 1 }).replace('-', '−')
  return (
    <>
      <div className="video-export-done">
        <Icon icon={Check} size={18} />
        <h3 role="status">{t('Video fertig')}</h3>
        <p>
          {formatTimecode(durationMs)} · {formatMegabytes(bytes)} MB
        </p>
        {loudness && isFiniteNumber(loudness.integrated) && (
          <p>
            {t('{lufs} LUFS · Spitze {peak} dBTP', {
              lufs: decibels(loudness.integrated),
              peak: decibels(loudness.truePeak),
            })}
          </p>
        )}
      </div>
      {isOutdated && <p role="status">{t('Danach wurde noch etwas geändert, was diesem Video fehlt.')}</p>}
      <a
        className={`button button-${isOutdated ? 'neutral' : 'primary'}`}
        href={exportDownloadUrl(id)}
        download
        onClick={fetchFile}
      >
        <Icon icon={Download} />
        {t('Video sichern')}
      </a>
      {srt && (
        <a className="button button-neutral" href={exportDownloadUrl(id, 'srt')} download onClick={fetchFile}>
          <Icon icon={Download} />
          {t('Untertitel (SRT) sichern')}
        </a>
      )}
    </>
  )
}
