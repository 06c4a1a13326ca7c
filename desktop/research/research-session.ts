import type { WebContentsView } from 'electron'
import type { AccountProfile } from '../../src/models/bridge/account-types.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import type { PartsContext } from '../compose.ts'
import { RESEARCH_PARTITION } from '../window/main-window.ts'

const REQUEST_LIMIT_MS = 5000

interface ResearchOwner {
  workspaceId: string
  /** The account that was chosen for the brand, if any. */
  researchProfileId?: string
}

/** Where the brand is signed in for research: with its TikTok account, else in a place of its own. */
export function selectResearchSession(
  profiles: readonly AccountProfile[],
  { workspaceId, researchProfileId }: ResearchOwner,
): string {
  if (!/^[A-Za-z0-9_-]{1,100}$/.test(workspaceId)) throw new Error('Ungültige Marke für die Recherche.')
  const candidates = profiles.filter(
    (profile) => profile.platform === 'tiktok' && profile.workspaceId === workspaceId,
  )
  if (researchProfileId) {
    const chosen = candidates.find(({ id }) => id === researchProfileId)
    if (chosen) return chosen.partition
    throw new Error('Das TikTok-Konto dieser Marke fehlt. Bitte in Einstellungen → Kanäle auswählen.')
  }
  if (candidates.length > 1) {
    throw new Error('Bitte in Einstellungen → Kanäle ein TikTok-Konto für diese Marke auswählen.')
  }
  const ownPartition =
    workspaceId === 'main' ? RESEARCH_PARTITION : `persist:dividaro-2-research-${workspaceId}`
  return candidates[0]?.partition ?? ownPartition
}

/** Finds where the brand of a request is signed in, and leaves the research view where it is. */
export function createResearchPlaces({ parts, settings }: Pick<PartsContext, 'parts' | 'settings'>) {
  async function chosenAccount(brand: string): Promise<string | undefined> {
    const response = await fetch(`${settings.localOrigin}/api/workspaces`, {
      signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
    })
    const answer: unknown = response.ok ? await response.json() : undefined
    const workspaces = isRecord(answer) && Array.isArray(answer.workspaces) ? answer.workspaces : []
    return workspaces.find(({ id }) => id === brand)?.channels?.tiktok || undefined
  }

  return async ({ workspaceId, researchProfileId }: JsonRecord): Promise<string> => {
    const brand = String(workspaceId || 'main')
    const chosen = researchProfileId ? String(researchProfileId) : await chosenAccount(brand)
    const profiles = (await parts.accounts?.listAccountProfiles({ workspaceId: brand })) ?? []
    // A choice may outlive its account, as in a library that came without them. Then there is none to choose instead.
    const hasAccount = profiles.some(({ platform }) => platform === 'tiktok')
    return selectResearchSession(profiles, {
      workspaceId: brand,
      researchProfileId: hasAccount ? chosen : undefined,
    })
  }
}

/** Puts the research view where the brand of the request is signed in. */
export function createResearchSession(context: PartsContext) {
  const { parts, main } = context
  const placeOf = createResearchPlaces(context)
  return async (request: JsonRecord): Promise<WebContentsView> => {
    parts.accounts?.cancelAccountPreflight()
    return main.stack.changeResearchPartition(await placeOf(request))
  }
}
