/*
 * Frames one sample of the dev pages under an h2 title.
 */
import type { ReactNode } from 'react'

export function DevPart({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="dev-part">
      <h2>{title}</h2>
      {children}
    </section>
  )
}
