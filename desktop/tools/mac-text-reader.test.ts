import { expect, test } from 'vitest'
import { readPictureTexts } from './mac-text-reader.ts'

test('what macOS reads on pictures comes back in reading coordinates', async () => {
  const line = { text: 'Two words', confidence: 1, x: 0.1, y: 0.7, w: 0.5, h: 0.1, rise: 0, run: 0.5 }
  const tilted = { ...line, rise: 0.2 }
  const run = async (_program: string, args: string[], script = '') => {
    expect(args.join()).not.toContain('/a.jpg')
    expect(script).toContain('{"images":["/a.jpg","/b.jpg","/gone.jpg"],"languages":["de-DE"]}')
    const pictures = [
      { width: 1080, height: 1350, lines: [line] },
      { width: 1080, height: 1350, lines: [tilted] },
      null,
    ]
    return { exitCode: 0, stdout: `${JSON.stringify(pictures)}\n`, stderr: '' }
  }
  const texts = await readPictureTexts(
    { images: ['/a.jpg', '/b.jpg', '/gone.jpg'], languages: ['de-DE'] },
    run,
  )
  expect(texts).toMatchObject([
    { ok: true, wordCount: 2, rotated: false, lines: [{ text: 'Two words', angle: 0 }] },
    { ok: true, rotated: true },
    { ok: false, path: '/gone.jpg', code: 'unreadable' },
  ])
  const [first] = texts
  expect(first?.ok && first.lines[0]?.box.y).toBeCloseTo(0.2)
})
