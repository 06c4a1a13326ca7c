import './ExportPopover.css'
import { Check, Download, TriangleAlert } from 'lucide'
import { type JSX, type RefObject, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import {
  type ExportProgress,
  type FinishedExport,
  runExport,
  wasCancelled,
} from '../../clients/video-exporter.ts'
import { exportDownloadUrl } from '../../clients/video-studio-client.ts'
import { Button } from '../../kit/Button.tsx'
import { Popover } from '../../kit/floating/Popover.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { InspectorRow } from '../../kit/inspector/InspectorRow.tsx'
import { SwitchRow } from '../../kit/inspector/SwitchRow.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { LinkButton } from '../../kit/TextLink.tsx'
import { getFormattingLocale } from '../../locales/translate.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import { captionWarnings, resolveCaptions } from '../../models/video/captions/resolved-captions.ts'
import { estimateBytes, type PreflightIssue, preflight } from '../../models/video/export-plan.ts'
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

type Run =
  | { phase: 'idle' }
  | { phase: 'running'; progress: ExportProgress }
  | { phase: 'done'; result: FinishedExport }
  | { phase: 'error'; message: string }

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

/** Makes the video, and hands it over. */
export function ExportPopover({
  anchor,
  project,
  look,
  isMusicReady,
  onChange,
  onClose,
}: {
  anchor: RefObject<HTMLButtonElement | null>
  project: VideoProject
  look: SlideLook
  isMusicReady: boolean
  onChange: (project: VideoProject) => void
  onClose: () => void
}): JSX.Element {
  const { t } = useLocale()
  const [run, setRun] = useState<Run>({ phase: 'idle' })
  const mark = useRef({ isCancelled: false })
  const cancel = () => {
    mark.current.isCancelled = true
  }
  useEffect(
    () => () => {
      mark.current.isCancelled = true
    },
    [],
  )

  const start = async () => {
    const own = { isCancelled: false }
    mark.current = own
    setRun({ phase: 'running', progress: { phase: 'slides', completed: 0, total: 1 } })
    try {
      const result = await runExport({
        ...look,
        project,
        isCancelled: () => own.isCancelled,
        onProgress: (progress) => own.isCancelled || setRun({ phase: 'running', progress }),
      })
      if (!own.isCancelled) setRun({ phase: 'done', result })
    } catch (error) {
      if (!own.isCancelled && !wasCancelled(error)) setRun({ phase: 'error', message: messageOf(error) })
    }
  }
  const isRunning = run.phase === 'running'
  return (
    <Popover
      open
      anchor={anchor}
      side="bottom"
      align="end"
      offset={10}
      width={300}
      label={t('Exportieren')}
      sheetOnPhone
      sheetTitle={t('Exportieren')}
      closeOnOutside={!isRunning}
      onClose={() => !isRunning && onClose()}
    >
      <div className="video-export" aria-busy={isRunning}>
        {run.phase === 'done' ? (
          <Finished result={run.result} />
        ) : (
          <>
            <ExportOptions project={project} isLocked={isRunning} onChange={onChange} />
            <Outlook project={project} />
            <Preflight project={project} look={look} isMusicReady={isMusicReady}>
              {(isBlocked) =>
                isRunning ? (
                  <Progress
                    progress={run.progress}
                    onCancel={() => {
                      cancel()
                      setRun({ phase: 'idle' })
                    }}
                  />
                ) : (
                  <>
                    {run.phase === 'error' && (
                      <p role="alert" className="video-export-error">
                        {t(run.message)}
                      </p>
                    )}
                    <Button look="primary" disabled={isBlocked} onClick={() => void start()}>
                      {t('Export starten')}
                    </Button>
                  </>
                )
              }
            </Preflight>
          </>
        )}
      </div>
    </Popover>
  )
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

function Preflight({
  project,
  look,
  isMusicReady,
  children,
}: {
  project: VideoProject
  look: SlideLook
  isMusicReady: boolean
  children: (isBlocked: boolean) => JSX.Element
}): JSX.Element {
  const { t } = useLocale()
  const issues = preflight(project, look.slides, {
    musicReady: isMusicReady,
    animationWarnings: animationWarnings(project, look.slides),
    captionWarnings: project.captions.enabled ? captionWarnings(resolveCaptions(project)) : [],
  })
  const textOf = ({ slideIndex, message }: PreflightIssue) =>
    slideIndex === undefined ? t(message) : `${t('Slide {v0}', { v0: slideIndex + 1 })}: ${t(message)}`
  return (
    <>
      {issues.length > 0 && (
        <ul className="video-export-issues">
          {issues.slice(0, MOST_ISSUES).map((issue, index) => (
            <li key={index} data-level={issue.level}>
              <Icon icon={TriangleAlert} size={14} />
              {textOf(issue)}
            </li>
          ))}
        </ul>
      )}
      {children(issues.some(({ level }) => level === 'block'))}
    </>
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
        <small>{percent} %</small>
        <LinkButton onClick={onCancel}>{t('Abbrechen')}</LinkButton>
      </p>
    </div>
  )
}

function Finished({ result }: { result: FinishedExport }): JSX.Element {
  const { t } = useLocale()
  const { id, durationMs, bytes, loudness, srt } = result
  const decibels = (value: number | null) =>
    (value ?? 0).toLocaleString(getFormattingLocale(), { maximumFractionDigits: 1 })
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
      <a className="button button-primary" href={exportDownloadUrl(id)} download>
        <Icon icon={Download} />
        {t('Video sichern')}
      </a>
      {srt && (
        <a className="button button-neutral" href={exportDownloadUrl(id, 'srt')} download>
          <Icon icon={Download} />
          {t('Untertitel (SRT) sichern')}
        </a>
      )}
    </>
  )
}
