import { randomUUID } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type ContentLanguage, normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { AUTOMATION_CHANNELS } from '../../src/models/planning/automation.ts'
import { dayKey, validTimeZone, zonedParts } from '../../src/models/planning/time-zones.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { belongsToWorkspace, LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { secretMatches } from '../core/callers.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { CampaignBrief } from './campaign-product.ts'

// The first brand could once run a daily campaign: a worker outside this program asks for its hours, makes a post
// and tells how it went. Automations have taken its place; whoever still runs such a worker is served as before.

const BERLIN = 'Europe/Berlin'
/** The hours of the day, by the number of posts. */
const HOURS: Readonly<Record<number, number[]>> = { 2: [9, 16], 3: [10, 15, 20], 4: [9, 12, 16, 20] }
/** So far into its hour a post may still be begun. */
const LAST_MINUTE = 30

type Consent = { at: string; scope: string }

export type Campaign = {
  id: 'main'
  enabled: boolean
  keyword: string
  brand: string
  benefit: string
  language: string
  dailyCount: number
  hours: number[]
  timezone: string
  channels: string[]
  /** The account on each channel. Only the worker's set-up writes them. */
  targets: Record<string, string>
  automationId: string | null
  existingScheduleDecision: unknown
  consent?: Consent
  scheduleReviewRequired?: boolean
  executionAvailable?: boolean
  updatedAt?: string
} & JsonRecord

const DEFAULTS: Campaign = {
  id: 'main',
  enabled: false,
  keyword: '',
  brand: '',
  benefit: '',
  language: 'de',
  dailyCount: 2,
  hours: [9, 16],
  timezone: BERLIN,
  channels: ['instagram', 'tiktok'],
  targets: {},
  automationId: null,
  existingScheduleDecision: null,
}

const OPEN_STATES = ['claimed', 'rendering', 'publishing', 'uncertain'] as const
const REPORTED = ['rendering', 'publishing', 'uncertain', 'blocked', 'skipped', 'published'] as const

export type CampaignRun = {
  id: string
  token: string
  status: (typeof OPEN_STATES)[number] | (typeof REPORTED)[number]
  createdAt: string
  plan: Campaign
  events: { at: string; message: string }[]
  publicationId?: string
  draftId?: string
  sourceId?: string
  sourceJobId?: string
  sourceAssignedAt?: string
  updatedAt?: string
} & JsonRecord

/** A draft kept for one hour of one day. */
export type PostingSlot = {
  id: string
  workspaceId: string
  date: string
  hour: number
  draftId: string | null
  status: 'planned' | 'cleared'
  updatedAt: string
}

function validatePostingSlot(input: JsonRecord): Pick<PostingSlot, 'date' | 'hour'> {
  const date = textForm(input.date).trim()
  if (!/^\d{4}-\d{2}-\d{2}$/.test(date)) {
    throw new AppError('Datum muss im Format YYYY-MM-DD angegeben werden.')
  }
  const day = new Date(`${date}T12:00:00Z`)
  if (Number.isNaN(day.getTime()) || day.toISOString().slice(0, 10) !== date) {
    throw new AppError('Ungültiges Datum.')
  }
  const hour = Number(input.hour ?? Number.NaN)
  if (!isHour(hour)) throw new AppError('Stunde muss zwischen 0 und 23 liegen.')
  return { date, hour }
}

const isHour = (hour: number) => Number.isInteger(hour) && hour >= 0 && hour <= 23

export interface PlanningFields {
  hours: number[]
  timezone: string
  language: ContentLanguage
  channels: string[]
}

export function validatePlanningFields(input: JsonRecord): PlanningFields {
  const hours = listOf(input.hours).map(Number)
  if (hours.length < 1 || hours.length > 4 || new Set(hours).size !== hours.length || !hours.every(isHour)) {
    throw new AppError('Wähle 1 bis 4 unterschiedliche Stunden zwischen 0 und 23.')
  }
  const timezone = textForm(input.timezone).trim()
  if (!validTimeZone(timezone)) throw new AppError('Ungültige Zeitzone.')
  const language = normalizeContentLanguage(input.language)
  if (!language) throw new AppError('Diese Sprache wird nicht unterstützt.')
  const channels = [...new Set(listOf(input.channels).map(textForm))]
  const isKnown = (channel: string) => AUTOMATION_CHANNELS.some((known) => known === channel)
  if (channels.length === 0 || !channels.every(isKnown)) throw new AppError('Ungültige Planungskanäle.')
  return { hours: hours.sort((a, b) => a - b), timezone, language, channels }
}

function berlinDay(time: unknown): string {
  const instant = Date.parse(textForm(time))
  return Number.isNaN(instant) ? '' : dayKey(instant, BERLIN)
}

