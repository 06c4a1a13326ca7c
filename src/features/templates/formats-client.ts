import { useEffect, useState } from 'react'
import { apiRequest } from '../../clients/json-request.ts'
import { subscribeChanges } from '../../clients/live-events.ts'
import { madeOnce } from '../../clients/made-once.ts'
import { useKeptState } from '../../clients/use-kept-state.ts'
import { activeWorkspaceId, scopedStorage } from '../../clients/workspace-scope.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { listOf } from '../../models/core/json.ts'
import type { SlideFormat, WordRange } from '../../models/decks/slide-format.ts'

const ask = <Answer>(path: string, body?: object) =>
  apiRequest<Answer>(`formats${path}`, body, { timeoutMs: 20_000 })

export const readFormats = () => ask<{ formats?: SlideFormat[] }>('')

interface NewFormat {
  name: string
  /** The last slide is a call to action. */
  ctaLast: boolean
}

const saveFormat = (format: object) =>
  madeOnce(format, (requestId) => ask<SlideFormat>('', { ...format, requestId }))
export const saveFormatFromDraft = (draftId: string, format: NewFormat) => saveFormat({ draftId, ...format })
export const saveFormatFromStarter = (templateId: string, format: NewFormat & { language: string }) =>
  saveFormat({ templateId, ...format })

interface TextWish {
  direction: string
  words: WordRange
}

export interface FormatEdit {
  name: string
  roles: { hook: TextWish; body: TextWish; ctaText?: string }
}

/** What is left out stays as it is. */
interface FormatChanges {
  name?: string
  roles: { hook: Partial<TextWish>; body: Partial<TextWish>; ctaText?: string }
}

export const updateFormat = (id: string, changes: FormatChanges) => ask<SlideFormat>(`/${id}/update`, changes)
export const deleteFormat = (id: string) => ask<{ deleted: true }>(`/${id}/delete`, {})

export interface FormatsState {
  /** Newest first; null until they were read for the first time. */
  formats: SlideFormat[] | null
  /** German, of the last read; empty when it went well. */
  error: string
  reload(): Promise<void>
}

const COUNT = 'radarez:own-templates'
const device = () => scopedStorage(localStorage, activeWorkspaceId())

/** How many the brand had when they were last read here, if ever: what loads takes up the room that they will need. */
export function lastFormatCount(): number | null {
  const count = device().getItem(COUNT)
  return count === null ? null : Number(count) || 0
}

/** The templates that the brand has saved. Every screen has a list of its own. */
export function useFormats(): FormatsState {
  const [formats, setFormats] = useKeptState<SlideFormat[] | null>('own templates', null)
  const [error, setError] = useState('')
  const [reload] = useState(() => async () => {
    const own = device()
    try {
      const { formats = [] } = await readFormats()
      setFormats(formats)
      setError('')
      try {
        own.setItem(COUNT, String(formats.length))
      } catch {
        // A full storage costs no more than a page that moves once.
      }
    } catch (error) {
      setError(messageOf(error))
    }
  })
  useEffect(() => {
    void reload()
    // Another window may change them, too.
    return subscribeChanges((frame, { kinds }) => {
      if (frame === 'hello' || listOf(kinds).includes('slide-format')) void reload()
    })
  }, [reload])
  return { formats, error, reload }
}
