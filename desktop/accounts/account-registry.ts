import { randomUUID } from 'node:crypto'
import type { AccountPlatform, AccountProfile, WarmupRecord } from '../../src/models/bridge/account-types.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { readJson, saveJson, setAside } from '../files/saved-json.ts'
import { ACCOUNT_PARTITIONS, normalizeHandle, profilePartition, validPlatform } from './account-platforms.ts'
import { applyWarmupUpdate, publicWarmup } from './warmup-plan.ts'

const HANDLE = /^[a-z0-9_.]{1,50}$/
const BRAND = /^[A-Za-z0-9_-]{1,100}$/
const LABEL_LENGTH = 80

interface StoredProfile {
  id: string
  /** Missing in the earliest records, which belong to the first brand. */
  workspaceId?: string
  platform: AccountPlatform
  expectedHandle: string | null
  partition: string
  legacy: boolean
  createdAt: string
  label?: string
  warmup?: WarmupRecord
}

interface RegistryOptions {
  filePath: string
  /** Whether a profile is in use and has to stay. */
  active?(id: string): boolean
  /** Whether the fixed partition of an early version still holds a login that has no profile. */
  hasLegacySession?(platform: AccountPlatform): boolean
  idFactory?(): string
  now?(): string
}

/** As long as the file can't be read every operation says so; only adding a profile begins a new one. */
export interface AccountRegistry {
  /** Of one brand, or of all. */
  list(request?: JsonRecord): Promise<AccountProfile[]>
  get(id: string): Promise<AccountProfile>
  add(request: JsonRecord): Promise<AccountProfile>
  remove(id: string): Promise<AccountProfile>
  /** From now on the profile belongs to this account. */
  adopt(id: string, handle: unknown): Promise<AccountProfile>
  updateWarmup(id: string, update: JsonRecord): Promise<AccountProfile>
}

/**
 * Which brand publishes with which accounts, and where each login lives. The logins themselves are in their browser
 * partitions alone.
 */
export function createAccountRegistry({
  filePath,
  active = () => false,
  hasLegacySession = () => false,
  idFactory = randomUUID,
  now = () => new Date().toISOString(),
}: RegistryOptions): AccountRegistry {
  let reading: Promise<StoredProfile[]> | undefined

  function keep(source: Promise<StoredProfile[]>): Promise<StoredProfile[]> {
    reading = source.catch((cause) => {
      // The next operation tries again: no change may replace the file unseen.
      reading = undefined
      throw new AppError('Konten konnten nicht geladen werden.', { cause })
    })
    return reading
  }

  async function save(all: StoredProfile[]): Promise<void> {
    try {
      await saveJson(filePath, { version: 1, profiles: all })
    } catch (error) {
      // What could not be saved is not in force either.
      reading = undefined
      throw error
    }
  }

  async function open(): Promise<StoredProfile[]> {
    const all = await (reading ?? keep(readProfiles(filePath)))
    const orphans = (['instagram', 'tiktok'] as const).filter(
      (platform) =>
        !all.some((profile) => profile.legacy && profile.platform === platform) && hasLegacySession(platform),
    )
    for (const platform of orphans) {
      const partition = ACCOUNT_PARTITIONS[platform]
      const created = { id: idFactory(), createdAt: now(), legacy: true }
      all.push({ ...created, platform, partition, expectedHandle: null })
    }
    if (orphans.length > 0) await save(all)
    return all
  }

  /** Whoever adds an account gives up on a file that makes no sense. It is kept beside the new one. */
  async function openToAdd(): Promise<StoredProfile[]> {
    try {
      return await open()
    } catch (error) {
      if (!(error instanceof AppError && error.cause instanceof SyntaxError)) throw error
      // Accounts that are added at the same moment share the new list.
      return reading ? openToAdd() : keep(setAside(filePath).then(() => []))
    }
  }

  async function find(id: string): Promise<{ all: StoredProfile[]; profile: StoredProfile }> {
    const all = await open()
    const profile = all.find((known) => known.id === id)
    if (!profile) throw new AppError('Kontoprofil nicht gefunden.', { code: 'account-missing' })
    return { all, profile }
  }

  function returned({ warmup, label, ...profile }: StoredProfile): AccountProfile {
    return {
      ...profile,
      workspaceId: brandOf(profile),
      expectedHandle: normalizeHandle(profile.expectedHandle),
      legacy: Boolean(profile.legacy),
      ...(label ? { label } : {}),
      ...(warmup ? { warmup: publicWarmup(warmup, now()) } : {}),
    }
  }

  return {
    async list({ workspaceId } = {}) {
      const all = await open()
      return all.filter((profile) => !workspaceId || brandOf(profile) === workspaceId).map(returned)
    },

    async get(id) {
      return returned((await find(id)).profile)
    },

    async add({ platform, expectedHandle, label, workspaceId = 'main' }) {
      if (!validPlatform(platform)) throw new Error('Nicht unterstützte Plattform.')
      const handle = normalizeHandle(expectedHandle)
      if (handle && !HANDLE.test(handle)) throw new Error('Ungültiger Konto-Handle.')
      const brand = textForm(workspaceId)
      if (!BRAND.test(brand)) throw new Error('Ungültige Marke.')
      const id = idFactory()
      const name = clipText(textForm(label), LABEL_LENGTH)
      const profile: StoredProfile = {
        id,
        workspaceId: brand,
        platform,
        expectedHandle: handle,
        partition: profilePartition(platform, id),
        legacy: false,
        createdAt: now(),
        ...(name ? { label: name } : {}),
      }
      const all = await openToAdd()
      all.push(profile)
      await save(all)
      return returned(profile)
    },

    async remove(id) {
      const { all, profile } = await find(id)
      if (profile.legacy) throw new Error('Das ursprüngliche Kontoprofil kann nicht entfernt werden.')
      if (active(id)) throw new Error('Das Kontoprofil wird gerade verwendet.')
      all.splice(all.indexOf(profile), 1)
      await save(all)
      return returned(profile)
    },

    async adopt(id, wanted) {
      const handle = normalizeHandle(wanted)
      if (!HANDLE.test(handle)) throw new Error('Ungültiger Konto-Handle.')
      const { all, profile } = await find(id)
      profile.expectedHandle = handle
      await save(all)
      return returned(profile)
    },

    async updateWarmup(id, update) {
      const { all, profile } = await find(id)
      if (profile.platform !== 'tiktok') throw new Error('Das Aufwärmen gibt es nur für TikTok.')
      const warmup = applyWarmupUpdate(profile.warmup, update, now())
      if (warmup) profile.warmup = warmup
      else delete profile.warmup
      await save(all)
      return returned(profile)
    },
  }
}

const brandOf = ({ workspaceId }: Pick<StoredProfile, 'workspaceId'>) => workspaceId || 'main'

async function readProfiles(file: string): Promise<StoredProfile[]> {
  const stored = await readJson(file)
  if (stored === undefined) return []
  const profiles = isRecord(stored) ? stored.profiles : undefined
  if (!Array.isArray(profiles)) throw new SyntaxError('The file holds no profiles.')
  // Written by this program alone, so each record is taken as it stands.
  return profiles.filter(isRecord) as unknown as StoredProfile[]
}
