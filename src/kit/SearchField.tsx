/*
 * A controlled search input with an icon, wrapped in a label so that a click on the icon also
 * focuses it.
 */
import './Field.css'
import './SearchField.css'
import { Search } from 'lucide'
import type { JSX } from 'react'
import { Icon } from './Icon.tsx'

/** Narrows what the page shows. Texts come translated. */
export function SearchField({
  label,
  placeholder,
  value,
  onChange,
  className,
}: {
  label: string
  placeholder: string
  value: string
  /**
   * Gets the whole text at each edit; the owner must hand it back as `value` for it to show.
   */
  onChange: (value: string) => void
  className?: string
}): JSX.Element {
  return (
    <label className={className ? `search-field ${className}` : 'search-field'}>
      <Icon icon={Search} size={16} />
      <input
        type="search"
        className="field-input"
        aria-label={label}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  )
}
