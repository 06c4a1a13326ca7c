import './ChoiceTile.css'
import type { ComponentProps, JSX, ReactNode } from 'react'
import { type ChoicePreview, useStudio } from './studio-context.ts'

type ChoiceProps = Omit<ComponentProps<'button'>, 'children' | 'onClick'> & {
  label: string
  isChosen?: boolean
  onPick: () => void
  /** Shows the choice in the video before it is made. */
  preview?: () => ChoicePreview | null
}

function useChoice({ label: _, isChosen, onPick, preview, ...rest }: ChoiceProps): ComponentProps<'button'> {
  const studio = useStudio()
  return {
    type: 'button',
    ...rest,
    'aria-pressed': isChosen ?? false,
    onClick: () => {
      studio.preview(null)
      onPick()
    },
    onPointerEnter: (event) => {
      if (preview && event.pointerType === 'mouse') studio.preview(preview())
    },
    onPointerLeave: () => studio.preview(null),
  }
}

/** A choice that is easier to see than to name. */
export function ChoiceTile({ children, ...props }: ChoiceProps & { children: ReactNode }): JSX.Element {
  return (
    <button {...useChoice(props)} className="choice-tile">
      <span className="choice-tile-picture" aria-hidden="true">
        {children}
      </span>
      <span className="choice-tile-label">{props.label}</span>
    </button>
  )
}

export function ChoiceChip(props: ChoiceProps): JSX.Element {
  return (
    <button {...useChoice(props)} className="choice-chip">
      {props.label}
    </button>
  )
}