export function createCampaignAutopilot({
  store,
  now = Date.now,
}: {
  store: DocumentStore
  now?: () => number
}) {
  const time = () => new Date(now()).toISOString()
  const config = (): Campaign => ({ ...DEFAULTS, ...store.get<Campaign>('autopilot', 'main') })
  const save = (campaign: Campaign) => store.put('autopilot', { ...campaign, updatedAt: time() })
  const runs = () => store.list<CampaignRun>('autopilot-run')

  function authorized(id: string, token: unknown): CampaignRun {
    const run = store.get<CampaignRun>('autopilot-run', id)
    if (!run || !secretMatches(textForm(token), run.token)) throw new AppError('Auftrag nicht autorisiert.')
    return run
  }

  return {
    config,
    run: (id: string) => store.get<CampaignRun>('autopilot-run', id),

    state: () => ({
      config: config(),
      // The token belongs to the worker that has the run.
      runs: runs()
        .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
        .map(({ token: _token, ...run }) => run),
      requirements: [
        'Mac, lokaler Dienst und Chrome müssen verfügbar sein.',
        'Login oder Sicherheitsprüfung pausiert den Auftrag.',
        'Fehlende geeignete Quellen werden nicht durch erfundene Gewinner ersetzt.',
      ],
      generation: {
        textModel: 'configured provider',
        images: 'configured image provider; actual model recorded when available.',
      },
    }),

    save(input: JsonRecord): Campaign {
      const known = config()
      const count = Number(input.dailyCount)
      const keyword = textForm(input.keyword).trim()
      const hours = HOURS[count]
      if (!hours || !keyword) throw new AppError('Suchbegriff und 2 bis 4 Beiträge pro Tag wählen.')
      const enabled = input.enabled === true
      if (enabled && !(known.automationId && known.existingScheduleDecision)) {
        throw new AppError(
          'Der Zeitplan und die Abstimmung mit bestehenden Veröffentlichungen müssen zuerst eingerichtet werden.',
        )
      }
      if (enabled && input.autoPublishConsent !== true) {
        throw new AppError('Autonomes Veröffentlichen auf deinen verknüpften Konten ausdrücklich freigeben.')
      }
      const isFewer = count < known.dailyCount
      if (known.automationId && count !== known.dailyCount && (!isFewer || known.enabled || enabled)) {
        throw new AppError(
          'Die Anzahl gehört zum registrierten Zeitplan. Zum Ändern muss der Zeitplan angepasst werden.',
        )
      }
      const isOld = count === 2 && /four additional slots/i.test(known.consent?.scope ?? '')
      const scope = `Own adaptations and metadata in ${count} additional daily slots on both configured accounts, as revised by the user.`
      const consent = known.consent && (isFewer || isOld) ? { at: time(), scope } : known.consent
      const changes = { keyword: keyword.slice(0, 150), language: 'de', dailyCount: count, hours, enabled }
      return save({ ...known, ...changes, ...(consent ? { consent } : {}) })
    },

    /** Other times need the worker to be set up anew. */
    savePlan(fields: PlanningFields): Campaign {
      const known = config()
      const content = ({
        hours,
        timezone,
        language,
        channels,
      }: Omit<PlanningFields, 'language'> & { language: string }) =>
        JSON.stringify([hours.map(Number).sort((a, b) => a - b), timezone, language, [...channels].sort()])
      const isChanged = content(known) !== content(fields)
      return save({
        ...known,
        ...fields,
        ...(isChanged ? { enabled: false, scheduleReviewRequired: true } : {}),
        executionAvailable: !isChanged && known.enabled,
      })
    },

    assignDraft(workspaceId: string, input: JsonRecord): PostingSlot {
      const { date, hour } = validatePostingSlot(input)
      const draftId = input.draftId == null ? null : textForm(input.draftId)
      if (draftId && store.get('draft', draftId)?.trashedAt) {
        throw new AppError('Dieser Entwurf liegt im Papierkorb und kann nicht eingeplant werden.')
      }
      return store.put('posting-slot', {
        id: `${workspaceId}:${date}:${hour}`,
        workspaceId,
        date,
        hour,
        draftId,
        status: draftId ? 'planned' : 'cleared',
        updatedAt: time(),
      })
    },

    /** Hands out the post of this hour, once. */
    claim(): { run: CampaignRun | null; reason?: string } {
      const plan = config()
      const refuse = (reason: string) => ({ run: null, reason })
      const { keyword, brand, channels, targets, hours, dailyCount } = plan
      if (!plan.enabled) return refuse('paused')
      if (!keyword || !brand || channels.length === 0 || !channels.every((channel) => targets[channel])) {
        return refuse('not-configured')
      }
      if (!HOURS[dailyCount] || hours.length !== dailyCount) return refuse('schedule-mismatch')
      const { hour, minute } = zonedParts(now(), plan.timezone)
      if (!hours.includes(hour) || minute > LAST_MINUTE) return refuse('outside-slot')
      const today = dayKey(now(), plan.timezone)
      const id = `${today}-${hour}`
      const known = runs()
      if (known.some((run) => run.id === id)) return refuse('already-claimed')
      if (known.filter(({ createdAt }) => berlinDay(createdAt) === today).length >= dailyCount) {
        return refuse('daily-cap')
      }
      if (known.some(({ status }) => OPEN_STATES.some((open) => open === status))) {
        return refuse('previous-run-unresolved')
      }
      const run = { id, token: randomUUID(), status: 'claimed' as const, createdAt: time(), plan, events: [] }
      return { run: store.put('autopilot-run', run) }
    },

    update(id: string, input: JsonRecord): CampaignRun {
      const run = authorized(id, input.token)
      if (run.status === 'published' || run.status === 'skipped') return run
      const status = REPORTED.find((known) => known === input.status)
      if (!status) throw new AppError('Ungültiger Status.')
      const kept = (name: 'publicationId' | 'draftId' | 'sourceId') => textForm(input[name]) || run[name]
      const publicationId = kept('publicationId')
      if (status === 'published') {
        const publication = store.get<StoredPublication>('publication', publicationId ?? '')
        const { instagram, tiktok } = publication?.channels ?? {}
        const isOut = [publication, instagram, tiktok].every((part) => part?.status === 'published')
        if (!isOut) throw new AppError('Beide Plattformbestätigungen fehlen.')
      }
      return store.put('autopilot-run', {
        ...run,
        status,
        publicationId,
        draftId: kept('draftId'),
        sourceId: kept('sourceId'),
        updatedAt: time(),
        events: [...run.events, { at: time(), message: textForm(input.message).slice(0, 1000) }],
      })
    },

    /** The strongest post that was found today, for a slideshow of one's own. */
    chooseSource(id: string, input: JsonRecord) {
      const run = authorized(id, input.token)
      const day = berlinDay(run.createdAt)
      // What other brands have searched for is theirs.
      const own = store.list('job').filter((job) => belongsToWorkspace(job, LEGACY_WORKSPACE_ID))
      const eligible = own.filter(({ status, keyword, completedAt, updatedAt, createdAt }) => {
        const isDone = status === 'done' || status === 'completed'
        return (
          isDone && keyword === run.plan.keyword && berlinDay(completedAt || updatedAt || createdAt) === day
        )
      })
      const none = { run, source: null, reason: 'no-qualified-source' }
      if (!eligible.some((job) => job.id === textForm(input.jobId))) return none
      const jobOf = (post: JsonRecord) => textForm(recordOf(post.raw).researchJobId || post.researchJobId)
      const isEligible = (post: JsonRecord) => eligible.some((job) => job.id === jobOf(post))
      if (run.sourceId) {
        const source = store.get('post', run.sourceId)
        return source && isEligible(source) ? { run, source, reason: 'already-assigned' } : none
      }
      const used = new Set(
        runs().flatMap((other) => (berlinDay(other.createdAt) === day ? (other.sourceId ?? []) : [])),
      )
      const filesOf = (post: JsonRecord) =>
        listOf(post.files).filter((file) => /^\/media\/[\w.-]+$/.test(textForm(recordOf(file).url)))
      const rank = (post: JsonRecord) =>
        [post.views, post.likes, post.shares].map((count) => (typeof count === 'number' ? count : -1))
      const [source] = store
        .list('post')
        .filter((post) => isEligible(post) && !used.has(textForm(post.id)))
        .filter((post) => textForm(post.url).includes('/photo/') && typeof post.views === 'number')
        .filter((post) => filesOf(post).length >= 2 && filesOf(post).length <= 10)
        .filter((post) => berlinDay(post.observedAt) === day)
        .sort((a, b) => {
          const [ours, theirs] = [rank(a), rank(b)]
          const difference = ours.findIndex((count, index) => count !== theirs[index])
          if (difference >= 0) return theirs[difference]! - ours[difference]!
          return textForm(a.id) < textForm(b.id) ? -1 : 1
        })
      if (!source) return none
      const assigned = store.put('autopilot-run', {
        ...run,
        sourceId: textForm(source.id),
        sourceJobId: jobOf(source),
        sourceAssignedAt: time(),
        updatedAt: time(),
      })
      return { run: assigned, source, reason: 'assigned' }
    },

    configureCampaign(
      brief: CampaignBrief,
      { product, website, asked }: { product: string; website: unknown; asked: Campaign },
    ): Campaign {
      const known = config()
      const isPausedSince = !known.enabled && known.updatedAt !== asked.updatedAt
      if (!known.automationId || !known.existingScheduleDecision) {
        throw new AppError('Registrierter Zeitplan und Freigabe für beide Konten erforderlich.')
      }
      const scope =
        'Own adaptations of this product, including platform-specific metadata, auto-published in two additional daily slots on both configured accounts.'
      return save({
        ...known,
        ...brief,
        product,
        websiteEvidence: website,
        language: 'de',
        ...(!isPausedSince && { enabled: true, consent: { at: time(), scope } }),
      })
    },
  }
}

export type CampaignAutopilot = ReturnType<typeof createCampaignAutopilot>
