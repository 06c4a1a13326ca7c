// Copies the vector data of the slide icons out of the icon set into the models, which load no packages.
// Run `npx node scripts/write-icon-geometry.ts` after changing the list of icons or updating the icon set.
import { writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import * as iconSet from 'lucide'
import { ICON_NAMES } from '../src/models/slide/icons.ts'

type IconNode = [element: string, attributes: Record<string, string | number>][]

function entry(name: string): string {
  const exported = name[0]!.toUpperCase() + name.slice(1)
  const node = (iconSet as unknown as Record<string, IconNode | undefined>)[exported]
  if (!node) throw new Error(`The icon set has no icon "${exported}".`)
  const elements = node.map(([element, attributes], index) => {
    const texts = Object.entries(attributes).map(([key, value]) => [key, String(value)])
    return [element, { ...Object.fromEntries(texts), key: String(index) }]
  })
  return `  ${name}: { size: 24, node: ${JSON.stringify(elements)} },`
}

const source = `// Written by scripts/write-icon-geometry.ts.
// Vector data of Lucide icons (ISC License, Copyright (c) Lucide Icons and Contributors).
import type { IconData, IconName } from './icons.ts'

export const ICON_CATALOG: Readonly<Record<IconName, IconData>> = {
${ICON_NAMES.map(entry).join('\n')}
}
`
writeFileSync(fileURLToPath(new URL('../src/models/slide/icon-geometry.ts', import.meta.url)), source)
