import { expect, test } from 'vitest'
import { parseReleaseStartupTestArgs } from './startup-tests.ts'

const name = '--release-startup-test'
const parse = (...options: string[]) =>
  parseReleaseStartupTestArgs(['node', 'main.ts', name, ...options.map((option) => `${name}-${option}`)])

test('the start-up test has ports of its own unless it is given some', () => {
  expect(parseReleaseStartupTestArgs([`${name}-port=5000`])).toBeUndefined()
  expect(parse('data-dir=/tmp/a/../b', 'port=')).toEqual({
    dataDir: '/tmp/b',
    port: 4340,
    secondaryPort: 4341,
    keepOpen: false,
  })
  expect(parse('data-dir=/tmp/b', 'port=5000', 'keep-open')).toMatchObject({ port: 5000, keepOpen: true })
})

const refusals: Record<string, string[]> = {
  [`${name}-data-dir must be an absolute path.`]: ['data-dir=b'],
  [`${name}-port must be a TCP port.`]: ['data-dir=/b', 'port=0x50'],
  [`${name}-port must be a non-production loopback port.`]: ['data-dir=/b', 'port=4328'],
  [`${name}-secondary-port must be a non-production loopback port.`]: ['data-dir=/b', 'secondary-port=80'],
  'Startup test ports must be different.': ['data-dir=/b', 'port=5000', 'secondary-port=5000'],
}
for (const [message, options] of Object.entries(refusals)) {
  test(`${options.join(' ')} is refused`, () => expect(() => parse(...options)).toThrow(message))
}
