import './Mascot.css'
import type { JSX } from 'react'
import type { Mood } from './chat-session.ts'

/** The assistant's figure. Its mood shows what it is doing. */
export function Mascot({ mood = 'idle', size = 56 }: { mood?: Mood; size?: number }): JSX.Element {
  return (
    <svg
      className={`mascot mascot-${mood}`}
      width={size}
      height={size}
      viewBox="0 0 56 56"
      aria-hidden="true"
      // Its mood shows that work is under way, so its button needs no spinner.
      data-own-spinner=""
    >
      <g className="mascot-figure">
        <path className="mascot-line" d="M28 12V7" />
        <circle className="mascot-ball" cx="28" cy="5.5" r="3" />
        <rect className="mascot-body" x="3" y="24" width="6" height="12" rx="3" />
        <rect className="mascot-body" x="47" y="24" width="6" height="12" rx="3" />
        <rect className="mascot-body" x="8" y="12" width="40" height="32" rx="12" />
        <rect className="mascot-plate" x="13" y="18" width="30" height="20" rx="9" />
        <g className="mascot-eyes">
          <ellipse cx="21.5" cy="26" rx="2.6" ry="3.2" />
          <ellipse cx="34.5" cy="26" rx="2.6" ry="3.2" />
        </g>
        <path className="mascot-happy-eyes" d="M18.5 27q3-4 6 0M31.5 27q3-4 6 0" />
        <path className="mascot-mouth" d={mood === 'sad' ? 'M24 34q4-3 8 0' : 'M24 32q4 3 8 0'} />
        <path className="mascot-body" d="M18 46h20q-2 7-10 7t-10-7" />
      </g>
    </svg>
  )
}
