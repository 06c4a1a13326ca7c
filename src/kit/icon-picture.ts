import type { IconNode } from 'lucide'

/** The page's text colours in both looks: a picture can't read its variables, but it knows its colour scheme. */
const COLORS = {
  text: { dark: '#f2f2f2', light: '#171717' },
  'text-3': { dark: '#909090', light: '#606060' },
}

/** The shapes of an icon as they stand in an SVG file. */
export function shapesOf(icon: IconNode): string {
  return icon
    .map(([tag, attributes]) => {
      const written = Object.entries(attributes).map(([name, value]) => ` ${name}="${value}"`)
      return `<${tag}${written.join('')}/>`
    })
    .join('')
}

/**
 * A drawing as a background, for lists of hundreds: an `<svg>` of its own is laid out, positioned and layered by
 * itself on every card, and costs a multiple. Its shapes take the colour as `currentColor`.
 */
export function svgPicture(shapes: string, color: keyof typeof COLORS, { width = 24 } = {}): string {
  const { dark, light } = COLORS[color]
  const style = `svg{color:${dark}}@media(prefers-color-scheme:light){svg{color:${light}}}`
  const size = `width="${width}" height="24" viewBox="0 0 ${width} 24"`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size}><style>${style}</style>${shapes}</svg>`
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`
}

/** A Lucide icon beside a quiet fact. */
export function iconPicture(icon: IconNode): string {
  const pen =
    'fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"'
  return svgPicture(`<g ${pen}>${shapesOf(icon)}</g>`, 'text-3')
}
