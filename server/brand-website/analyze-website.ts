import { createHash } from 'node:crypto'
import { domainToUnicode } from 'node:url'
import { type Recovery, recoveryOf } from '../../src/models/ai/recovery.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { type ContentLanguage, normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { contentLanguageCheck, detectContentLanguage } from '../../src/models/language/detect-language.ts'
import { BENEFIT_NOTES } from '../../src/models/workspace/brand-benefit.ts'
import {
  type FetchLimits,
  isLocalHost,
  type PublicFetch,
  pageText,
  websiteAddress,
} from '../core/public-fetch.ts'
import { isAssetOf } from './asset-hosts.ts'
import { type BrandProfile, type ProfileRequest, validateBrandProfile } from './brand-profile-task.ts'
import { LOGO_WEIGHTS, type LogoImage, logoScore, MAX_LOGO_BYTES } from './logo-image.ts'
import { drawOutsideLogo } from './outside-logo.ts'
import {
  firstOfEach,
  type LogoCandidate,
  type LogoKind,
  type ManifestFacts,
  type PageFacts,
  readManifest,
  readPage,
} from './page-facts.ts'
import { distinctColors, isBrandColor } from './site-colors.ts'
import { stubBrandProfile } from './stub-brand-profile.ts'
import { tidyText } from './tidy-text.ts'

const messages = {
  invalid: 'Gib eine vollständige Website ein, zum Beispiel https://deinemarke.de.',
  insecure: 'Nur HTTPS-Websites können gelesen werden.',
  'not-public': 'Diese Adresse ist nicht öffentlich erreichbar.',
  unreachable: 'Die Website ist gerade nicht erreichbar.',
  'no-text': 'Auf der Website steht zu wenig lesbarer Text.',
}
const noLogo = 'Kein Logo gefunden. Der Anfangsbuchstabe bleibt.'

function websiteError(code: keyof typeof messages, cause?: unknown): AppError {
  return new AppError(messages[code], { status: 422, code, cause })
}

const pageLimits: FetchLimits = {
  accept: 'text/html,application/xhtml+xml',
  contentType: /^(?:text\/html|application\/xhtml\+xml)/i,
  maxBytes: 800_000,
  timeoutMs: 12_000,
}
const manifestLimits: FetchLimits = {
  accept: 'application/manifest+json,application/json',
  contentType: /^(?:application\/manifest\+json|application\/json|text\/plain)/i,
  maxBytes: 100_000,
  timeoutMs: 8000,
}
const imageLimits: FetchLimits = {
  accept: 'image/avif,image/webp,image/png,image/svg+xml,image/*;q=0.8',
  contentType: /^image\/(?:png|jpeg|jpg|webp|gif|avif|svg\+xml|x-icon|vnd\.microsoft\.icon)\b/i,
  maxBytes: MAX_LOGO_BYTES,
  timeoutMs: 8000,
}
const maxImages = 8
const imagesAtOnce = 3
const maxLogos = 4
const maxColors = 4
const fewestCharacters = 60

export interface AnalyzeWebsiteOptions {
  fetchPublic: PublicFetch
  /** Keeps a PNG and gives its address. */
  saveImage: (png: Buffer) => Promise<string>
  /** Asks the brand's AI to sum the page up. */
  askForProfile: (request: ProfileRequest) => Promise<unknown>
  now: () => string
}

