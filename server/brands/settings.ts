import { randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Locale } from '../../src/locales/translate.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  brandContentLanguageSetting,
  type ContentLanguage,
  migrateContentLanguage,
  normalizeContentLanguage,
  resolveContentLanguage,
} from '../../src/models/language/content-language.ts'
import {
  isWorkspaceId,
  LEGACY_WORKSPACE_ID,
  normalizeWorkspaceId,
  ownBrandName,
  publicWorkspace,
  syncBrandNames,
  type Workspace,
  workspaceMetadata,
} from '../../src/models/workspace/workspaces.ts'
import type { CoreStore, DocumentStore } from '../core/document-store.ts'
import { requestLocale } from '../core/reply.ts'

export type GlobalSettings = JsonRecord & { id: 'main' }

/** Finds brands, and the language of what is written for them. */
export interface BrandSettings {
  /** Refuses the id of a brand that isn't there. */
  workspaceFor(id: unknown): Workspace
  /** The first brand leads, the others follow by name. */
  workspaceList(): Workspace[]
  globalSettings(): GlobalSettings
  /** Follows the interface language that requests name. */
  noteUiLocale(request: IncomingMessage): void
  /** Background work names no request and follows the language that was seen last. */
  requestUiLocale(request?: IncomingMessage | null): Locale
  contentLanguageFor(
    workspace: Partial<Workspace>,
    requested?: unknown,
    request?: IncomingMessage | null,
  ): ContentLanguage
  draftContentLanguage(draft: { language?: unknown; workspaceId?: string }): ContentLanguage
  /** What new texts of a draft call its brand, which may have been named since: nothing before that. */
  draftBrandName(draft: { workspaceId?: string }): string
}

interface BrandSettingsOptions {
  store: DocumentStore & Pick<CoreStore, 'putRow'>
  /** The interface language that the service was started with. */
  startLocale: Locale
  /** The AI choice to store in place of one that this build doesn't offer. */
  repairedAiChoice: (settings: JsonRecord) => JsonRecord
  now: () => string
}

export function createBrandSettings({
  store,
  startLocale,
  repairedAiChoice,
  now,
}: BrandSettingsOptions): BrandSettings {
  prepareGlobalDocuments({ store, startLocale, repairedAiChoice, now })
  const globalSettings = () => readGlobalSettings(store)

  let lastUiLocale = readLocale(globalSettings().lastUiLocale) ?? startLocale
  /** The language that is known to be written down; asked on every request. */
  let notedLocale: Locale | undefined

  function workspaceFor(id: unknown): Workspace {
    const workspace = store.get<Workspace>('workspace', normalizeWorkspaceId(id))
    if (!workspace) throw new AppError('Marke nicht gefunden.')
    // Older records lack it.
    return { ...workspace, benefit: workspace.benefit ?? '' }
  }

  const requestUiLocale = (request?: IncomingMessage | null) =>
    (request ? requestLocale(request) : undefined) ?? lastUiLocale

  const contentLanguageFor: BrandSettings['contentLanguageFor'] = (workspace, requested, request) => {
    const uiLocale = requestUiLocale(request)
    const setting = brandContentLanguageSetting(workspace, uiLocale)
    return resolveContentLanguage({ requested, setting, uiLocale })
  }

  return {
    workspaceFor,
    globalSettings,
    requestUiLocale,
    contentLanguageFor,

    workspaceList: () =>
      store
        .list<Workspace>('workspace')
        .map(publicWorkspace)
        .sort(
          (a, b) =>
            Number(b.id === LEGACY_WORKSPACE_ID) - Number(a.id === LEGACY_WORKSPACE_ID) ||
            a.name.localeCompare(b.name),
        ),

    noteUiLocale(request) {
      const locale = requestLocale(request)
      if (!locale || locale === notedLocale) return
      if (!globalSettings().contentLanguageMigration) migrateBrandLanguages(store, locale, now())
      const settings = globalSettings()
      // Told to nobody: a German and an English page would make each other read the state again, without end.
      if (settings.lastUiLocale !== locale) store.putRow('settings', { ...settings, lastUiLocale: locale })
      lastUiLocale = locale
      notedLocale = locale
    },

    draftContentLanguage: ({ language, workspaceId }) =>
      normalizeContentLanguage(language) ?? contentLanguageFor(workspaceFor(workspaceId)),

    draftBrandName: ({ workspaceId }) => ownBrandName(workspaceFor(workspaceId).brand),
  }
}

