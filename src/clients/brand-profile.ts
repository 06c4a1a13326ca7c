import type { JsonRecord } from '../models/core/json.ts'
import { oneLine } from '../models/core/text.ts'
import type { WorkspaceChannels } from '../models/workspace/workspaces.ts'

export const MAX_TOPICS = 8
export const MAX_TOPIC_LENGTH = 60

/** Items of a list, or of a text with one item per line or comma; empty and repeated ones are gone. */
export function listValue(value: unknown): string[] {
  const items = Array.isArray(value) ? value : String(value ?? '').split(/[\n,]/)
  return [...new Set(items.map(oneLine).filter(Boolean))]
}

/** German; empty when the service keeps them all. It would leave out the last ones, and the ends of long ones. */
export function topicsProblem(value: unknown): string {
  const topics = listValue(value)
  if (topics.length > MAX_TOPICS) return 'Streiche welche: Höchstens 8 passen.'
  const isLong = topics.some(({ length }) => length > MAX_TOPIC_LENGTH)
  return isLong ? 'Kürze lange Themen auf 60 Zeichen.' : ''
}

/** The second line under a brand's name: its website, else how many channels it has. */
export function brandSubLabel(
  brand: { website?: string | null; channels?: Partial<WorkspaceChannels> | null } | null | undefined,
  translate: (text: string, values?: Record<string, string | number>) => string,
): string {
  const website = String(brand?.website ?? '')
    .replace(/^https?:\/\/(www\.)?/i, '')
    .replace(/\/$/, '')
  if (website) return website
  const channels = Object.values(brand?.channels ?? {}).filter(Boolean).length
  if (channels === 0) return ''
  return channels === 1 ? translate('1 Kanal') : translate('{n} Kanäle', { n: channels })
}

/** The saved facts of a brand that its forms show. */
export interface BrandForm extends JsonRecord {
  workspaceId?: string | null
  brand?: string
  benefit?: string
  language?: string
  contentLanguage?: string
  website?: string
  logo?: string | null
}

const FORM_FIELDS = [
  'brand',
  'benefit',
  'language',
  'contentLanguage',
  'website',
  'logo',
  'colors',
  'topics',
  'cta',
  'accent',
] as const

/** The form after a new state: the same object while nothing in it was saved differently. */
export function brandFromState(
  form: BrandForm | null,
  state: { settings?: JsonRecord | null; workspace?: { id?: string } | null },
): BrandForm | null {
  if (!state.settings) return form
  const workspaceId = state.workspace?.id || ((state.settings.workspaceId as string | undefined) ?? null)
  const next: BrandForm = { ...state.settings, workspaceId }
  if (!form || form.workspaceId !== workspaceId) return next
  const same = FORM_FIELDS.every(
    (key) => JSON.stringify(form[key] ?? null) === JSON.stringify(next[key] ?? null),
  )
  return same ? form : { ...form, ...next }
}