/** Proposes the profile of a brand from its public website. Nothing of the brand changes. */
export async function analyzeWebsite(
  typed: unknown,
  { fetchPublic, saveImage, askForProfile, now }: AnalyzeWebsiteOptions,
): Promise<JsonRecord> {
  const address = readWebsiteInput(typed)
  const read = async (url: string) => {
    const page = await fetchPublic(url, pageLimits)
    return readPage(pageText(page), page.url)
  }
  const home = await read(address.href).catch((cause) => {
    throw websiteError(cause?.code === 'not-public' ? 'not-public' : 'unreachable', cause)
  })
  const others: PageFacts[] = []
  for (const url of home.pages) {
    const page = await read(url).catch(() => null)
    if (page) others.push(page)
  }
  const text = clipText([home.text, ...others.map((page) => clipText(page.text, 2500))].join(' '), 8000)
  if (text.length < fewestCharacters && !home.description) throw websiteError('no-text')

  const language = readLanguage(home.lang, `${home.description} ${text}`)
  const manifest = await fetchManifest(home, fetchPublic)
  const images = await fetchLogos(home, manifest, fetchPublic)
  const logos = []
  for (const { png, width, height, color, kind, source } of bestLogos(images)) {
    logos.push({ url: await saveImage(png), kind, width, height, source, color })
  }
  const colors = [...home.colors, ...manifest.colors, logos[0]?.color ?? '']
  const request: ProfileRequest = {
    language,
    url: home.url,
    title: home.title,
    siteName: home.siteName || manifest.name,
    description: home.description,
    headings: [...new Set([home, ...others].flatMap(({ headings }) => headings))].slice(0, 16),
    text,
  }
  const { profile, ...ai } = await writeProfile(request, askForProfile)
  const website = `https://${domainToUnicode(new URL(home.url).hostname)}${address.pathname}`
  return {
    website,
    language,
    proposal: {
      name:
        profile?.productName ||
        tidyText(manifest.name || home.siteName, 100) ||
        brandFromTitle(home.ogTitle) ||
        brandFromTitle(home.title),
      benefit: benefitText(profile?.description || tidyText(home.description, 300), profile, language),
      language,
      website,
      logo: logos[0]?.url ?? null,
      colors: distinctColors(colors.filter((color) => color && isBrandColor(color))).slice(0, maxColors),
      topics: profile?.topics ?? [],
      cta: profile?.cta ?? '',
    },
    logos,
    ai,
    notices: logos.length > 0 ? [] : [noLogo],
    analyzedAt: now(),
  }
}

/** People type `deinemarke.de`. */
export function readWebsiteInput(typed: unknown): URL {
  const text = tidyText(typed, 300)
  if (!text) throw websiteError('invalid')
  if (/^http:\/\//i.test(text)) throw websiteError('insecure')
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`
  try {
    return websiteAddress(address)
  } catch (cause) {
    if (!URL.canParse(address)) throw websiteError('invalid', cause)
    const { protocol, hostname } = new URL(address)
    if (protocol !== 'https:') throw websiteError('insecure', cause)
    throw websiteError(isLocalHost(hostname) ? 'not-public' : 'invalid', cause)
  }
}

const commonWords = {
  de: /(?<= )(?:und|der|die|das|mit|für|nicht|ist|dein|deine)(?= )/g,
  en: /(?<= )(?:and|the|with|for|not|is|your|you)(?= )/g,
}

function readLanguage(lang: string, text: string): ContentLanguage {
  const named = normalizeContentLanguage(lang) ?? normalizeContentLanguage(lang.slice(0, 2))
  // Sites are made from English templates, and many leave what these say.
  const isLeftOver = named === 'en' && !contentLanguageCheck(text, named).ok
  const known = (isLeftOver ? null : named) ?? detectContentLanguage(text)
  if (known) return known
  const words = ` ${text.slice(0, 4000).toLowerCase()} `
  const count = (pattern: RegExp) => words.match(pattern)?.length ?? 0
  return count(commonWords.de) > count(commonWords.en) ? 'de' : 'en'
}

async function fetchManifest(home: PageFacts, fetchPublic: PublicFetch): Promise<ManifestFacts> {
  try {
    if (home.manifest && isAssetOf(home.manifest, home.url)) {
      const { bytes, url } = await fetchPublic(home.manifest, manifestLimits)
      return readManifest(bytes.toString('utf8'), url)
    }
  } catch {
    // Sites do well without one.
  }
  return { name: '', icons: [], colors: [] }
}

interface FoundLogo extends LogoImage {
  kind: LogoKind
  source: string
}

/** The pictures that promise most; whatever can't be read is left out. */
async function fetchLogos(
  home: PageFacts,
  manifest: ManifestFacts,
  fetchPublic: PublicFetch,
): Promise<FoundLogo[]> {
  const found: FoundLogo[] = []
  if (home.inlineSvg) {
    const drawn = await drawOutsideLogo(Buffer.from(home.inlineSvg), 'image/svg+xml').catch(() => null)
    if (drawn) found.push({ ...drawn, kind: 'logo-svg', source: `${home.url}#inline-svg` })
  }
  const waiting = logoQueue(home, manifest).values()
  async function work(): Promise<void> {
    for (const { url, kind } of waiting) {
      try {
        const image = await fetchPublic(url, imageLimits)
        if (!isAssetOf(image.url, home.url)) continue
        found.push({ ...(await drawOutsideLogo(image.bytes, image.contentType)), kind, source: url })
      } catch {
        // The next one may do.
      }
    }
  }
  await Promise.all(Array.from({ length: imagesAtOnce }, work))
  return found
}