/** What must exist before the first request: global settings, the first brand and the research token. */
function prepareGlobalDocuments({ store, startLocale, repairedAiChoice, now }: BrandSettingsOptions): void {
  const settings = store.get<GlobalSettings>('settings', 'main')
  const kept = settings ?? { id: 'main', brand: '', benefit: '', accent: '#6239ff', language: startLocale }
  const { aiProvider, aiModel } = repairedAiChoice(kept)
  if (!settings || settings.aiProvider !== aiProvider || settings.aiModel !== aiModel) {
    store.put('settings', { ...kept, aiProvider, aiModel })
  }

  if (!store.get('workspace', LEGACY_WORKSPACE_ID)) {
    const campaign = store.get('autopilot', 'main') ?? {}
    const name = campaign.brand || kept.brand || (startLocale === 'en' ? 'My brand' : 'Meine Marke')
    const brand = {
      id: LEGACY_WORKSPACE_ID,
      name,
      brand: name,
      benefit: campaign.benefit || kept.benefit || '',
      contentLanguage: migrateContentLanguage(campaign.language ?? kept.language, startLocale),
    }
    store.put('workspace', workspaceMetadata(brand, null, { create: true, now: now() }))
  }
  bringLostBrandsBack(store, now())
  for (const stored of store.list<Workspace>('workspace')) {
    // A damaged brand starts over, so that its slideshows stay in reach.
    const workspace = textForm(stored.name).trim() ? stored : publicWorkspace(stored)
    const aligned = syncBrandNames(workspace) ?? workspace
    if (aligned !== stored) store.put('workspace', aligned)
  }

  if (!store.get('settings', 'bridge')?.token) {
    store.put('settings', { id: 'bridge', token: randomBytes(32).toString('hex') })
  }
}

/** Of a damaged library, a brand's slideshows and posts may have been rescued without their brand. */
function bringLostBrandsBack(store: DocumentStore, now: string): void {
  if (store.list('library-repair').length === 0) return
  const known = new Set(store.list('workspace').map(({ id }) => id))
  for (const { workspaceId, brand } of [...store.list('draft'), ...store.list('publication')]) {
    if (!isWorkspaceId(workspaceId) || known.has(workspaceId)) continue
    known.add(workspaceId)
    const name = textForm(brand).trim() || undefined
    store.put('workspace', workspaceMetadata({ id: workspaceId, name }, null, { create: true, now }))
  }
}

/** Once per library: brands from before the content language get the one they have been writing in. */
function migrateBrandLanguages(store: DocumentStore, uiLocale: Locale, at: string): void {
  store.transaction(() => {
    for (const workspace of store.list<Workspace>('workspace')) {
      if ('contentLanguage' in workspace) continue
      const contentLanguage = migrateContentLanguage(workspace.language, uiLocale)
      store.put('workspace', { ...workspace, contentLanguage })
    }
    const settings = readGlobalSettings(store)
    store.put('settings', { ...settings, contentLanguageMigration: { uiLocale, at } })
  })
}

function readGlobalSettings(store: DocumentStore): GlobalSettings {
  return store.get<GlobalSettings>('settings', 'main') ?? { id: 'main' }
}

function readLocale(value: unknown): Locale | undefined {
  return value === 'de' || value === 'en' ? value : undefined
}
