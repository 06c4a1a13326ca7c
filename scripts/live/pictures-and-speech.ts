import sharp from 'sharp'
import { ffmpegPath, runTool } from '../../server/video/media-tools.ts'
import type { ProviderRequest } from '../../tests/support/fake-providers.ts'

// What can really be cut out, seen, played and put into a film.

const ground = '<rect width="512" height="768" fill="#f2efe9"/>'
const cup = (hue: number) =>
  `<path d="M130 330h252l-28 270q-4 30-34 30H192q-30 0-34-30z" fill="hsl(${hue} 60% 45%)"/>` +
  `<path d="M370 380q80 10 66 90t-86 70" fill="none" stroke="hsl(${hue} 60% 35%)" stroke-width="26"/>`
const svg = (content: string, top = 0) =>
  Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="512" height="${768 - top}" viewBox="0 ${top} 512 ${768 - top}">${content}</svg>`,
  )

/** Draws cups, each in the next colour: cut out already where that is asked for. */
export async function createCups(): Promise<(request: ProviderRequest) => Buffer> {
  const draw = (drawing: Buffer) => sharp(drawing).png().toBuffer()
  const hues = [20, 90, 160, 230, 300]
  const cups = await Promise.all(
    hues.map(async (hue) => ({
      photo: await draw(svg(ground + cup(hue))),
      cutOut: await draw(svg(cup(hue), 256)),
    })),
  )
  let drawn = 0
  return ({ body }) => {
    const next = cups[drawn++ % cups.length]!
    return body.background === 'transparent' ? next.cutOut : next.photo
  }
}

/** An MP3 with a tone for each word, as long as somebody would take to say it. */
export async function speakInTones(text: string): Promise<Buffer> {
  const words = text.trim().split(/\s+/).length
  const tones = `aevalsrc=0.4*sin(2*PI*220*t)*lt(mod(t\\,0.4)\\,0.3):s=44100:d=${words * 0.4}`
  const args = ['-v', 'error', '-f', 'lavfi', '-i', tones, '-b:a', '128k', '-f', 'mp3', '-']
  return (await runTool(ffmpegPath(), args, { timeoutMs: 60_000, maxBytes: 100_000_000 })).stdout
}
