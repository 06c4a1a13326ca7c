import { expect, test } from 'vitest'
import { runTool } from './media-tools.ts'

test('a film has its time to be made, whether or not the computer sleeps meanwhile', async () => {
  const limits = { timeoutMs: 1000, maxBytes: 100 }
  const film = runTool('/bin/sh', ['-c', 'sleep 0.2; echo made'], limits)
  // All timers are long due when it wakes.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1500)
  expect((await film).stdout.toString()).toBe('made\n')
  await expect(runTool('/bin/sleep', ['20'], limits)).rejects.toThrow('took longer than 1000 ms')
})
