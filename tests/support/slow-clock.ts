/**
 * For the page, presses follow each other so many times as quickly, like a person's, however busy the machine is. Until
 * it is reloaded, or hears that its clock is `repaired`.
 */
export function slowClock(times: number): void {
  const now = performance.now.bind(performance)
  const stamp = Object.getOwnPropertyDescriptor(Event.prototype, 'timeStamp')!
  const begun = now()
  const slowed = (time: number) => begun + (time - begun) / times
  performance.now = () => slowed(now())
  Object.defineProperty(Event.prototype, 'timeStamp', {
    configurable: true,
    get(this: Event) {
      return slowed(stamp.get!.call(this))
    },
  })
  const repair = () => {
    performance.now = now
    Object.defineProperty(Event.prototype, 'timeStamp', stamp)
  }
  addEventListener('repaired', repair, { once: true })
}
