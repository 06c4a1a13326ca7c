import type { DragEvent } from 'react'

/** A post on its way to a time: a reviewed one that has none yet, or one that moves. */
export interface CarriedPost {
  kind: 'publication' | 'job'
  id: string
}

const TYPES = {
  publication: 'application/x-radarez-publication',
  job: 'application/x-radarez-job',
} as const
const KINDS = ['publication', 'job'] as const

/** The post's picture follows the pointer. */
export function beginDrag(event: DragEvent, { kind, id }: CarriedPost): void {
  event.dataTransfer.setData(TYPES[kind], id)
  event.dataTransfer.effectAllowed = 'move'
  const picture = event.currentTarget.querySelector('.plan-thumb')
  if (picture) event.dataTransfer.setDragImage(picture, 24, 24)
}

/** Until it is dropped, a drag only tells of what kind it is. */
export function carriesPost({ dataTransfer }: DragEvent): boolean {
  return KINDS.some((kind) => dataTransfer.types.includes(TYPES[kind]))
}

export function droppedPost({ dataTransfer }: DragEvent): CarriedPost | null {
  const kind = KINDS.find((one) => dataTransfer.getData(TYPES[one]))
  return kind ? { kind, id: dataTransfer.getData(TYPES[kind]) } : null
}
