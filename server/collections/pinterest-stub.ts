import { readdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { clipText } from '../../src/models/core/clip-text.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { isPinImage } from '../../src/models/pinterest/pinterest-address.ts'
import { type Pin, parsePinRecords, recordsFromHtml } from '../../src/models/pinterest/pinterest-dom.ts'

const CARDS = 24

interface LocalImage {
  bytes: Buffer
  type: 'jpg'
  address: string
}

export interface PinterestStub {
  search(parameters: URLSearchParams): { pins: Pin[]; needsLogin: boolean; more: boolean } | string
  /** The picture behind an address of this page; null for every other address. */
  readLocal(address: string): Promise<LocalImage | null>
  html(request: { q: string; page: number }): string
}

/** Stands in for the picture platform where there is no network: its pins are the starter photos. */
export function createPinterestStub({ root }: { root: string }): PinterestStub {
  const folder = join(root, 'public', 'ui', 'starter')
  const photos = readdirSync(folder)
    .filter((name) => /\.jpe?g$/i.test(name))
    .sort()
  const nameOf = (photo: string) => `${basename(photo, extname(photo))}.jpg`

  function imageAddress(number: number, size: string): string {
    const name = nameOf(photos[number % photos.length]!)
    return `https://i.pinimg.com/${size}/qa/${String(number).padStart(2, '0')}/${name}`
  }

  function html({ q, page }: { q: string; page: number }): string {
    const words = q.replace(/[<>"]/g, '').replaceAll('&', '&amp;')
    const cards = Array.from({ length: CARDS }, (_, index) => {
      const number = page * CARDS + index
      const sizes = ['236x', '474x', '736x'].map(
        (size, density) => `${imageAddress(number, size)} ${density + 1}x`,
      )
      return `<div data-test-id="pin"><a href="/pin/9${100_000 + number}/"><img
        src="${imageAddress(number, '236x')}" srcset="${sizes.join(', ')}"
        alt="${words} ${number + 1}" width="236" height="${300 + ((number * 37) % 160)}"></a></div>`
    })
    const avatar = `<a href="/settings/"><img src="${imageAddress(0, '75x75_RS')}" alt=""></a>`
    return `<!doctype html><title>Pins</title>${avatar}${cards.join('')}`
  }

  return {
    html,

    search(parameters) {
      const q = clipText(parameters.get('q') ?? '', 120)
      const page = clamp(Math.trunc(Number(parameters.get('page')) || 0), 0, 7)
      const document = html({ q, page })
      if (parameters.get('format') === 'html') return document
      if (q === 'login') return { pins: [], needsLogin: true, more: false }
      const pins = parsePinRecords(recordsFromHtml(document)).map((pin) => ({
        ...pin,
        thumbUrl: `/ui/starter/thumbs/${basename(pin.thumbUrl)}`,
      }))
      return { pins, needsLogin: false, more: page < 3 }
    },

    async readLocal(address) {
      const name = isPinImage(address) && basename(new URL(address).pathname)
      const photo = photos.find((known) => nameOf(known) === name)
      return photo ? { bytes: await readFile(join(folder, photo)), type: 'jpg', address } : null
    },
  }
}
