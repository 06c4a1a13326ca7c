import './CollapsibleSection.css'
import { ChevronDown } from 'lucide'
import { type JSX, type ReactNode, useId, useState } from 'react'
import { Icon } from '../Icon.tsx'
import { setSectionOpen, useSectionOpen } from './section-open-store.ts'

/** A part of the inspector that folds. With `remember`, every section of that id opens and closes with it. */
export function CollapsibleSection({
  title,
  remember,
  defaultOpen = true,
  action,
  className,
  children,
}: {
  title: ReactNode
  remember?: string
  defaultOpen?: boolean
  action?: ReactNode
  className?: string
  children: ReactNode
}): JSX.Element {
  const bodyId = useId()
  const remembered = useSectionOpen(remember ?? '', defaultOpen)
  const [own, setOwn] = useState(defaultOpen)
  const open = remember ? remembered : own
  const toggle = () => (remember ? setSectionOpen(remember, !open) : setOwn(!open))

  return (
    <section className={className ? `collapsible-section ${className}` : 'collapsible-section'}>
      <div className="collapsible-section-head">
        <button
          type="button"
          className="collapsible-section-title"
          aria-expanded={open}
          aria-controls={bodyId}
          onClick={toggle}
        >
          <Icon icon={ChevronDown} size={13} />
          {title}
        </button>
        {action}
      </div>
      <div id={bodyId} className="collapsible-section-body" hidden={!open}>
        {children}
      </div>
    </section>
  )
}
