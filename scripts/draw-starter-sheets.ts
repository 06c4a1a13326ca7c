// Draws the starter templates as a viewer sees them, to look at after every change of text, design or photo:
//
//   npx node scripts/draw-starter-sheets.ts FOLDER [en|de] [template ids | all | every]
//
// Without ids it draws the covers of all templates on one sheet, else every slide of the given ones, or
// with `every` all slides of all templates on one sheet. Where
// the machine has no font with emoji, EMOJI_FONT names the file of one.

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Canvas, createCanvas, GlobalFonts } from '@napi-rs/canvas'
import type { Slide } from '../src/models/slide/slide-types.ts'
import { starterSlides } from '../src/models/starter/starter-slides.ts'
import { STARTER_TEMPLATES } from '../src/models/starter/starter-templates.ts'
import type { StarterTemplate } from '../src/models/starter/starter-types.ts'
import { drawSlide } from '../src/render/slide-renderer.ts'
import { installNodeCanvas } from '../tests/support/node-canvas.ts'

const [folder, language = 'en', ...ids] = process.argv.slice(2)
if (!folder) throw new Error('Name the folder that the sheets go to.')
mkdirSync(folder, { recursive: true })

installNodeCanvas()
// Under the names that slide fonts fall back to.
for (const name of process.env.EMOJI_FONT ? ['sans-serif', 'Georgia'] : []) {
  GlobalFonts.registerFromPath(process.env.EMOJI_FONT!, name)
}

const GAP = 16
const LABEL = 22

interface Cell {
  slide: Slide
  label: string
}

async function drawSheet(name: string, cells: readonly Cell[], columns: number, width: number) {
  const height = Math.round(width * 1.25)
  const rows = Math.ceil(cells.length / columns)
  const sheet = createCanvas(columns * (width + GAP) + GAP, rows * (height + GAP + LABEL) + GAP)
  const ctx = sheet.getContext('2d')
  ctx.fillStyle = '#0b0b0c'
  ctx.fillRect(0, 0, sheet.width, sheet.height)
  for (const [index, { slide, label }] of cells.entries()) {
    const drawing = new OffscreenCanvas(1, 1)
    await drawSlide(drawing, slide, 0, 2, 'photo', '', '', 'en')
    const x = GAP + (index % columns) * (width + GAP)
    const y = GAP + Math.floor(index / columns) * (height + GAP + LABEL)
    ctx.imageSmoothingQuality = 'high'
    ctx.drawImage(drawing as unknown as Canvas, x, y, width, height)
    ctx.fillStyle = '#9a9aa0'
    ctx.font = '14px Inter'
    ctx.fillText(label, x, y + height + 16)
  }
  writeFileSync(join(folder!, `${name}.png`), sheet.toBuffer('image/png'))
}

function slidesOf(template: StarterTemplate): Slide[] {
  return starterSlides(template, language, { brand: 'Loma' })
}

if (ids.length === 0) {
  const covers = STARTER_TEMPLATES.map((template) => ({ slide: slidesOf(template)[0]!, label: template.id }))
  await drawSheet(`covers-${language}`, covers, 9, 260)
} else if (ids[0] === 'every') {
  const cells = STARTER_TEMPLATES.flatMap((template) =>
    slidesOf(template).map((slide, index) => ({ slide, label: `${template.id} ${index + 1}` })),
  )
  await drawSheet(`slides-${language}`, cells, 24, 160)
} else {
  for (const template of STARTER_TEMPLATES) {
    if (!ids.includes(template.id) && !ids.includes('all')) continue
    const cells = slidesOf(template).map((slide, index) => ({ slide, label: `${template.id} ${index + 1}` }))
    await drawSheet(`${template.id}-${language}`, cells, Math.min(cells.length, 5), 420)
  }
}
