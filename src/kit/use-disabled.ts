import {
  type ComponentProps,
  type FocusEvent,
  type MouseEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'

type DisabledProps = Pick<
  ComponentProps<'button'>,
  'disabled' | 'aria-disabled' | 'onClick' | 'onFocus' | 'onBlur'
>

/**
 * A browser takes the focus from a button that is disabled, and a keyboard user loses their place.
 * So the button in use only stops reacting, until it is left.
 */
export function useDisabled(props: DisabledProps): DisabledProps {
  const { disabled = false, onClick, onFocus, onBlur } = props
  const focused = useRef<Element>(null)
  const [isHeld, setHeld] = useState(false)
  useLayoutEffect(() => setHeld(disabled && focused.current?.matches(':focus-visible') === true), [disabled])

  return {
    disabled: disabled && !isHeld,
    'aria-disabled': isHeld || props['aria-disabled'],
    onClick: isHeld ? (event: MouseEvent) => event.preventDefault() : onClick,
    onFocus(event: FocusEvent<HTMLButtonElement>) {
      focused.current = event.currentTarget
      onFocus?.(event)
    },
    onBlur(event: FocusEvent<HTMLButtonElement>) {
      focused.current = null
      if (isHeld) setHeld(false)
      onBlur?.(event)
    },
  }
}
