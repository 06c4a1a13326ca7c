import { buffer } from 'node:stream/consumers'
import { normalizeLogoImage } from './logo-image.ts'

// A program of its own: a small file can ask for more than this computer has, and nothing can stop a picture that is
// being drawn but the end of its process.

const maxMemoryBytes = 700_000_000

setInterval(() => {
  if (process.memoryUsage.rss() > maxMemoryBytes) process.kill(process.pid, 'SIGKILL')
}, 20).unref()

const { png, ...facts } = await normalizeLogoImage(await buffer(process.stdin), process.argv[2] ?? '')
process.stdout.write(JSON.stringify({ ...facts, png: png.toString('base64') }))
