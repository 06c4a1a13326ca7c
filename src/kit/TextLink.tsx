import './TextLink.css'
import { ArrowUpRight } from 'lucide'
import type { ComponentProps, JSX, ReactNode } from 'react'
import { Icon } from './Icon.tsx'

/** A small action within text. */
export function LinkButton({
  children,
  ...rest
}: ComponentProps<'button'> & { children: ReactNode }): JSX.Element {
  return (
    <button type="button" {...rest} className="text-link">
      {children}
    </button>
  )
}

/** Leads out of the app, into the user's browser. */
export function OutsideLink({ href, children }: { href: string; children: ReactNode }): JSX.Element {
  return (
    <a className="text-link" href={href} target="_blank" rel="noopener noreferrer">
      {children}
      <Icon icon={ArrowUpRight} size={14} />
    </a>
  )
}
