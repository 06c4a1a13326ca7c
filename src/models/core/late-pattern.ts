/** Only tells whether a text matches. */
export type Test = Pick<RegExp, 'test'>

/** A pattern that is made when it is first needed. Some take longer than all else that a file does when it is read. */
export function latePattern(make: () => RegExp): Test {
  let pattern: RegExp | undefined
  return {
    test(text) {
      pattern ??= make()
      return pattern.test(text)
    },
  }
}
