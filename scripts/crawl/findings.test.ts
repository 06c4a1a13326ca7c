import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createFindings } from './findings.ts'
import type { Screen, Task } from './tasks.ts'

const own = { holds: () => false, without: (text: string) => text }
const open = (route: string, screen: Screen): Task => ({
  screen,
  start: { route, locale: 'en' },
  path: [],
  tries: 0,
})

test('a walk that goes on keeps what an earlier one has found, until it looks there again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-findings-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const report = async () => (await readFile(join(folder, 'report.md'), 'utf8')).match(/\S+ #\w+/g)
  const [plan, help, phone] = [open('plan', 'en-wide'), open('help', 'en-wide'), open('plan', 'de-phone')]
  const first = await createFindings(folder, own)
  for (const task of [plan, help, phone]) await first.add('error', task, 'It broke')
  await first.write('', [], [])

  const second = await createFindings(folder, own)
  expect(second.earlier).toEqual([plan, help, phone])
  second.forget(plan)
  second.forget(help)
  await second.add('error', help, 'It broke')
  // Pressed once more in the same walk, which says again only what is new.
  second.forget(help)
  await second.write('', [], [])
  expect(await report()).toEqual(['de-phone #plan', 'en-wide #help'])
  expect(second.count()).toBe(2)
})
