import { isRecord } from '../core/json.ts'

/** What a creation starts from: a format the user saved, or a built-in starter template. */
export interface TemplateReference {
  kind: 'format' | 'starter'
  id: string
}

export function normalizeTemplateReference(value: unknown): TemplateReference | null {
  if (!isRecord(value) || (value.kind !== 'format' && value.kind !== 'starter')) return null
  const id = String(value.id ?? '').trim()
  return id ? { kind: value.kind, id } : null
}

export function templateReferenceTitle(
  reference: TemplateReference | null,
  { formats, catalog }: { formats: { id: string; name: string }[]; catalog: { id: string; title: string }[] },
): string {
  if (!reference) return ''
  if (reference.kind === 'format') return formats.find(({ id }) => id === reference.id)?.name ?? ''
  return catalog.find(({ id }) => id === reference.id)?.title ?? ''
}
