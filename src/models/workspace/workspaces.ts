import { AppError } from '../core/app-error.ts'
import { clipText } from '../core/clip-text.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { oneLine, textForm } from '../core/text.ts'
import { parseWebAddress } from '../core/web-address.ts'
import {
  CONTENT_LANGUAGE_AUTO,
  type ContentLanguage,
  type ContentLanguageSetting,
  normalizeContentLanguage,
  normalizeContentLanguageSetting,
} from '../language/content-language.ts'

/** The first brand. It always exists, and records without a brand belong to it. */
export const LEGACY_WORKSPACE_ID = 'main'
export const WORKSPACE_HEADER = 'X-Dividaro-Workspace'

const brandId = /^[a-z0-9][a-z0-9_-]{0,63}$/
const logoAddress = /^\/media\/[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}\.png$/
const placeholderNames = new Set([
  '',
  'meine marke',
  'my brand',
  'unbenannte marke',
  'untitled brand',
  'main',
  'workspace',
  'deine marke',
  'your brand',
  'eigene marke',
])

/** The accounts a brand publishes with: an account profile, for YouTube a channel id. */
export interface WorkspaceChannels {
  tiktok: string | null
  instagram: string | null
  youtube: string | null
}

export interface BrandProfile {
  website: string
  logo: string | null
  colors: string[]
  topics: string[]
  cta: string
}

/** A brand as it is stored. */
export interface Workspace extends BrandProfile {
  id: string
  /** Shown in the brand switcher. */
  name: string
  /** The brand's own name in its profile. */
  brand: string
  benefit: string
  /** The last explicit content language, for older readers. */
  language: ContentLanguage
  contentLanguage?: ContentLanguageSetting
  channels: WorkspaceChannels
  createdAt: string
  updatedAt: string
}

export function isWorkspaceId(value: unknown): value is string {
  return typeof value === 'string' && brandId.test(value)
}

export function normalizeWorkspaceId(value: unknown): string {
  const id = workspaceIdText(value)
  if (!brandId.test(id)) throw new AppError('Ungültige Marke.')
  return id
}

function workspaceIdText(value: unknown): string {
  const id = textForm(value).trim().toLowerCase()
  return id || LEGACY_WORKSPACE_ID
}

interface RequestWithHeaders {
  headers: Readonly<Record<string, string | string[] | undefined>>
}

/** The brand that a request names; whether it exists is for the caller to check. */
export function workspaceFromRequest(request: RequestWithHeaders, body?: unknown): string {
  const header = request.headers[WORKSPACE_HEADER.toLowerCase()]
  return normalizeWorkspaceId(header ?? (isRecord(body) ? body.workspaceId : undefined))
}

export function workspaceOf(document: object | null | undefined): string {
  return normalizeWorkspaceId(membership(document).workspaceId)
}

/**
 * A missing document counts as one of the first brand: check that it exists first. A document whose brand can't
 * be read belongs to nobody, so that it never hides the others of a list.
 */
export function belongsToWorkspace(document: object | null | undefined, workspaceId: unknown): boolean {
  const id = normalizeWorkspaceId(workspaceId)
  const own = membership(document)
  if (Array.isArray(own.workspaceIds)) return own.workspaceIds.includes(id)
  return workspaceIdText(own.workspaceId) === id
}

/** Shares a document, such as a captured post, with one more brand. */
export function addWorkspaceMembership<T extends object>(
  document: T,
  workspaceId: unknown,
): T & { workspaceIds: string[] } {
  const { workspaceIds } = membership(document)
  const previous = Array.isArray(workspaceIds) ? workspaceIds.map(String) : [workspaceOf(document)]
  const members = new Set([...previous, normalizeWorkspaceId(workspaceId)])
  return { ...document, workspaceIds: [...members].sort() }
}

function membership(document: object | null | undefined): { workspaceId?: unknown; workspaceIds?: unknown } {
  return document ?? {}
}

interface WorkspaceMetadataOptions {
  /** Allows a new id. */
  create?: boolean
  /** Makes the id of a new brand that names none. */
  newId?: () => string
  now?: string
}

/** Builds the brand that is stored from what a person sent and what is stored already. */
export function workspaceMetadata(
  input: JsonRecord,
  existing: Partial<Workspace> | null = null,
  { create = false, newId = () => '', now = new Date().toISOString() }: WorkspaceMetadataOptions = {},
): Workspace {
  const id = existing?.id ?? (create ? newWorkspaceId(input.id, newId) : normalizeWorkspaceId(input.id))
  if (!brandId.test(id)) throw new AppError('Ungültige Marken-ID.')
  if (existing && input.id !== undefined && input.id !== existing.id) {
    throw new AppError('Marken-IDs können nicht geändert werden.')
  }
  const defaultName = id === LEGACY_WORKSPACE_ID ? 'Main' : 'Workspace'
  const name = clipText(textForm(input.name ?? existing?.name ?? defaultName).trim(), 100)
  if (!name) throw new AppError('Ein Markenname ist erforderlich.')
  return {
    id,
    name,
    brand: clipText(textForm(input.brand ?? existing?.brand ?? (create ? name : '')), 100),
    benefit: clipText(textForm(input.benefit ?? existing?.benefit ?? ''), 1000),
    ...contentLanguageFields(input, existing, create),
    ...brandProfileFields(input, existing),
    channels: channelFields(input.channels, existing?.channels),
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
  }
}