function logoQueue(home: PageFacts, manifest: ManifestFacts): LogoCandidate[] {
  const candidates = [...manifest.icons, ...home.icons]
  const has = (...kinds: LogoKind[]) => candidates.some(({ kind }) => kinds.includes(kind))
  const { origin } = new URL(home.url)
  const probes: LogoCandidate[] = []
  if (!has('apple-touch-icon')) {
    probes.push({ url: `${origin}/apple-touch-icon.png`, kind: 'apple-touch-icon', size: 180 })
  }
  if (!has('icon', 'svg-icon', 'manifest')) {
    probes.push({ url: `${origin}/favicon.ico`, kind: 'favicon', size: 32 })
  }
  const promise = ({ kind, size }: LogoCandidate) => LOGO_WEIGHTS[kind] + Math.min(size, 512) / 20
  return firstOfEach([...candidates, ...probes])
    .filter(({ url }) => isAssetOf(url, home.url))
    .sort((a, b) => promise(b) - promise(a))
    .slice(0, maxImages)
}

function bestLogos(images: readonly FoundLogo[]): FoundLogo[] {
  const byContent = new Map<string, FoundLogo>()
  for (const image of images) {
    const hash = createHash('sha256').update(image.png).digest('hex')
    if (!byContent.has(hash)) byContent.set(hash, image)
  }
  const score = ({ kind, sourceWidth, sourceHeight }: FoundLogo) => logoScore(kind, sourceWidth, sourceHeight)
  return [...byContent.values()].sort((a, b) => score(b) - score(a)).slice(0, maxLogos)
}

interface WrittenProfile {
  status: 'ok' | 'stub' | 'failed'
  message: string
  /** What helps against a failure. */
  recovery?: Recovery | null
  profile?: BrandProfile
}

/** The page's own facts are worth showing even when no AI answers. */
async function writeProfile(
  request: ProfileRequest,
  askForProfile: AnalyzeWebsiteOptions['askForProfile'],
): Promise<WrittenProfile> {
  if (process.env.RADAREZ_HOOK_LAB_STUB === '1') {
    return { status: 'stub', message: '', profile: stubBrandProfile(request, brandFromTitle(request.title)) }
  }
  try {
    return { status: 'ok', message: '', profile: validateBrandProfile(await askForProfile(request)) }
  } catch (error) {
    const message = tidyText(error instanceof Error ? error.message : error, 300)
    return { status: 'failed', message, recovery: recoveryOf(error) }
  }
}

const startPage = /^(?:home(?:page)?|start(?:seite)?|(?:herzlich )?willkommen|welcome)$/i

/** `Teehaus | Ruhe in jeder Tasse` names the brand first, `Startseite - Teehaus` doesn't. */
function brandFromTitle(title: string): string {
  const parts = tidyText(title, 200)
    .split(/\s[|—–:·•-]\s|\|/)
    .map((part) => part.trim())
    .filter((part) => part && !startPage.test(part))
  return clipText(parts.find((part) => part.length <= 40) ?? parts[0] ?? '', 100)
}

function benefitText(description: string, profile: BrandProfile | undefined, language: string): string {
  const [forWhom, how] = BENEFIT_NOTES[language === 'de' ? 'de' : 'en']
  const sentence = (label: string, text = '') => (text ? `${label}: ${text.replace(/\.+$/, '')}.` : '')
  const parts = [
    description && !/[.!?…]$/.test(description) ? `${description}.` : description,
    sentence(forWhom, profile?.audience),
    sentence(how, profile?.tone),
  ]
  return clipText(parts.filter(Boolean).join(' '), 1000)
}
