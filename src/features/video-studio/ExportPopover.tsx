import { type JSX, type RefObject, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { beginPageWork } from '../../clients/page-work.ts'
import { INTERRUPTED, runExport, wasCancelled } from '../../clients/video-exporter.ts'
import { Popover } from '../../kit/floating/Popover.tsx'
import { showToast } from '../../kit/toast-stack.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { VideoProject } from '../../models/video/video-project.ts'
import type { SlideLook } from '../../render/video/slide-assets.ts'
import { ExportPanel, type ExportRun } from './ExportPanel.tsx'

/** Whose export ends with this page. */
const KEY = 'radarez:video-export'

/** Whoever has loaded the page anew during an export may count on the video. */
export function tellOfLostExport(draftId: string | null): void {
  if (!draftId || sessionStorage.getItem(KEY) !== draftId) return
  sessionStorage.removeItem(KEY)
  showToast({ message: INTERRUPTED, tone: 'warn' })
}

/** Makes the video, and hands it over. */
export function ExportPopover({
  anchor,
  draftId,
  project,
  look,
  isMusicReady,
  onChange,
  onClose,
}: {
  anchor: RefObject<HTMLButtonElement | null>
  draftId: string | null
  project: VideoProject
  look: SlideLook
  isMusicReady: boolean
  onChange: (project: VideoProject) => void
  onClose: () => void
}): JSX.Element {
  const { t } = useLocale()
  const [run, setRun] = useState<ExportRun>({ phase: 'idle' })
  const mark = useRef({ isCancelled: false, isOver: true })
  const cancel = () => {
    mark.current.isCancelled = true
  }
  useEffect(
    () => () => {
      const { isCancelled, isOver } = mark.current
      // Whoever leaves the studio may count on the video.
      if (!isCancelled && !isOver) showToast({ message: INTERRUPTED, tone: 'warn' })
      mark.current.isCancelled = true
    },
    [],
  )

  const start = async () => {
    const own = { isCancelled: false, isOver: false }
    mark.current = own
    setRun({ phase: 'running', progress: { phase: 'slides', completed: 0, total: 1 } })
    try {
      const result = await runExport({
        ...look,
        project,
        isCancelled: () => own.isCancelled,
        onProgress: (progress) => own.isCancelled || setRun({ phase: 'running', progress }),
      })
      if (!own.isCancelled) setRun({ phase: 'done', result, exported: { project, slides: look.slides } })
    } catch (error) {
      if (!own.isCancelled && !wasCancelled(error)) setRun({ phase: 'error', message: messageOf(error) })
    }
    own.isOver = true
  }
  const isRunning = run.phase === 'running'
  useEffect(() => {
    if (!isRunning) return
    sessionStorage.setItem(KEY, draftId ?? '')
    const end = beginPageWork()
    return () => {
      sessionStorage.removeItem(KEY)
      end()
    }
  }, [isRunning, draftId])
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
      <ExportPanel
        run={run}
        project={project}
        slides={look.slides}
        isMusicReady={isMusicReady}
        onChange={onChange}
        onStart={() => void start()}
        onCancel={() => {
          cancel()
          setRun({ phase: 'idle' })
        }}
        onLost={(error) => setRun({ phase: 'error', message: messageOf(error) })}
      />
    </Popover>
  )
}
