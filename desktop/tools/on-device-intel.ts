import { json } from 'node:stream/consumers'
import { readPictureTexts } from './mac-text-reader.ts'

// Runs for one command: a JSON request on standard input, a JSON reply on standard output. It offers what macOS
// lets a script use, and says of everything else that it isn't there.

const available = { available: process.platform === 'darwin' }
const missing = { available: false, reason: 'not-supported' }

async function answer(command: string | undefined): Promise<object> {
  if (command === 'probe') {
    return { ok: true, ocr: available, classify: missing, transcribe: missing, language: missing }
  }
  if (command !== 'ocr' || !available.available) return { ok: false, code: 'unavailable' }
  const { images, languages } = (await json(process.stdin)) as { images: string[]; languages: string[] }
  const started = Date.now()
  const slides = await readPictureTexts({ images, languages })
  return { ok: true, engine: 'apple-vision', ms: Date.now() - started, slides }
}

const reply = await answer(process.argv[2]).catch(({ message }) => ({ ok: false, code: 'failed', message }))
console.log(JSON.stringify(reply))
