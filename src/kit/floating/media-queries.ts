import { useCallback, useSyncExternalStore } from 'react'

const phone = '(max-width: 600px)'

let phoneQuery: MediaQueryList | undefined

/** Kept: every popover asks at every drawing, and making one takes time. */
function queryPhone(): MediaQueryList {
  phoneQuery ??= window.matchMedia(phone)
  return phoneQuery
}

export function isPhoneLayout(): boolean {
  return queryPhone().matches
}

/** True while the window is as narrow as a phone. */
export function usePhoneLayout(): boolean {
  return useSyncExternalStore(subscribePhone, isPhoneLayout)
}

function subscribePhone(listener: () => void): () => void {
  const query = queryPhone()
  query.addEventListener('change', listener)
  return () => query.removeEventListener('change', listener)
}

/** Fingers have no keys, either. */
export function isTouchScreen(): boolean {
  return window.matchMedia('(hover: none)').matches
}

export function prefersReducedMotion(): boolean {
  return window.matchMedia('(prefers-reduced-motion: reduce)').matches
}

export function useMediaQuery(query: string): boolean {
  const subscribe = useCallback(
    (listener: () => void) => {
      const list = window.matchMedia(query)
      list.addEventListener('change', listener)
      return () => list.removeEventListener('change', listener)
    },
    [query],
  )
  return useSyncExternalStore(subscribe, () => window.matchMedia(query).matches)
}
