import { runTool } from './secret-vault.ts'

/** One line of text on a picture, in fractions of the picture from its top left corner. */
interface TextLine {
  text: string
  box: { x: number; y: number; w: number; h: number }
  confidence: number
  words: number
  /** In degrees. */
  angle: number
}

export type PictureText =
  | {
      ok: true
      path: string
      width: number
      height: number
      lines: TextLine[]
      wordCount: number
      rotated: boolean
    }
  | { ok: false; path: string; code: string }

interface SystemLine {
  text: string
  confidence: number
  x: number
  y: number
  w: number
  h: number
  rise: number
  run: number
}

interface SystemPicture {
  width: number
  height: number
  lines: SystemLine[]
}

/** Beyond this the text can't be told in plain lines. */
const maxPlainAngle = 12

/**
 * Reads text with the recognition that comes with macOS. Its own scripting language reaches it, so no program has
 * to be built for it.
 */
export async function readPictureTexts(
  request: { images: string[]; languages: string[] },
  run = runTool,
): Promise<PictureText[]> {
  const script = `const request = ${JSON.stringify(request)}\n${systemScript}`
  const { exitCode, stdout } = await run('/usr/bin/osascript', ['-l', 'JavaScript', '-'], script)
  if (exitCode !== 0) throw new Error('The text recognition of this Mac did not answer.')
  const pictures: (SystemPicture | null)[] = JSON.parse(stdout)
  return request.images.map((path, index) => {
    const picture = pictures[index]
    return picture ? describe(path, picture) : { ok: false, path, code: 'unreadable' }
  })
}

function describe(path: string, { width, height, lines }: SystemPicture): PictureText {
  const described = lines.map(({ text, confidence, x, y, w, h, rise, run }) => ({
    text,
    // The system counts from the lower left corner.
    box: { x, y: 1 - y - h, w, h },
    confidence,
    words: text.split(/\s+/).filter(Boolean).length,
    angle: (Math.atan2(rise * height, run * width) * 180) / Math.PI,
  }))
  return {
    ok: true,
    path,
    width,
    height,
    lines: described,
    wordCount: described.reduce((sum, { words }) => sum + words, 0),
    rotated: described.some(({ angle }) => Math.abs(angle) > maxPlainAngle),
  }
}

const systemScript = `
ObjC.import('AppKit')
ObjC.import('Vision')

function readPicture(path) {
  const image = $.NSImage.alloc.initWithContentsOfFile(path)
  const bitmap = image.isNil() ? null : image.representations.js[0]
  if (!bitmap) return null
  const recognition = $.VNRecognizeTextRequest.alloc.init
  recognition.recognitionLanguages = $(request.languages)
  const handler = $.VNImageRequestHandler.alloc.initWithURLOptions($.NSURL.fileURLWithPath(path), $({}))
  if (!handler.performRequestsError($([recognition]), $())) return null
  const lines = recognition.results.js.map((found) => {
    const best = found.topCandidates(1).js[0]
    const { origin, size } = found.boundingBox
    return {
      text: best.string.js,
      confidence: Number(best.confidence),
      x: origin.x,
      y: origin.y,
      w: size.width,
      h: size.height,
      rise: found.topRight.y - found.topLeft.y,
      run: found.topRight.x - found.topLeft.x,
    }
  })
  return { width: Number(bitmap.pixelsWide), height: Number(bitmap.pixelsHigh), lines }
}

JSON.stringify(request.images.map(readPicture))
`
