// Draws the pictures by which the gallery shows the starter templates: run it after changing a template, or how
// slides are laid out or drawn.

import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { STARTER_TEMPLATES } from '../src/models/starter/starter-templates.ts'
import { drawStarterCover, starterCoverFile } from './starter-cover.ts'

const folder = dirname(starterCoverFile(STARTER_TEMPLATES[0]!, 'en'))
await rm(folder, { recursive: true, force: true })
await mkdir(folder, { recursive: true })
for (const template of STARTER_TEMPLATES) {
  for (const language of ['en', 'de'] as const) {
    await writeFile(starterCoverFile(template, language), await drawStarterCover(template, language))
  }
}
