import { loadSharp } from '../core/load-sharp.ts'

const columns = 4
const slidesPerSheet = 8
const tile = { width: 384, height: 512 }
const gap = 8
const background = '#2a2a33'

/**
 * Small numbered pictures of all slides, eight to a sheet, as data addresses. They only exist in memory: nothing
 * that is made of a captured post is written to the disk for this.
 */
export async function contactSheets(
  paths: readonly string[],
  read: (path: string) => Promise<Buffer>,
): Promise<string[]> {
  const sheets: string[] = []
  for (let first = 0; first < paths.length; first += slidesPerSheet) {
    sheets.push(await drawSheet(paths.slice(first, first + slidesPerSheet), first + 1, read))
  }
  return sheets
}

async function drawSheet(
  paths: readonly string[],
  firstNumber: number,
  read: (path: string) => Promise<Buffer>,
): Promise<string> {
  const sharp = await loadSharp()
  const across = Math.min(columns, paths.length)
  const down = Math.ceil(paths.length / columns)
  const tiles = await Promise.all(
    paths.map(async (path, place) => {
      const left = gap + (place % columns) * (tile.width + gap)
      const top = gap + Math.floor(place / columns) * (tile.height + gap)
      const slide = sharp(await read(path))
        .rotate()
        .resize({ ...tile, fit: 'contain', background })
        .flatten({ background })
        .jpeg({ quality: 82 })
      const label = Buffer.from(numberLabel(firstNumber + place))
      return [
        { input: await slide.toBuffer(), left, top },
        { input: label, left, top },
      ]
    }),
  )
  const sheet = sharp({
    create: {
      width: across * tile.width + (across + 1) * gap,
      height: down * tile.height + (down + 1) * gap,
      channels: 3,
      background,
    },
  })
  const jpeg = await sheet.composite(tiles.flat()).jpeg({ quality: 80 }).toBuffer()
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`
}

function numberLabel(number: number): string {
  const isWide = number > 9
  return `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="48">
    <rect x="6" y="6" width="${isWide ? 52 : 40}" height="36" rx="10" fill="#111118"/>
    <text x="${isWide ? 32 : 26}" y="32" text-anchor="middle" fill="#fff" font-size="24" font-weight="700"
      font-family="Helvetica, Arial, sans-serif">${number}</text>
  </svg>`
}
