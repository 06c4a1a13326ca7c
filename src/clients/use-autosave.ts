import { useEffect, useRef, useState } from 'react'
import {
  type AutosaveInput,
  type Autosaver,
  type AutosaveStatus,
  autosaveStatus,
  createAutosaver,
  type SaveResult,
} from './draft-autosave.ts'

export interface AutosaveOptions extends AutosaveInput {
  save: () => Promise<unknown>
  delay?: number
}

export interface AutosaveControl {
  status: AutosaveStatus
  saveNow: () => Promise<SaveResult>
  flush: () => Promise<SaveResult>
}

/** Binds the autosaver to the open draft, and saves at once whenever the user turns away. */
export function useAutosave({
  save,
  delay,
  enabled,
  dirty,
  blocked,
  revision,
}: AutosaveOptions): AutosaveControl {
  const [progress, setProgress] = useState({ saving: false, failed: false })
  const latestSave = useRef(save)
  const autosaver = useRef<Autosaver | null>(null)
  const [flush] = useState(() => async () => (await autosaver.current?.flush()) ?? { saved: false })

  useEffect(() => {
    latestSave.current = save
  })
  useEffect(() => {
    const current = createAutosaver({ save: () => latestSave.current(), delay, onState: setProgress })
    autosaver.current = current
    const saveNow = () => void current.flush()
    const saveWhenHidden = () => {
      if (document.hidden) saveNow()
    }
    window.addEventListener('pagehide', saveNow)
    window.addEventListener('blur', saveNow)
    document.addEventListener('visibilitychange', saveWhenHidden)
    document.addEventListener('focusout', saveNow)
    return () => {
      window.removeEventListener('pagehide', saveNow)
      window.removeEventListener('blur', saveNow)
      document.removeEventListener('visibilitychange', saveWhenHidden)
      document.removeEventListener('focusout', saveNow)
      current.dispose()
    }
  }, [delay])
  useEffect(() => {
    autosaver.current?.update({ enabled, dirty, blocked, revision })
  })

  return { status: autosaveStatus({ enabled, dirty, ...progress }), saveNow: flush, flush }
}
