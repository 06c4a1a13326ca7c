import { clipText } from '../core/clip-text.ts'

/** A waiting creation's place behind the running one, as the service attaches it to the job. */
export interface CreationQueuePlace {
  /** Counted from 1. */
  position?: unknown
  total?: unknown
  waitingFor?: { id?: unknown; title?: unknown } | null
}

export interface TranslatableText {
  text: string
  values: Record<string, string | number>
}

/** What a waiting creation says; nothing for the one at the head of the line. */
export function creationQueueStatus(queue: CreationQueuePlace | null | undefined): TranslatableText | null {
  const position = Number(queue?.position)
  if (!(position > 1)) return null
  const title = String(queue?.waitingFor?.title ?? '').trim()
  if (!title) return { text: 'Wartet auf die laufende Erstellung · Platz {position}', values: { position } }
  return {
    text: 'Wartet, bis „{title}“ fertig ist · Platz {position}',
    values: { title: title.length > 48 ? `${clipText(title, 47)}…` : title, position },
  }
}