function newWorkspaceId(value: unknown, newId: () => string): string {
  return value ? textForm(value).toLowerCase() : newId()
}

function channelFields(input: unknown, existing: WorkspaceChannels | undefined): WorkspaceChannels {
  const chosen: JsonRecord = { ...existing, ...recordOf(input) }
  const account = (value: unknown) => textForm(value) || null
  return {
    tiktok: account(chosen.tiktok),
    instagram: account(chosen.instagram),
    youtube: account(chosen.youtube),
  }
}

export function contentLanguageFields(
  input: JsonRecord,
  existing: Partial<Workspace> | null,
  create: boolean,
): Pick<Workspace, 'language' | 'contentLanguage'> {
  const setting = contentLanguageSetting(input, existing, create)
  const explicit = setting === CONTENT_LANGUAGE_AUTO ? undefined : setting
  return {
    language: explicit ?? normalizeContentLanguage(existing?.language) ?? 'de',
    ...(setting === undefined ? {} : { contentLanguage: setting }),
  }
}

function contentLanguageSetting(
  input: JsonRecord,
  existing: Partial<Workspace> | null,
  create: boolean,
): ContentLanguageSetting | undefined {
  if (input.contentLanguage !== undefined) return normalizeContentLanguageSetting(input.contentLanguage)
  // Older callers send only `language`: naming one is an explicit choice.
  const named = normalizeContentLanguage(input.language)
  if (named) return named
  if (existing?.contentLanguage !== undefined) {
    return normalizeContentLanguageSetting(existing.contentLanguage)
  }
  return create ? CONTENT_LANGUAGE_AUTO : undefined
}

export function brandProfileFields(input: JsonRecord, existing: Partial<Workspace> | null): BrandProfile {
  const field = (name: keyof BrandProfile) => (name in input ? input[name] : existing?.[name])
  return {
    website: brandWebsiteValue(field('website')),
    logo: brandLogoValue(field('logo')),
    colors: brandColorsValue(field('colors')),
    topics: brandTopicsValue(field('topics')),
    cta: clipText(oneLine(field('cta')), 100),
  }
}

export function brandWebsiteValue(value: unknown): string {
  const text = textForm(value).trim().slice(0, 300)
  const address = parseWebAddress(text)
  if (address?.protocol !== 'https:' || address.username || address.password) return ''
  // As people write it: "müller.de" is "xn--mller-kva.de" to a parser, and would go onto slides like that.
  const host = /^https:\/\/([\p{L}\p{N}.-]+)(?![^/?#:])/iu.exec(text)?.[1] ?? address.hostname
  return address.href.replace(address.hostname, host.toLowerCase())
}

export function brandLogoValue(value: unknown): string | null {
  return typeof value === 'string' && logoAddress.test(value) ? value : null
}

export function brandColorsValue(value: unknown): string[] {
  if (!Array.isArray(value)) return []
  const colors = value.map((entry) => textForm(entry).trim().toLowerCase())
  return [...new Set(colors.filter((color) => /^#[0-9a-f]{6}$/.test(color)))].slice(0, 4)
}

export function brandTopicsValue(value: unknown): string[] {
  const entries = Array.isArray(value) ? value : textForm(value).split(/[\n\r,]/)
  const topics = new Map<string, string>()
  for (const entry of entries) {
    const topic = clipText(oneLine(entry), 60)
    const key = topic.toLowerCase()
    if (topic && !topics.has(key)) topics.set(key, topic)
  }
  return [...topics.values()].slice(0, 8)
}

export function isPlaceholderBrandName(value: unknown): boolean {
  return placeholderNames.has(textForm(value).trim().toLowerCase())
}

/** What posts may call a brand: nothing, as long as nobody has named it. */
export const ownBrandName = (value: unknown): string => (isPlaceholderBrandName(value) ? '' : textForm(value))

/**
 * The switcher shows `name`, the settings edit `brand`: keeps the two in step, and a real name wins over a
 * placeholder. Null when nothing changes.
 */
export function syncBrandNames<T extends Pick<Workspace, 'name' | 'brand'>>(
  workspace: T | null | undefined,
): T | null {
  if (!workspace) return null
  const name = textForm(workspace.name).trim()
  const brand = textForm(workspace.brand).trim()
  if (name === brand) return null
  if (isPlaceholderBrandName(name) && !isPlaceholderBrandName(brand)) {
    return { ...workspace, name: clipText(brand, 100) }
  }
  if (brand === '' && !isPlaceholderBrandName(name)) return { ...workspace, brand: clipText(name, 100) }
  return null
}

/** A stored brand as the interface sees it. */
export function publicWorkspace(value: Partial<Workspace>): Workspace {
  // A blank name is refused when it is sent; one that is stored must not hide every other brand.
  const { name, ...stored } = value
  const fresh = workspaceMetadata({ ...stored, ...(textForm(name).trim() ? { name } : {}) }, stored)
  return { ...fresh, updatedAt: value.updatedAt ?? value.createdAt ?? fresh.updatedAt }
}
