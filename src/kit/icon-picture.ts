import type { IconNode } from 'lucide'

/** --text-3 in both looks: a picture can't read the page's variables, but it knows the page's colour scheme. */
const STROKE = { dark: '#909090', light: '#606060' }

/**
 * An icon as a background, beside a quiet fact. In a long list it costs a fraction of what an `<svg>` of its own
 * does: that is laid out, positioned and layered by itself on every card.
 */
export function iconPicture(icon: IconNode): string {
  const shapes = icon.map(([tag, attributes]) => {
    const written = Object.entries(attributes).map(([name, value]) => ` ${name}="${value}"`)
    return `<${tag}${written.join('')}/>`
  })
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" viewBox="0 0 24 24" fill="none"\
 stroke-width="2" stroke-linecap="round" stroke-linejoin="round"><style>svg{stroke:${STROKE.dark}}\
@media(prefers-color-scheme:light){svg{stroke:${STROKE.light}}}</style>${shapes.join('')}</svg>`
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`
}
