import { useEffect, useState } from 'react'
import { useAnotherTry } from '../../clients/use-another-try.ts'
import { hasVoiceOver } from '../../clients/video-studio-client.ts'
import type { ProjectVoiceOver } from '../../models/video/video-project.ts'

export const VOICE_MISSING =
  'Die Datei deiner Aufnahme ist nicht mehr da. Lade sie noch einmal hoch oder entferne sie.'

/** Whether the recording can be neither heard nor exported, since its file is gone. */
export function useMissingVoice(voiceOver: ProjectVoiceOver | null): boolean {
  const fileId = voiceOver?.fileId
  const { attempt, missed } = useAnotherTry()
  const [missing, setMissing] = useState<string | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again when the service is back
  useEffect(() => {
    if (!fileId) return
    let isCurrent = true
    hasVoiceOver(fileId).then((isThere) => isCurrent && setMissing(isThere ? null : fileId), missed)
    return () => {
      isCurrent = false
    }
  }, [fileId, attempt, missed])
  return fileId !== undefined && missing === fileId
}
