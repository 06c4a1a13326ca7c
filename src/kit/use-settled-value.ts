import { startTransition, useEffect, useState } from 'react'

/** Follows a fast-changing value, such as typed text, once it has stayed the same for a while. */
export function useSettledValue<T>(value: T, delayMs = 250): T {
  const [settled, setSettled] = useState(value)
  useEffect(() => {
    if (Object.is(value, settled)) return
    const timer = setTimeout(() => startTransition(() => setSettled(() => value)), delayMs)
    return () => clearTimeout(timer)
  }, [value, settled, delayMs])
  return settled
}
