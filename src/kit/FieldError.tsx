import './Field.css'
import { CircleAlert } from 'lucide'
import type { JSX, ReactNode, Ref } from 'react'
import { Icon } from './Icon.tsx'

/** One sentence: what went wrong. The text comes translated. */
export function FieldError({
  id,
  className,
  ref,
  children,
}: {
  id?: string
  className?: string
  ref?: Ref<HTMLParagraphElement>
  children: ReactNode
}): JSX.Element {
  return (
    <p ref={ref} id={id} className={className ? `field-error ${className}` : 'field-error'} role="alert">
      <Icon icon={CircleAlert} size={14} />
      <span>{children}</span>
    </p>
  )
}
