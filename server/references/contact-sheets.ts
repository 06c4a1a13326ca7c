import { drawNumberedSheet, type SheetLook } from '../core/numbered-sheet.ts'

const slidesPerSheet = 8
const look: SheetLook = {
  tile: { width: 384, height: 512 },
  gap: 8,
  quality: { tile: 82, sheet: 80 },
  badge: { inset: 6, widths: [40, 52], height: 36, radius: 10, fontSize: 24 },
}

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
    const slides = paths.slice(first, first + slidesPerSheet)
    sheets.push(await drawNumberedSheet({ paths: slides, read, look, firstNumber: first + 1 }))
  }
  return sheets
}
