import { AppError } from '../models/core/app-error.ts'
import { normalizeTranscript, type Segment } from '../models/video/captions/caption-sources.ts'
import type { ProjectVoiceOver } from '../models/video/video-project.ts'
import { apiRequest } from './json-request.ts'
import { lastingFetch } from './workspace-scope.ts'

export type Transcription =
  | { available: true; segments: Required<Segment>[] }
  | { available: false; error: 'assets-missing' | 'unavailable'; reason?: string }

/** Lets the computer write down a voice-over. Whatever goes wrong is an answer, too. */
export async function transcribeVoiceOver(
  { media, offsetMs }: Pick<ProjectVoiceOver, 'media' | 'offsetMs'>,
  {
    locale = 'de-DE',
    installAssets = false,
    maxChars = 32,
  }: { locale?: string; installAssets?: boolean; maxChars?: number } = {},
): Promise<Transcription> {
  if (!media) return { available: false, error: 'unavailable' }
  try {
    const request = { media, locale, installAssets, maxChars }
    const reply = await apiRequest('on-device/transcribe', request, { fetchImpl: lastingFetch, failure: '' })
    const { segments } = normalizeTranscript(reply, offsetMs)
    if (segments.length > 0) return { available: true, segments }
    return { available: false, error: 'unavailable', reason: 'empty' }
  } catch (error) {
    if (!(error instanceof AppError)) return { available: false, error: 'unavailable' }
    const { status, code, message } = error
    const isMissing = status === 409 && (code === 'assets-missing' || message === 'assets-missing')
    if (isMissing) return { available: false, error: 'assets-missing' }
    return { available: false, error: 'unavailable', reason: message || code || String(status ?? '') }
  }
}
