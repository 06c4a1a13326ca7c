import { type ChildNode, type Document, DomHandler, type Element, isComment, isTag, isText } from 'domhandler'
import { Parser } from 'htmlparser2'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { normalizeHex } from './site-colors.ts'
import { tidyText } from './tidy-text.ts'

export type LogoKind =
  'manifest' | 'apple-touch-icon' | 'svg-icon' | 'logo-svg' | 'logo-img' | 'icon' | 'og-image' | 'favicon'

/** A picture that may be the brand's logo. */
export interface LogoCandidate {
  url: string
  kind: LogoKind
  /** The shorter side in pixels as declared; 0 when unknown. */
  size: number
}

/** What a page says about whose it is. Texts are empty where it says nothing. */
export interface PageFacts {
  url: string
  lang: string
  title: string
  description: string
  siteName: string
  ogTitle: string
  colors: string[]
  manifest: string | null
  icons: LogoCandidate[]
  /** The source of a logo drawn right in the page. */
  inlineSvg: string | null
  headings: string[]
  text: string
  /** Pages of the same site that tell more about the brand. */
  pages: string[]
}

const SCALABLE_SIZE = 512
export const MAX_SVG_LENGTH = 150_000

const socialIcon =
  /tiktok|instagram|youtube|facebook|twitter|linkedin|pinterest|github|whatsapp|threads|app-?store|google-?play|lucide/
