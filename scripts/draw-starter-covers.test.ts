import { readdirSync } from 'node:fs'
import { basename } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { STARTER_TEMPLATES } from '../src/models/starter/starter-templates.ts'
import { type Picture, pictureDifference } from '../tests/support/picture-difference.ts'
import { coverContent, drawStarterCover, starterCoverFile } from './starter-cover.ts'

const OUTDATED = 'Run "npx node scripts/draw-starter-covers.ts": these covers no longer show their templates'

const covers = STARTER_TEMPLATES.flatMap((template) =>
  (['en', 'de'] as const).map((language) => ({
    template,
    language,
    file: starterCoverFile(template, language),
  })),
)

async function open(picture: string | Buffer): Promise<Picture> {
  const { data, info } = await sharp(picture).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  return { ...info, data: new Uint8ClampedArray(data) }
}

test('every starter template has a finished cover of what it says now, in both languages', async () => {
  const names = covers.map(({ file }) => basename(file))
  expect(readdirSync('public/ui/starter/covers').sort()).toEqual(names.sort())
  const outdated: string[] = []
  for (const { template, language, file } of covers) {
    const { exif } = await sharp(file).metadata()
    if (!exif?.includes(await coverContent(template, language))) outdated.push(basename(file))
  }
  expect(outdated, OUTDATED).toEqual([])
})

test('covers look as their slides are drawn now', async () => {
  // Of each look the first, and some of those that have a design of their own.
  const looks = STARTER_TEMPLATES.map(({ look }) => look)
  const drawn = covers.filter(
    ({ template: { look } }, index) => looks.indexOf(look) * 2 === index || index % 31 === 0,
  )
  const outdated: string[] = []
  for (const { template, language, file } of drawn) {
    const difference = pictureDifference(
      await open(file),
      await open(await drawStarterCover(template, language)),
    )
    if (difference > 40) outdated.push(`${basename(file)}: ${difference} pixels`)
  }
  expect(outdated, OUTDATED).toEqual([])
})

test('no cover names the brand: one picture serves all', () => {
  const naming = STARTER_TEMPLATES.filter(({ slides }) => JSON.stringify(slides[0]).includes('{brand}'))
  expect(naming).toEqual([])
})
