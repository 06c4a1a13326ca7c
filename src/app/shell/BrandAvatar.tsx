import './BrandAvatar.css'
import { useState } from 'react'

export function BrandAvatar({ name, logo }: { name: string; logo?: string | null }) {
  const [failed, setFailed] = useState('')
  if (logo && failed !== logo) {
    return (
      <span className="av has-logo" aria-hidden="true">
        <img src={logo} alt="" draggable={false} onError={() => setFailed(logo)} />
      </span>
    )
  }
  return (
    <span className="av" aria-hidden="true">
      {[...name.trim()][0]?.toUpperCase() ?? '?'}
    </span>
  )
}