const aboutPath =
  /\/(?:about|about-us|ueber-uns|uber-uns|ueber|company|unternehmen|wir|team|story|mission)(?:[/.?#-]|$)/i
const productPath =
  /\/(?:product|products|produkt|produkte|features|funktionen|app|leistungen|services|how-it-works|so-funktionierts|pricing|preise)(?:[/.?#]|$)/i
const brandVariable =
  /--(?:brand|primary|accent|color-primary|color-brand|main-color|theme)[\w-]{0,60}\s{0,9}:\s{0,9}(#[0-9a-f]{3,8}\b|rgba?\([^)]{0,60}\))/gi

const unreadElements = ['script', 'style', 'noscript', 'svg', 'template']
const logoWrappers = ['a', 'div', 'span', 'header', 'figure', 'i', 'picture']

const chunkLength = 16_384
/** Browsers show no deeper nesting either, and the parser's time grows with its square. */
const maxDepth = 1000

class PageBuilder extends DomHandler {
  depth = 0

  override onopentag(name: string, attributes: Record<string, string>): void {
    this.depth++
    super.onopentag(name, attributes)
  }

  override onclosetag(): void {
    this.depth--
    super.onclosetag()
  }
}

function parseHtml(html: string): Document {
  const page = new PageBuilder(undefined, { withStartIndices: true, withEndIndices: true })
  const parser = new Parser(page)
  for (let at = 0; at < html.length && page.depth <= maxDepth; at += chunkLength) {
    parser.write(html.slice(at, at + chunkLength))
  }
  parser.end()
  return page.root
}

/** Everything below a node in reading order, without recursion: pages nest as deep as they like. */
function* nodesBelow(root: Document | Element, leaves: readonly string[] = []): Generator<ChildNode> {
  const waiting = root.children.toReversed()
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    yield node
    if (isTag(node) && !leaves.includes(node.name)) waiting.push(...node.children.toReversed())
  }
}

/** What a visitor can read. */
function visibleText(root: Document | Element): string {
  const texts: string[] = []
  for (const node of nodesBelow(root, unreadElements)) if (isText(node)) texts.push(node.data)
  return texts.join(' ')
}

export function readPage(html: string, url: string): PageFacts {
  const document = parseHtml(html)
  const elements = [...nodesBelow(document)].filter(isTag)
  const named = (...names: string[]) => elements.filter(({ name }) => names.includes(name))
  const metas = readMetas(named('meta'))
  const meta = (...names: string[]) => names.map((name) => metas.get(name)).find(Boolean) ?? ''
  const shared = absoluteAddress(meta('og:image', 'og:image:url', 'twitter:image'), url)
  const [title] = named('title')
  const headings = named('h1', 'h2', 'h3').map((heading) => tidyText(visibleText(heading), 160))
  const colors = [meta('theme-color'), meta('msapplication-tilecolor'), ...styleColors(named('style'))]
  const icons = [
    ...named('link').flatMap((link) => linkedIcon(link.attribs, url)),
    ...named('img').flatMap((image) => logoImage(image.attribs, url)),
    ...(shared ? [{ url: shared, kind: 'og-image', size: 0 } as const] : []),
  ]
  return {
    url,
    lang: tidyText(named('html')[0]?.attribs.lang, 20).toLowerCase(),
    title: title ? tidyText(visibleText(title), 200) : '',
    description: meta('description', 'og:description', 'twitter:description'),
    siteName: meta('og:site_name', 'application-name', 'apple-mobile-web-app-title'),
    ogTitle: meta('og:title', 'twitter:title'),
    colors: [...new Set(colors.map(normalizeHex).filter((color) => color !== null))],
    manifest: manifestAddress(named('link'), url),
    icons: firstOfEach(icons),
    inlineSvg: drawnLogo(named('svg'), html),
    headings: [...new Set(headings.filter(Boolean))].slice(0, 12),
    text: tidyText(visibleText(document), 4000),
    pages: furtherPages(named('a'), new URL(url)),
  }
}

/** An HTTP or HTTPS address, or null for a link that leads to no file. */
function absoluteAddress(link: unknown, base: string): string | null {
  const text = textForm(link).trim()
  if (!text || /^(?:data:|#)/i.test(text) || !URL.canParse(text, base)) return null
  const { href, protocol } = new URL(text, base)
  return protocol === 'https:' || protocol === 'http:' ? href : null
}

/** The largest of the declared sizes, each by its shorter side. */
function largestSize(sizes: unknown): number {
  const text = textForm(sizes)
  if (/any/i.test(text)) return SCALABLE_SIZE
  const declared = Array.from(text.matchAll(/(\d{1,5})x(\d{1,5})/gi), ([, width, height]) =>
    Math.min(Number(width), Number(height)),
  )
  return Math.max(0, ...declared)
}

export function firstOfEach(candidates: readonly LogoCandidate[]): LogoCandidate[] {
  const byAddress = new Map<string, LogoCandidate>()
  for (const candidate of candidates) {
    if (!byAddress.has(candidate.url)) byAddress.set(candidate.url, candidate)
  }
  return [...byAddress.values()]
}

type Attributes = Element['attribs']

function readMetas(metas: readonly Element[]): Map<string, string> {
  const found = new Map<string, string>()
  for (const { attribs } of metas) {
    const { property, name, itemprop, content } = attribs
    const key = (property || name || itemprop || '').toLowerCase()
    if (key && content !== undefined && !found.has(key)) found.set(key, tidyText(content, 600))
  }
  return found
}

function relationsOf({ rel = '' }: Attributes): string[] {
  return rel.toLowerCase().split(/\s+/)
}

function manifestAddress(links: readonly Element[], base: string): string | null {
  const addresses = links
    .filter(({ attribs }) => relationsOf(attribs).includes('manifest'))
    .map(({ attribs }) => absoluteAddress(attribs.href, base))
  return addresses.find(Boolean) ?? null
}

function linkedIcon(link: Attributes, base: string): LogoCandidate[] {
  const url = absoluteAddress(link.href, base)
  const relations = relationsOf(link)
  if (!url || relations.includes('manifest') || relations.includes('mask-icon')) return []
  if (relations.some((relation) => /^apple-touch-icon(?:-precomposed)?$/.test(relation))) {
    return [{ url, kind: 'apple-touch-icon', size: largestSize(link.sizes) || 180 }]
  }
  if (!relations.includes('icon')) return []
  const isDrawing = /svg/i.test(link.type ?? '') || /\.svg$/i.test(new URL(url).pathname)
  return isDrawing
    ? [{ url, kind: 'svg-icon', size: SCALABLE_SIZE }]
    : [{ url: enlarged(url), kind: 'icon', size: largestSize(link.sizes) }]
}

/** Shops have their icon made as small as a tab shows it, by its address: on a slide, it would be a blur. */
function enlarged(icon: string): string {
  const { hostname, pathname } = new URL(icon)
  if (hostname !== 'cdn.shopify.com' && !pathname.startsWith('/cdn/shop/')) return icon
  return icon
    .replace(/_32x32(?=\.\w+(?:\?|$))/, '_512x512')
    .replace(/(?<=[?&](?:width|height)=)32(?=&|$)/g, '512')
}

function namesLogo(hints: readonly (string | undefined)[]): boolean {
  const text = hints.join(' ').toLowerCase()
  return text.includes('logo') && !socialIcon.test(text)
}

function logoImage(image: Attributes, base: string): LogoCandidate[] {
  const { src, alt, id, srcset, width, height, class: names, 'data-src': lazy } = image
  if (!namesLogo([src, lazy, alt, names, id])) return []
  const isPicture = src && !/^\s*data:/i.test(src)
  const url = absoluteAddress(isPicture ? src : lazy || srcset?.trim().split(/[\s,]/)[0], base)
  const [across = 0, down = across] = [width, height].map(
    (side) => Number.parseInt(side ?? '', 10) || undefined,
  )
  return url ? [{ url, kind: 'logo-img', size: Math.min(across, down) }] : []
}

/** The first drawing that calls itself the logo, or stands right inside an element that does. */
function drawnLogo(drawings: readonly Element[], html: string): string | null {
  for (const drawing of drawings) {
    const { class: names, id, 'aria-label': label } = drawing.attribs
    const hints = [names, id, label, ...wrappersOf(drawing).flatMap(({ attribs }) => Object.values(attribs))]
    const source = html.slice(drawing.startIndex ?? 0, (drawing.endIndex ?? -1) + 1)
    if (namesLogo(hints) && source.length <= MAX_SVG_LENGTH) return source
  }
  return null
}

/** The one or two elements that open right before this one. */
function wrappersOf(element: Element): Element[] {
  const found: Element[] = []
  let inner = element
  while (found.length < 2) {
    const { parent } = inner
    if (!parent || !isTag(parent) || !logoWrappers.includes(parent.name) || !opensParent(inner)) break
    found.push(parent)
    inner = parent
  }
  return found
}

/** Looks back: from the front, thousands of drawings side by side would hold up the service. */
function opensParent({ prev }: Element): boolean {
  let before = prev
  while (before && isBlank(before)) before = before.prev
  return !before
}

function isBlank(node: ChildNode): boolean {
  return isComment(node) || (isText(node) && node.data.trim() === '')
}

function styleColors(styles: readonly Element[]): string[] {
  const source = styles.flatMap(({ children }) => children.filter(isText).map(({ data }) => data))
  return Array.from(source.join('\n').matchAll(brandVariable), ([, color]) => color ?? '')
}

/** An about page and a product page first, then whatever else tells about the brand. */
function furtherPages(anchors: readonly Element[], page: URL): string[] {
  const links = new Map<string, 'about' | 'product'>()
  for (const { attribs } of anchors) {
    const address = absoluteAddress(attribs.href, page.href)
    if (!address) continue
    const { origin, hostname, pathname } = new URL(address)
    if (hostname !== page.hostname || pathname === page.pathname || pathname === '/') continue
    const kind = aboutPath.test(pathname) ? 'about' : productPath.test(pathname) && 'product'
    if (kind && !links.has(origin + pathname)) links.set(origin + pathname, kind)
  }
  const all = [...links.keys()]
  const firstOf = (kind: string) => all.find((address) => links.get(address) === kind)
  const chosen = [firstOf('about'), firstOf('product'), ...all].filter((address) => address !== undefined)
  return [...new Set(chosen)].slice(0, 2)
}

export interface ManifestFacts {
  name: string
  icons: LogoCandidate[]
  colors: string[]
}

/** What the site's web manifest adds; nothing for a text that is none. */
export function readManifest(text: string, url: string): ManifestFacts {
  const manifest = parseJson(text)
  const icons = recordsOf(manifest.icons).flatMap((icon) => {
    const purposes = textForm(icon.purpose).toLowerCase().split(/\s+/).filter(Boolean)
    const address = absoluteAddress(icon.src, url)
    const isMask = purposes.length > 0 && purposes.every((purpose) => purpose === 'monochrome')
    if (!address || isMask) return []
    const size = largestSize(icon.sizes) || (/svg/i.test(textForm(icon.type)) ? SCALABLE_SIZE : 0)
    return [{ url: address, kind: 'manifest', size } as const]
  })
  const colors = [manifest.theme_color, manifest.background_color].map(normalizeHex)
  return {
    name: tidyText(manifest.name || manifest.short_name, 100),
    icons,
    colors: colors.filter((color) => color !== null),
  }
}

function parseJson(text: string): JsonRecord {
  try {
    const value: unknown = JSON.parse(text)
    return recordOf(value)
  } catch {
    return {}
  }
}
