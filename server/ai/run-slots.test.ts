import assert from 'node:assert/strict'
import { setImmediate as turn } from 'node:timers/promises'
import { test } from 'vitest'
import { createRunSlots } from './run-slots.ts'

/** Asks for a slot for each name, and notes who has one. */
function aLine(limit: () => number) {
  const slots = createRunSlots(limit, () => new Error('cancelled'))
  const running: string[] = []
  const enter = async (name: string, signal?: AbortSignal) => {
    const release = await slots.acquire(signal)
    running.push(name)
    return release
  }
  return { enter, running }
}

test('runs enter in the order in which they came, as many as the limit then allows', async () => {
  let limit = 2
  const { enter, running } = aLine(() => limit)
  const [a, b] = await Promise.all([enter('a'), enter('b')])
  const others = ['c', 'd', 'e'].map((name) => enter(name))
  limit = 1
  a()
  a()
  await turn()
  assert.deepEqual(running, ['a', 'b'])
  limit = 3
  b()
  await Promise.all(others)
  assert.deepEqual(running, ['a', 'b', 'c', 'd', 'e'])
})

test('a cancelled run leaves the line, and nobody else does', async () => {
  const { enter, running } = aLine(() => 1)
  const release = await enter('a')
  const abort = new AbortController()
  const late = new AbortController()
  const cancelled = enter('b', abort.signal)
  const admitted = enter('c', late.signal)
  const last = enter('d')
  abort.abort()
  await assert.rejects(cancelled, /cancelled/)
  release()
  // It has its slot already, though it doesn't know yet.
  late.abort()
  ;(await admitted)()
  await last
  assert.deepEqual(running, ['a', 'c', 'd'])
  await assert.rejects(enter('e', abort.signal), /cancelled/)
})
