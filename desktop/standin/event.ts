/** What Electron hands to listeners that may refuse: `preventDefault` counts at once. */
export type RefusableEvent<Details extends object = object> = Details & {
  readonly defaultPrevented: boolean
  preventDefault(): void
}

export function refusableEvent<Details extends object>(
  details: Details = {} as Details,
): RefusableEvent<Details> {
  let prevented = false
  const preventDefault = () => {
    prevented = true
  }
  return Object.defineProperty({ ...details, preventDefault }, 'defaultPrevented', {
    get: () => prevented,
  }) as unknown as RefusableEvent<Details>
}

/** Whatever is asked of a window or page that has ended fails, as in Electron. */
export function refuseUse<Ended extends object>(ended: Ended, members: readonly (keyof Ended)[]): void {
  const get = () => {
    throw new TypeError('Object has been destroyed')
  }
  for (const member of members) Object.defineProperty(ended, member, { get, enumerable: false })
}
