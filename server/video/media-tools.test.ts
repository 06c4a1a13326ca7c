import { expect, test } from 'vitest'
import { installedProgram } from '../../src/models/video/media-programs.ts'
import { detectEncoder } from './export-renderer.ts'
import { runTool } from './media-tools.ts'

test('a film has its time to be made, whether or not the computer sleeps meanwhile', async () => {
  const film = runTool('/bin/sh', ['-c', 'sleep 0.2; echo made'], { timeoutMs: 1500, maxBytes: 100 })
  // All timers are long due when it wakes.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1800)
  expect((await film).stdout.toString()).toBe('made\n')
  const endless = runTool('/bin/sleep', ['20'], { timeoutMs: 200, maxBytes: 100 })
  await expect(endless).rejects.toThrow('took longer than 200 ms')
})

test.each([
  // Some versions take that for a good end.
  ['room on the disk', 'echo "Error writing trailer: No space left on device" >&2', 'kein Speicherplatz'],
  ['a disk to write on', 'echo "/a/part-1.mp4: Read-only file system" >&2; exit 1', 'schreibgeschützt'],
  ['memory', 'kill -KILL $$', 'fehlt dafür Arbeitsspeicher'],
  [
    'a library',
    'echo "dyld[7]: Library not loaded: libx265.dylib" >&2; kill -ABRT $$',
    'brew install ffmpeg-full',
  ],
  ['an encoder', `echo "[vost#0:0] Unknown encoder 'libx264'" >&2; exit 8`, 'brew install ffmpeg-full'],
])('a film that lacks %s is not made, and its person hears why', async (_what, end, says) => {
  const film = runTool('/bin/sh', ['-c', end], { timeoutMs: 5000, maxBytes: 1000 })
  await expect(film).rejects.toThrow(says)
})

test('media programs are found where Intel Macs have them, and told apart from a broken film if they cannot start', async () => {
  const onIntel = (path: string) => path === '/usr/local/bin/ffmpeg'
  expect(installedProgram('ffmpeg', onIntel)).toBe('/usr/local/bin/ffmpeg')
  // Whoever follows the advice has both.
  const hasBoth = (path: string) => path.startsWith('/opt/homebrew/')
  expect(installedProgram('ffmpeg', hasBoth)).toBe('/opt/homebrew/opt/ffmpeg-full/bin/ffmpeg')
  const limits = { timeoutMs: 5000, maxBytes: 1000 }
  await expect(runTool('/etc/passwd', [], limits)).rejects.toThrow('brew install ffmpeg-full')
})

test("a repaired ffmpeg gets its say again, since it may know the Mac's encoder alone", async () => {
  const bin = '/repaired/ffmpeg'
  expect(await detectEncoder({ bin, run: () => Promise.reject(new Error('dyld')) })).toBe('libx264')
  const stdout = Buffer.from(' V....D h264_videotoolbox')
  expect(await detectEncoder({ bin, run: async () => ({ stdout, stderr: '' }) })).toBe('videotoolbox')
})
