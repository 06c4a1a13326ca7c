import type { IconNode } from 'lucide'

/**
 * The page's text colours: a picture can't read its variables. Nor does it know the page's colour scheme everywhere:
 * Safari tells it the phone's, and a light phone would get dark marks on dark ground.
 */
const COLORS = { text: '#f2f2f2', 'text-3': '#909090' }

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
  const size = `width="${width}" height="24" viewBox="0 0 ${width} 24"`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size} color="${COLORS[color]}">${shapes}</svg>`
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`
}

/** A Lucide icon beside a quiet fact. */
export function iconPicture(icon: IconNode): string {
  const pen =
    'fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"'
  return svgPicture(`<g ${pen}>${shapesOf(icon)}</g>`, 'text-3')
}
