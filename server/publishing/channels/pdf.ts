import { AppError } from '../../../src/models/core/app-error.ts'

// A PDF with one slide on each page. The JPEG files go into it as they are, so no picture loses quality.

const PX_TO_PT = 0.5

interface JpegInfo {
  width: number
  height: number
  /** 1 for grey, 3 for colour, 4 for print colours. */
  components: number
  progressive: boolean
}

export function jpegInfo(bytes: Uint8Array): JpegInfo {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  if (data[0] !== 0xff || data[1] !== 0xd8) throw new AppError('Keine JPEG-Datei.')
  let at = 2
  while (at + 9 < data.length) {
    const marker = data[at + 1] ?? 0
    if (data[at] !== 0xff) at += 1
    else if (marker === 0xd8 || marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) at += 2
    else if (marker >= 0xc0 && marker <= 0xc2) {
      return {
        height: data.readUInt16BE(at + 5),
        width: data.readUInt16BE(at + 7),
        components: data[at + 9] ?? 0,
        progressive: marker === 0xc2,
      }
    } else at += 2 + data.readUInt16BE(at + 2)
  }
  throw new AppError('JPEG ohne Bildgröße.')
}

export function slidesToPdf(slides: readonly Uint8Array[], { title = 'Slides' } = {}): Buffer {
  if (!slides?.length) throw new AppError('Keine Slides für das PDF.')
  const parts: Buffer[] = []
  const offsets: number[] = []
  let size = 0
  const write = (part: string | Uint8Array) => {
    const bytes = typeof part === 'string' ? Buffer.from(part, 'latin1') : Buffer.from(part)
    parts.push(bytes)
    size += bytes.length
  }
  /** Objects are numbered in the order in which they are written. */
  const writeObject = (dictionary: string, stream?: string | Uint8Array) => {
    offsets.push(size)
    write(`${offsets.length} 0 obj\n${dictionary}`)
    if (stream !== undefined) {
      write('\nstream\n')
      write(stream)
      write('\nendstream')
    }
    write('\nendobj\n')
  }

  write('%PDF-1.4\n%\xe2\xe3\xcf\xd3\n')
  writeObject('<< /Type /Catalog /Pages 2 0 R >>')
  const pages = slides.map((_, index) => `${3 * index + 4} 0 R`).join(' ')
  writeObject(`<< /Type /Pages /Kids [${pages}] /Count ${slides.length} >>`)
  writeObject(`<< /Title (${plainTitle(title)}) /Producer (Radarez) >>`)
  for (const [index, jpeg] of slides.entries()) {
    const { width, height, components } = jpegInfo(jpeg)
    if (components !== 1 && components !== 3) {
      throw new AppError('Eine Slide hat ein nicht unterstütztes JPEG-Farbformat.')
    }
    const [w, h] = [width * PX_TO_PT, height * PX_TO_PT]
    const name = `Im${index + 1}`
    const page = 3 * index + 4
    const content = `q ${w} 0 0 ${h} 0 0 cm /${name} Do Q`
    writeObject(
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${w} ${h}] /Resources << /XObject << /${name} ${page + 2} 0 R >> >> /Contents ${page + 1} 0 R >>`,
    )
    writeObject(`<< /Length ${content.length} >>`, content)
    writeObject(
      `<< /Type /XObject /Subtype /Image /Width ${width} /Height ${height} /ColorSpace /${components === 1 ? 'DeviceGray' : 'DeviceRGB'} /BitsPerComponent 8 /Filter /DCTDecode /Length ${jpeg.length} >>`,
      jpeg,
    )
  }
  const tableAt = size
  const count = offsets.length + 1
  const table = offsets.map((offset) => `${String(offset).padStart(10, '0')} 00000 n \n`).join('')
  write(`xref\n0 ${count}\n0000000000 65535 f \n${table}`)
  write(`trailer\n<< /Size ${count} /Root 1 0 R /Info 3 0 R >>\nstartxref\n${tableAt}\n%%EOF\n`)
  return Buffer.concat(parts, size)
}

/** What can stand in a PDF's text without an encoding of its own. */
function plainTitle(title: string): string {
  return title.replace(/[^\x20-\x7e]|[()\\]/g, '').slice(0, 120) || 'Slides'
}
