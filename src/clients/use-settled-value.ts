import { startTransition, useEffect, useState } from 'react'

/** Follows a value that changes fast, such as typed text, once it has stayed the same for a while. */
export function useSettledValue<Value>(value: Value, delayMs = 250): Value {
  const [settled, setSettled] = useState(value)
  useEffect(() => {
    if (Object.is(value, settled)) return
    const timer = setTimeout(() => startTransition(() => setSettled(() => value)), delayMs)
    return () => clearTimeout(timer)
  }, [value, settled, delayMs])
  return settled
}
