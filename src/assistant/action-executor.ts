import { agentSurface, subscribeAgentSurfaces } from '../clients/agent-surfaces.ts'
import { askOnce } from '../clients/ask-once.ts'
import {
  type AutomationInput,
  automationInput,
  closingIn,
  createAutomation,
  pauseAutomation,
  resumeAutomation,
  runAutomation,
  updateAutomation,
} from '../clients/automations-client.ts'
import { findLostAccount } from '../clients/autopilot-accounts.ts'
import { requestAutopilotCheck, setAutomationAutopilot } from '../clients/autopilot-client.ts'
import { readDestinations } from '../clients/autopilot-destinations.ts'
import { topicsProblem } from '../clients/brand-profile.ts'
import { runsOnPhone } from '../clients/desktop-bridge.ts'
import { jsonRequest } from '../clients/json-request.ts'
import { madeOnce } from '../clients/made-once.ts'
import { readPublicationHistory } from '../clients/publication-history-client.ts'
import { readSchedule } from '../clients/schedule-client.ts'
import {
  type ActiveWorkspace,
  activeWorkspaceId,
  announceWorkspaceUpdate,
  roadToBrand,
} from '../clients/workspace-scope.ts'
import { tellCutOff } from '../kit/cut-off.ts'
import { isPhoneLayout } from '../kit/floating/media-queries.ts'
import { isOccupied, mayLeadOn } from '../kit/occupied.ts'
import { recoveryOf } from '../models/ai/recovery.ts'
import type { AssistantAction } from '../models/assistant/assistant-actions.ts'
import type { AppSurface, EditorSurface } from '../models/assistant/assistant-surfaces.ts'
import { isAsShown, isSameText } from '../models/assistant/describe-slide.ts'
import { wholeTopics } from '../models/assistant/shown-topics.ts'
import { AppError, messageOf } from '../models/core/app-error.ts'
import { deepEqual } from '../models/core/deep-values.ts'
import { type JsonRecord, listOf, recordOf, recordsOf } from '../models/core/json.ts'
import { foldText, textForm } from '../models/core/text.ts'
import { isUnreachable } from '../models/core/unreachable.ts'
import { isSupportedContentLanguage } from '../models/language/content-language.ts'
import {
  AUTOMATION_CHANNELS,
  type AutomationChannel,
  type AutopilotAccounts,
  autopilotActive,
  canPostByItself,
  MAX_PER_DAY,
  MAX_TOPICS,
} from '../models/planning/automation.ts'
import type { ListedAutomation } from '../models/planning/automation-views.ts'
import { autopilotPauseReason, autopilotRemedy } from '../models/planning/autopilot-state.ts'
import { DEFAULT_TIMES } from '../models/planning/posting-rhythm.ts'
import type { ListedPublication } from '../models/publishing/listed-publication.ts'
import { sentencesOf } from '../models/slide/slide-words.ts'
import { brandWebsiteValue } from '../models/workspace/workspaces.ts'
import type { ActionDone, ActionUi } from './action-ui.ts'
import { cursorToPage, moveAgentCursor } from './agent-cursor.ts'
import { createAsksFirst, knownBrand, rememberWritten, shownValues } from './asks-first.ts'
import {
  assistantAutomationInput,
  automationSettings,
  mayBegin,
  namedTemplates,
  ONLY_LISTED,
  refuseLongTopics,
  wholeWish,
} from './assistant-automation.ts'
import type { CardTexts, StoryboardChange, TriedAction } from './chat-messages.ts'
import { isForGoneSlides, withAddedSlide, withPresentNumbers, withRemovedSlide } from './meant-slides.ts'
import { writePostText } from './post-text.ts'
import { findAutomation, findUnchanged, postsThatStay, runResultsAction } from './results-actions.ts'

export interface ActionContext {
  workspaces: readonly ActiveWorkspace[]
  /** True when that brand is in front afterwards. */
  selectWorkspace(id: string): Promise<boolean>
  locale: 'de' | 'en'
  timezone: string
}

export type ActionResult = { type: string } & (
  | ({ ok: true } & ActionDone)
  | { ok: false; error: string; code?: 'image-limit' }
)

export type RunActions = (
  actions: readonly AssistantAction[],
  ui: ActionUi,
  /** What they were meant for, unless it is what the last question was about. */
  meant?: Pick<RunOptions, 'brand' | 'slideshow' | 'slideKeys' | 'isAgreed' | 'isAgain'>,
) => Promise<ActionResult[]>

const CHANNEL_NAMES: Record<AutomationChannel, string> = {
  tiktok: 'TikTok',
  instagram: 'Instagram',
  youtube: 'YouTube',
}
/** It is normally there within a second. */
const LONGEST_OPENING_MS = 15_000

/** The slideshow in the editor; null while there is none. */
export const openSlideshow = (): string | null => agentSurface('editor')?.slideshow() ?? null
export const openSlideKeys = (): readonly number[] => agentSurface('editor')?.slideKeys() ?? []

const ANOTHER_BRAND = 'Eine andere Marke ist offen.'
const STOPPED = 'Von dir gestoppt'
const ANOTHER_SLIDESHOW = 'Eine andere Slideshow ist offen.'
/** After these the editor shows another slideshow, or none yet. */
const leadsOn: ReadonlySet<string> = new Set(['brand.switch', 'slideshow.create', 'results.makeMore'])
/**
 * They ask an AI, or let one work later: nobody wants to pay for that after a stop. And the publishing panel would lie
 * over the chat, with slides that its person has just wanted otherwise.
 */
const endsWithStop: ReadonlySet<string> = new Set([
  'publish.open',
  'slideshow.create',
  'editor.rewrite',
  'automation.create',
  'automation.resume',
  'automation.run',
])

/** The automation would post to the brand's usual ones instead. */
function isForOtherChannels({ type, args }: AssistantAction): boolean {
  const named = type === 'automation.create' || type === 'automation.update' ? listOf(args.channels) : []
  return named.length > 0 && !AUTOMATION_CHANNELS.some((channel) => named.includes(channel))
}

/** A planned post of these slides may then wait for its owner. */
const changesSlides: ReadonlySet<string> = new Set([
  'editor.rewrite',
  'editor.setTexts',
  'editor.replaceImage',
  'editor.addSlide',
  'editor.removeSlide',
])

/** All others happen in the brand that is open. */
const namesBrand: ReadonlySet<string> = new Set(['brand.switch', 'brand.update', 'automation.create'])

interface RunOptions {
  ui: ActionUi
  context: ActionContext
  /** What they are for, unless one of them opens another. */
  brand?: string
  /** The one that was open when the user asked. */
  slideshow?: string | null
  /** Its slides then. */
  slideKeys?: readonly number[]
  isAgreed?: boolean
  /** Its person wants the same once more. */
  isAgain?: boolean
}

/** Models also name a brand as its person does, some as if it were to be called so. */
const withBrandId =
  ({ workspaces }: ActionContext) =>
  (wish: AssistantAction): AssistantAction => {
    const { workspaceId, brand, ...changes } = wish.args
    const isNamed = workspaceId || wish.type !== 'brand.update' || Object.keys(changes).length > 0
    const said = isNamed ? foldText(textForm(workspaceId || brand).trim()) : ''
    if (!said || workspaces.some(({ id }) => id === wish.args.workspaceId)) return wish
    const named = workspaces.filter(({ brand, name }) => foldText(brand || name) === said)
    const [meant, another] = named
    // Of several with one name, none is meant for sure, unless a change to the open one says its name as well.
    if (!meant || (another && named.some(({ id }) => id === activeWorkspaceId()))) return wish
    const id = another ? said : meant.id
    return { ...wish, args: { ...(workspaceId ? wish.args : changes), workspaceId: id } }
  }

/** Runs one action after the other. One that fails never stops those that follow. */
export async function runAgentActions(
  wishes: readonly AssistantAction[],
  {
    ui,
    context,
    brand = activeWorkspaceId(),
    slideshow = openSlideshow(),
    slideKeys = openSlideKeys(),
    isAgreed = false,
    isAgain = false,
  }: RunOptions,
): Promise<ActionResult[]> {
  const results: ActionResult[] = []
  const actions = wishes.map(withBrandId(context))
  /** The slides as the assistant counts them: those that it was shown, with the ones that it added itself. */
  let numbered = slideKeys
  const asNow = (action: AssistantAction) => {
    const present = openSlideKeys()
    const isForSlides = action.type.startsWith('editor.') && present.length > 0
    return isForSlides ? withPresentNumbers(action, numbered, present) : action
  }
  const isAllowed = createAsksFirst(actions, { ui, context, isAgain, asNow })
  const postingAgreed = new Set()
  let meant = slideshow
  /** The new slideshow that the following actions are for could not be made. */
  let isUnmade = false
  let isHoldTold = false
  /** Neither the user's own switch nor a failed one may let an action reach the wrong brand or slideshow. */
  const requirePlace = ({ type, args }: Pick<AssistantAction, 'type' | 'args'>) => {
    if (type === 'brand.switch') return
    if (activeWorkspaceId() !== brand) throw new AppError(ANOTHER_BRAND)
    const isForSlides = type.startsWith('editor.') || type === 'publish.open'
    if (isForSlides && isUnmade) throw new AppError('Die Slideshow wurde nicht erstellt.')
    if (!isForSlides) return
    const open = openSlideshow()
    // Outside the editor, the one that was open last would be published.
    const isLeft = meant && (open === null ? appSurface().isAnother(meant) : open !== meant)
    // Once its person is back there, another try reaches it.
    if (isLeft) throw new AppError(ANOTHER_SLIDESHOW, { details: { recovery: 'retry' } })
    // Models also name one that they were told of.
    if (args.draftId && appSurface().isAnother(args.draftId)) throw new AppError(ANOTHER_SLIDESHOW)
    // Else its question would be answered for nothing.
    if (type.startsWith('editor.')) editorSurface()
  }
  for (const [index, action] of actions.entries()) {
    const { type, args } = action
    const report = (text: string) => ui.step(index, { state: 'running', detail: text })
    let again: TriedAction | undefined
    if (leadsOn.has(type)) isUnmade = true
    try {
      if (type === 'brand.switch') brand = textForm(args.workspaceId)
      again = { action, brand, slideshow: meant, slideKeys: numbered }
      requirePlace(action)
      const named = context.workspaces.find(({ id }) => id === args.workspaceId)
      const isUnknown = !named && textForm(args.workspaceId) && args.workspaceId !== activeWorkspaceId()
      // The open one would get what was meant for another.
      if (isUnknown) throw new AppError('Diese Marke finde ich nicht.')
      if (named && named.id !== brand && !namesBrand.has(type)) throw new AppError(ANOTHER_BRAND)
      if (isForOtherChannels(action)) {
        throw new AppError('Automationen posten nur auf TikTok, Instagram und YouTube.')
      }
      if (isForGoneSlides(asNow(action))) {
        const isMissing = results.some((each) => !each.ok && each.type === 'editor.addSlide')
        throw isMissing ? new AppError('Die neue Slide dafür fehlt.') : changedMeanwhile()
      }
      // What its question would say may be out of reach, too.
      again = { action, brand, slideshow: openSlideshow() ?? meant, slideKeys: numbered }
      const mayRun = isAgreed || (await isAllowed({ type, args }))
      ui.step(index, { state: 'running' })
      requirePlace(action)
      if (ui.isStopped() && endsWithStop.has(type)) throw new AppError(STOPPED)
      // It would lie over the chat, with slides that look as if all had been done.
      if (type === 'publish.open' && results.some((each) => !each.ok && each.type.startsWith('editor.'))) {
        const text = 'Noch nicht geöffnet: Ein Schritt davor hat nicht geklappt.'
        throw new AppError(text, { details: { recovery: 'retry' } })
      }
      const before = openSlideKeys()
      const draftId = agentSurface('editor')?.snapshot().draftId
      const wish = asNow(action)
      if (isForGoneSlides(wish)) throw changedMeanwhile()
      again = {
        action: wish,
        brand,
        slideshow: openSlideshow() ?? meant,
        slideKeys: wish === action ? numbered : before,
        // Nobody waits for another question until something stops posting.
        isAgreed: type === 'automation.create' || type === 'automation.pause',
      }
      const {
        isDeclined,
        slideshow: saved,
        ...done
      }: ActionDone = mayRun
        ? await runAgentAction({ type, args: wish.args, ui, context, report, postingAgreed })
        : { text: ui.t('Nichts geändert.'), isDeclined: true }
      // On a phone, the editor's own notice lies behind the chat.
      if (changesSlides.has(type) && !isDeclined && !isHoldTold && (await isHeldUp(draftId))) {
        isHoldTold = true
        const held = 'Dein geplanter Beitrag zeigt noch die frühere Version. So geht er nicht raus.'
        done.text = [done.text, ui.t(held)].filter(Boolean).join(' · ')
      }
      if (leadsOn.has(type)) {
        isUnmade = false
        meant = saved ?? openSlideshow()
        numbered = openSlideKeys()
      } else if (type === 'editor.addSlide') {
        numbered = withAddedSlide(numbered, before, openSlideKeys(), args.position)
      } else if (type === 'editor.removeSlide' && !isDeclined) {
        numbered = withRemovedSlide(numbered, args.slide)
      }
      ui.step(index, { state: isDeclined ? 'declined' : 'done', detail: done.text, before: done.before })
      results.push({ type, ok: true, ...done })
    } catch (error) {
      const isEnded = error instanceof DOMException && error.name === 'AbortError'
      const message = error instanceof Error && !isEnded ? error.message : ''
      const isLimit = isImageLimit(error)
      const hint =
        'Tausche das Bild im Editor gegen ein Foto der Vorlage, von Pinterest oder ein eigenes – der Text bleibt.'
      const detail = ui.t(message || 'Das hat nicht geklappt.')
      const recovery = recoveryOf(error) ?? (isUnreachable(error) ? 'retry' : null)
      if (type === 'editor.addSlide') numbered = withAddedSlide(numbered, [], [], args.position)
      const isForMissing = isForGoneSlides(
        withPresentNumbers(
          action,
          numbered,
          numbered.filter((key) => key > 0),
        ),
      )
      ui.step(index, {
        state: 'failed',
        detail: isLimit ? `${detail} ${ui.t(hint)}` : detail,
        recovery,
        again: recovery && !isForMissing ? again : undefined,
      })
      results.push({ type, ok: false, error: message, ...(isLimit ? { code: 'image-limit' } : {}) })
    }
  }
  return results
}

function isImageLimit(error: unknown): boolean {
  const { code, message } = error instanceof AppError ? error : { code: '', message: String(error) }
  return code === 'image-limit' || /Bild-Limit|Bild-Guthaben|Bildanfragen|Bild-Anbieter nimmt/.test(message)
}

interface Run {
  type: AssistantAction['type']
  /** Written by a model: every value is checked by whoever uses it. */
  args: JsonRecord
  ui: ActionUi
  context: ActionContext
  report: (text: string) => void
  /** The automations that were allowed to post by themselves since the question. */
  postingAgreed: Set<unknown>
}

const done = (text = '', id?: string): ActionDone => (id ? { text, id } : { text })

async function runAgentAction(run: Run): Promise<ActionDone> {
  const { type, args, ui, report } = run
  const { t } = ui
  switch (type) {
    case 'navigate':
      await cursorToPage(textForm(args.page))
      await appSurface().navigate(args.page)
      return done()
    case 'brand.switch':
      return switchBrand(run)
    case 'brand.update':
      return updateBrand(run)
    case 'automation.create':
      return addAutomation(run)
    case 'automation.update': {
      const changed = await changeAutomation(run)
      if (args.paused !== false) return changed
      const { text } = await continueAutomation({ ...run, args: { id: changed.id } })
      return { ...changed, text: [changed.text, text].filter(Boolean).join(' · ') }
    }
    case 'automation.pause':
      return stopAutomation(run)
    case 'automation.resume':
      return continueAutomation(run)
    case 'automation.run': {
      const { id, topicsLeft } = await findAutomation(args.id)
      // It would be taken in, and only its card say why nothing comes of it.
      if (topicsLeft === 0) throw new AppError('Alle Themen wurden schon verwendet.')
      await runAutomation(id)
      return done(
        t(
          // Narrow windows have no list at the side.
          isPhoneLayout()
            ? 'Entwurf eingereiht · oben unter „Aktivität“ zu sehen.'
            : 'Entwurf eingereiht · links unter Aufträge zu sehen.',
        ),
      )
    }
    case 'slideshow.create': {
      report(t('Schreibe die Slides …'))
      const home = activeWorkspaceId()
      const created = await appSurface().createSlideshow(args)
      if (!('opened' in created)) rememberWritten(args)
      if ('savedId' in created) {
        const text = t('Deine neue Version ist fertig und unter Entwürfe gespeichert.')
        // The brand that is open by now has no such draft.
        const left = activeWorkspaceId() !== home && run.context.workspaces.find(({ id }) => id === home)
        return { text: left ? `${left.brand || left.name}: ${text}` : text, slideshow: created.savedId }
      }
      if ('draftId' in created) await opens(() => openSlideshow() === created.draftId)
      if (!('opened' in created)) return done(t('Slideshow ist offen.'))
      const before = created.before && ` ${t('Vorher stand dort: {text}', { text: created.before })}`
      return done(t('Idee im Creator eingetragen.') + before)
    }
    case 'discover.search': {
      await cursorToPage('discover')
      const { keyword: query } = await appSurface().discover(args.query)
      const queued = isPhoneLayout()
        ? '„{query}“ eingereiht · startet, sobald der Recherche-Browser frei ist. Oben unter „Aktivität“ siehst du, ob sie wartet oder läuft.'
        : '„{query}“ eingereiht · startet, sobald der Recherche-Browser frei ist. Links unter Aufträge siehst du, ob sie wartet oder läuft.'
      return done(t(queued, { query }))
    }
    case 'publish.open':
      await appSurface().openPublish()
      return done(t('Prüfe und sende selbst.'))
    case 'editor.rewrite':
      return rewriteTexts(run)
    case 'editor.setTexts':
    case 'editor.replaceImage':
    case 'editor.addSlide':
    case 'editor.removeSlide':
    case 'editor.goToSlide':
    case 'editor.setCaption':
      return editSlides(run)
    case 'storyboard.propose':
      return proposeStoryboard(run)
    default: {
      if (type === 'results.open' || type === 'results.sync') await cursorToPage('results')
      if (type === 'discover.fromWinner') await cursorToPage('discover')
      const results = runResultsAction({ type, args, ui, app: appSurface })
      if (!results) throw new AppError('Diese Aktion kenne ich nicht.')
      return results
    }
  }
}

function appSurface(): AppSurface {
  const surface = agentSurface('app')
  if (!surface) throw new AppError('Die App lädt noch. Versuch es gleich noch einmal.')
  return surface
}

function editorSurface(): EditorSurface {
  const surface = agentSurface('editor')
  // Many try again right from the AI settings, where the failure has led them.
  if (!surface)
    throw new AppError('Öffne zuerst eine Slideshow im Editor.', { details: { recovery: 'retry' } })
  return surface
}

async function switchBrand({ args, ui, context }: Run): Promise<ActionDone> {
  const brand = context.workspaces.find(({ id }) => id === args.workspaceId)
  if (!brand) throw new AppError('Diese Marke finde ich nicht.')
  const name = brand.brand || brand.name
  if (brand.id === activeWorkspaceId()) return done(ui.t('{brand} ist schon offen.', { brand: name }))
  if (!(await mayLeadOn())) {
    throw new AppError('Schließe zuerst den offenen Dialog.', { details: { recovery: 'retry' } })
  }
  const before = agentSurface('app')
  if (!(await context.selectWorkspace(brand.id))) {
    throw new AppError('Die Marke konnte nicht gewechselt werden.', { details: { recovery: 'retry' } })
  }
  await opens(() => Boolean(agentSurface('app')) && agentSurface('app') !== before)
  return done(name)
}

/** Later actions must reach what has just been opened, not what is leaving. */
function opens(isThere: () => boolean): Promise<void> {
  if (isThere()) return Promise.resolve()
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      unsubscribe()
      reject(new AppError('Die App lädt noch. Versuch es gleich noch einmal.'))
    }, LONGEST_OPENING_MS)
    const unsubscribe = subscribeAgentSurfaces(() => {
      if (!isThere()) return
      clearTimeout(timer)
      unsubscribe()
      resolve()
    })
  })
}

/** Of longer ones, the service keeps the beginning. */
const BRAND_TEXT_LENGTHS = { brand: 100, benefit: 1000, cta: 100 }
const BRAND_FIELDS = ['brand', 'benefit', 'website', 'topics', 'cta', 'contentLanguage']

async function updateBrand({ args, ui, context }: Run): Promise<ActionDone> {
  const id = textForm(args.workspaceId) || activeWorkspaceId()
  // The service takes an unknown one for a new brand.
  const known = context.workspaces.find((brand) => brand.id === id)
  if (!known && id !== activeWorkspaceId()) throw new AppError('Diese Marke finde ich nicht.')
  // The service would take the name of a language for none.
  const isLanguage = args.contentLanguage === 'auto' || isSupportedContentLanguage(args.contentLanguage)
  const fields = BRAND_FIELDS.filter((field) => field in args && (isLanguage || field !== 'contentLanguage'))
  if (fields.length === 0) throw new AppError('Keine Änderung an der Marke erkannt.')
  const problem = topicsProblem(args.topics)
  if (problem) throw new AppError(problem)
  const changes = Object.fromEntries(fields.map((field) => [field, args[field]]))
  const website = textForm(args.website).trim()
  // People name it without, and a brand keeps no other.
  if (website) changes.website = website.replace(/^(?:https?:\/\/)?/i, 'https://')
  // The service would empty it. Browsers take a blank for a part of the name.
  if (website && (/\s/.test(website) || !brandWebsiteValue(changes.website))) {
    throw new AppError('Gib eine vollständige Website ein, zum Beispiel https://deinemarke.de.')
  }
  const stood = knownBrand(id, context)
  announceWorkspaceUpdate(await jsonRequest('/api/workspaces', { id, ...changes }, id))
  for (const [field, length] of Object.entries(BRAND_TEXT_LENGTHS)) {
    if (textForm(args[field]).trim().length > length) tellCutOff(length)
  }
  const before = Object.fromEntries(fields.map((field) => [field, stood[field]]))
  const [earlier, present] = [before, changes].map((values) =>
    shownValues(values, { t: ui.t, locale: context.locale, emptied: '—' }),
  )
  // Many models also name what stays.
  const changed = present!.filter((value) => !earlier!.some((old) => deepEqual(old, value)))
  if (changed.length === 0) return done(ui.t('Nichts geändert.'))
  return done(
    changed.map(({ label }) => ui.t(label)).join(', ') + replacedText(before, changes, { ui, context }),
  )
}

/** What others took the place of, in the words of its settings. No undo brings it back. */
function replacedText(before: JsonRecord, after: JsonRecord, { ui, context }: Pick<Run, 'ui' | 'context'>) {
  const shown = (values: JsonRecord) =>
    shownValues(values, { t: ui.t, locale: context.locale }).map(
      ({ label, text }) => `${ui.t(label)}: ${text}`,
    )
  const kept = shown(after)
  const text = shown(before)
    .filter((value) => !kept.includes(value))
    .join(' · ')
  return text && ` · ${ui.t('Vorher stand dort: {text}', { text })}`
}

const namesOf = (channels: readonly AutomationChannel[]) => channels.map((channel) => CHANNEL_NAMES[channel])

/** When the brand posts to these channels. */
async function postingTimes(channels: readonly AutomationChannel[], brandId: string) {
  const { rhythms } = await readSchedule(brandId)
  const own = recordsOf(rhythms).filter(
    ({ channel, enabled }) => enabled !== false && channels.some((each) => each === channel),
  )
  return {
    times: [...new Set(own.flatMap(({ times }) => listOf(times).map(textForm)))].sort(),
    weekdays: own.flatMap(({ weekdays }) => listOf(weekdays).map(Number)),
  }
}

/**
 * At times or on days at which the brand never posts, an automation that follows it would have no post. It then gets its
 * own, at the times and on the days that it has so far where no others are known.
 */
async function scheduleFor(
  { schedule, channels }: AutomationInput,
  brandId: string,
  soFar: { times: readonly string[]; weekdays: readonly number[] } = { times: [], weekdays: [] },
): Promise<AutomationInput['schedule']> {
  const { source, times, weekdays } = schedule
  if (source !== 'rhythm') return schedule
  const known = await postingTimes(channels, brandId)
  const isKnown = known.times.length > 0 && times.every((time) => known.times.includes(time))
  if (isKnown && weekdays.every((day) => known.weekdays.includes(day))) return schedule
  const usual =
    [known.times.slice(0, MAX_PER_DAY), soFar.times].find((each) => each.length > 0) ?? DEFAULT_TIMES
  return {
    ...schedule,
    times: times.length > 0 ? times : [...usual],
    weekdays: [weekdays, [...soFar.weekdays]].find((days) => days.length > 0) ?? [0, 1, 2, 3, 4, 5, 6],
    source: 'own',
  }
}

interface Posting extends Pick<AutomationInput, 'name' | 'channels' | 'topics' | 'look' | 'images' | 'cta'> {
  schedule: Pick<AutomationInput['schedule'], 'weekdays'>
  times: readonly string[]
  brand: Pick<ActiveWorkspace, 'id' | 'brand' | 'channels'> & { name?: string }
  /** Whether it did so before. */
  kind?: 'autopilot' | 'resume'
}

/**
 * Asks whether an automation may post by itself. Null after a no. Another account that takes the place of these later
 * was not agreed to.
 */
async function agreedAccounts(
  { name, channels, topics, look, images, cta, schedule, times, brand, kind = 'autopilot' }: Posting,
  { ui, context }: Pick<Run, 'ui' | 'context'>,
): Promise<AutopilotAccounts | null> {
  const { rows, accounts } = await readDestinations(channels, brand)
  const weekdays = schedule.weekdays.length < 7 ? schedule.weekdays : []
  // Slideshows of AI pictures end without it.
  const closing = cta.enabled && images !== 'ai' ? cta.text : ''
  // One may still have what it no longer writes about.
  const about = topics.mode === 'list' ? { topics: topics.list } : { theme: topics.theme }
  // They show what its owner has long deleted, too.
  const photos = images === 'own' ? { images } : {}
  // Where none was named, one was chosen by the words of its title.
  const said = { ...about, ...photos, cta: closing, templateIds: look?.templateIds, weekdays }
  const known = rows.flatMap((row) => (row.ready ? `${row.name} ${row.account}` : []))
  const missing = rows.flatMap((row) => (row.ready ? [] : row.name)).join(', ')
  const waits = ui.t('Ohne verbundenes Konto wartet der Entwurf unter Planen auf deine Freigabe.')
  const isAgreed = await ui.consent({
    kind,
    name,
    channels: namesOf(channels),
    times: [...times],
    brand: brand.brand || brand.name || '',
    changes: [
      ...(known.length > 0 ? [{ label: 'Konto', text: known.join(', ') }] : []),
      ...(missing ? [{ label: 'Noch nicht verbunden', text: `${missing}. ${waits}` }] : []),
      ...shownValues(said, { t: ui.t, locale: context.locale }),
    ],
  })
  return isAgreed ? accounts : null
}

/** How the posts of an automation go out, and why not by themselves where that was wished for. */
function deliveryText(
  posts: boolean,
  channels: readonly AutomationChannel[],
  { t }: ActionUi,
  isWished = true,
): string {
  if (posts) return t('Autopilot an')
  const why = !canPostByItself(channels)
    ? 'Shorts allein lassen sich nicht planen: Du sendest jeden selbst. Nimm TikTok oder Instagram dazu, damit sie von selbst rausgehen.'
    : runsOnPhone() && 'Automatisch posten gibt es nur in der Mac-App.'
  return t('mit Freigabe') + (isWished && why ? `. ${t(why)}` : '')
}

async function addAutomation({ args, ui, context }: Run): Promise<ActionDone> {
  const activeId = activeWorkspaceId()
  const named = context.workspaces.find(({ id }) => id === args.workspaceId)
  const workspace = named ?? context.workspaces.find(({ id }) => id === activeId)
  const brandId = workspace?.id ?? activeId
  refuseLongTopics(listOf(args.topics).map(textForm))
  const input = assistantAutomationInput(args, { ...context, workspace: workspace ?? {} })
  input.schedule = await scheduleFor(input, brandId)
  const channels = namesOf(input.channels)
  const own = input.schedule.times
  const usualTimes = async () => (await postingTimes(input.channels, brandId)).times
  const times = own.length > 0 ? own : await usualTimes()
  if (args.autopilot === true && mayBegin(input.channels)) {
    const brand = { ...workspace, id: brandId }
    const accounts = await agreedAccounts({ ...input, times, brand }, { ui, context })
    if (accounts) {
      // A yes is for the times that its question named. It may wait for hours, in which the brand's own may change.
      if (own.length > 0 || !deepEqual(await usualTimes(), times)) {
        input.schedule = await scheduleFor({ ...input, schedule: { ...input.schedule, times } }, brandId)
      }
      input.delivery = 'autopilot'
      input.autopilotConsent = true
      input.autopilotAccounts = accounts
    }
  }
  // Instead of an answer.
  if (activeWorkspaceId() !== activeId) throw new AppError(ANOTHER_BRAND)
  if (brandId === activeId) await cursorToPage('automations')
  if (ui.isStopped()) throw new AppError(STOPPED)
  const create = (idempotencyKey: string) =>
    createAutomation(input, { workspaceId: brandId, idempotencyKey, paused: args.paused === true })
  // After a lost answer, another word on automatic posting is still for that one.
  const { delivery: _delivery, autopilotConsent: _consent, autopilotAccounts: _accounts, ...wish } = input
  const automation = await madeOnce(wish, create, brandId)
  // Whoever has opened a dialog meanwhile, or writes on a slide, is not called away from it.
  if (brandId === activeId && !isOccupied()) await appSurface().navigate('automations')
  const facts = {
    name: automation.name || input.name,
    times: times.join(', '),
    channels: channels.join(', '),
    autopilot: ` · ${deliveryText(input.delivery === 'autopilot', input.channels, ui, args.autopilot === true)}`,
  }
  const text = ui.t('„{name}“ · {times} · {channels}{autopilot}', facts)
  return done(automation.status === 'paused' ? `${text} · ${ui.t('Pausiert')}` : text, automation.id)
}

async function stopAutomation({ args, ui }: Run): Promise<ActionDone> {
  const automation = await findAutomation(args.id)
  await pauseAutomation(automation.id)
  return done(ui.t('Pausiert') + (await postsThatStay(automation, ui.t)))
}

/**
 * Whoever wants automatic posting on, where it waits for its owner, is asked for what it lacks, as after another account
 * was connected, or told. Null where it doesn't wait.
 */
async function endPause(automation: ListedAutomation, run: Run): Promise<ActionDone | null> {
  const { ui, postingAgreed } = run
  const { id, channels, status } = automation
  const lost = await findLostAccount(automation)
  const pause = lost ? { status: 'paused', ...lost } : automation.lastAutopilot
  const remedy = autopilotRemedy(pause)
  const reason = remedy && autopilotPauseReason(pause)
  if (!reason) return null
  const text = ui.t(reason.key, reason.values)
  if (remedy !== 'consent' || !mayBegin(channels)) return { text }
  const kind = status === 'active' ? 'autopilot' : 'resume'
  if (!(await beginPosting(id, run, kind))) return { text, isDeclined: true }
  postingAgreed.add(id)
  return { text: deliveryText(true, channels, ui) }
}

async function continueAutomation(run: Run): Promise<ActionDone> {
  const { args, ui, postingAgreed } = run
  const automation = await findAutomation(args.id)
  const { id, name, status, delivery, channels, slots, topicsLeft } = automation
  const pause = delivery === 'autopilot' && !postingAgreed.has(id) ? await endPause(automation, run) : null
  if (pause?.isDeclined) return pause
  if (status !== 'active' && delivery === 'autopilot' && !postingAgreed.has(id)) {
    const question = { name, channels: namesOf(channels), times: [...slots.times], brand: '' }
    if (!(await ui.consent({ kind: 'resume', ...question }))) {
      return { text: ui.t('Die Automation bleibt pausiert.'), isDeclined: true }
    }
    await findUnchanged(automation)
  }
  await resumeAutomation(id)
  // It goes on, and nothing comes of it.
  return pause ?? done(topicsLeft === 0 ? ui.t('Alle Themen wurden schon verwendet.') : '')
}

async function changeAutomation(run: Run): Promise<ActionDone> {
  const { ui, context, postingAgreed } = run
  const automation = await findAutomation(run.args.id)
  const args = wholeWish(run.args, automation)
  // Said once more, these may end a wait.
  const { autopilot, paused } = run.args
  const isOtherTemplate = args.templateIds !== undefined || args.templateId !== undefined
  // Another one that looks fitting was not asked for.
  if (isOtherTemplate && namedTemplates(args).length === 0) throw new AppError('Diese Vorlage gibt es nicht.')
  const stored = automationInput(automation)
  const { topics, look, schedule } = stored
  const workspace = context.workspaces.find(({ id }) => id === activeWorkspaceId()) ?? {}
  const given = wholeTopics(listOf(args.topics).map(textForm), topics.list)
  const added = given.filter((topic) => !topics.list.includes(topic))
  refuseLongTopics(added)
  // In a full list, earlier ones make room.
  const named = given.length > MAX_TOPICS ? [...new Set([...added, ...given])].slice(0, MAX_TOPICS) : given
  const wished = assistantAutomationInput(
    {
      name: stored.name,
      channels: stored.channels,
      // Topics that are named are there to be used.
      topicsMode: listOf(args.topics).length > 0 ? 'list' : topics.mode,
      theme: topics.theme,
      topics: topics.list,
      templateIds: args.templateId === undefined ? [...look.templateIds, ...look.formatIds] : undefined,
      images: stored.images,
      slideCount: stored.slideCount,
      times: schedule.times,
      weekdays: schedule.weekdays,
      ...args,
    },
    // Its times are those of the place where its brand's were saved, wherever it was made itself.
    { ...context, workspace, timezone: automation.slots?.timezone || schedule.timezone || context.timezone },
  )
  // What wasn't asked for stays, whatever the defaults would say. Automatic posting is the service's to keep.
  const { delivery: _delivery, autopilot: _autopilot, ...changed } = wished
  const kept = { ...wished.schedule, source: schedule.source }
  const keepsTimes =
    args.times === undefined &&
    args.weekdays === undefined &&
    deepEqual(wished.channels.toSorted(), stored.channels.toSorted())
  const keepsLook = !isOtherTemplate && args.images === undefined
  const { workspaceId, slots } = automation
  const weekdays = args.weekdays === undefined ? [] : kept.weekdays
  const soFar = {
    times: slots?.times ?? [],
    weekdays: slots?.weekdays?.length > 0 ? slots.weekdays : schedule.weekdays,
  }
  const timed = keepsTimes
    ? kept
    : await scheduleFor({ ...wished, schedule: { ...kept, weekdays } }, workspaceId, soFar)
  const { text } = stored.cta
  const closing = args.language === undefined ? text : closingIn(wished.language, text)
  const input = {
    ...changed,
    topics: {
      mode: wished.topics.mode,
      list: args.topics === undefined ? topics.list : named,
      theme: args.theme === undefined ? topics.theme : wished.topics.theme,
    },
    look: keepsLook ? look : wished.look,
    creatorOptions: stored.creatorOptions,
    collections: stored.collections,
    catchUp: stored.catchUp,
    cta:
      args.cta !== false && textForm(args.cta).trim()
        ? wished.cta
        : { ...stored.cta, text: closing, ...(args.cta === false && { enabled: false }) },
    images: args.images === undefined ? stored.images : wished.images,
    language: args.language === undefined ? stored.language : wished.language,
    schedule: timed.weekdays.length > 0 ? timed : { ...timed, weekdays: schedule.weekdays },
  }
  const { id, channels, delivery } = automation
  // It also ends with a channel that was not agreed to.
  const isWished = autopilot === true || (delivery === 'autopilot' && autopilot !== false)
  const isToAgree = isWished && !autopilotActive({ ...automation, channels: input.channels })
  // This was agreed to, however the next question ends.
  if (paused === true) await pauseAutomation(id)
  const mayPost = isToAgree && mayBegin(input.channels)
  // Saved before its owner answers, it would post nothing until then, or for good. A channel that goes gets no more posts.
  const isLeft = channels.some((channel) => !input.channels.includes(channel))
  const accounts = mayPost && !isLeft ? await agreedChange(automation, input, run) : null
  const isEnded = autopilot === false && delivery === 'autopilot'
  if (isEnded) await setAutomationAutopilot(id, { enabled: false, channels })
  const consent = { delivery: 'autopilot', autopilotConsent: true } as const
  const changes = accounts ? { ...input, ...consent, autopilotAccounts: accounts } : input
  const updated = await updateAutomation(id, changes, { workspaceId, basedOn: stored })
  const stood = Object.entries({
    ...automationSettings({ ...automation }),
    topics: topics.list.filter((topic) => !input.topics.list.includes(topic)),
  }).filter(([field]) => args[field] !== undefined)
  const stands = { ...automationSettings({ ...input }), topics: [], templateIds: input.look.templateIds }
  const replaced = { ...Object.fromEntries(stood), templateIds: look.templateIds }
  const before = replacedText(replaced, stands, { ui, context })
  // Nothing comes of it until its owner lets it go on.
  const isPaused = paused ?? automation.status === 'paused'
  const name = `${updated.name || wished.name}${isPaused ? ` · ${ui.t('Pausiert')}` : ''}${before}`
  const isUnused = args.theme !== undefined && args.topics === undefined && input.topics.mode === 'list'
  const news = (isUnused ? ` · ${ui.t(ONLY_LISTED)}` : '') + (await postsThatStay(automation, ui.t))
  if (isEnded) return done(`${name} · ${ui.t('Autopilot aus')}${news}`, id)
  if (!isToAgree) {
    // One that goes on is asked about there.
    const pause = autopilot === true && paused !== false ? await endPause(automation, run) : null
    const isSame = !pause && Object.keys(args).every((field) => field === 'id')
    const text = isSame ? ui.t('Nichts geändert.') : pause?.text
    return done([name, text].filter(Boolean).join(' · ') + news, id)
  }
  // Drafts that waited for this word are planned now, and no longer said to wait.
  if (accounts) requestAutopilotCheck()
  const begins = accounts !== null || (mayPost && isLeft && (await beginPosting(id, run)))
  if (begins) postingAgreed.add(id)
  return done(`${name} · ${deliveryText(begins, input.channels, ui)}${news}`, id)
}

/** Asks whether an automation may post by itself as it is to be. Null after a no. */
async function agreedChange(
  automation: ListedAutomation,
  input: AutomationInput,
  { ui, context }: Run,
): Promise<AutopilotAccounts | null> {
  const { workspaceId } = automation
  const brand = context.workspaces.find(({ id }) => id === workspaceId) ?? { id: workspaceId }
  const own = input.schedule.times
  const times = own.length > 0 ? own : (await postingTimes(input.channels, workspaceId)).times
  const accounts = await agreedAccounts({ ...input, times, brand }, { ui, context })
  if (ui.isStopped()) throw new AppError(STOPPED)
  await findUnchanged(automation)
  return accounts
}

/** False after a no. */
async function beginPosting(
  id: string,
  run: Pick<Run, 'ui' | 'context'>,
  kind?: Posting['kind'],
): Promise<boolean> {
  const automation = await findAutomation(id)
  const { channels, slots, workspaceId } = automation
  const brand = run.context.workspaces.find((each) => each.id === workspaceId) ?? { id: workspaceId }
  const accounts = await agreedAccounts({ ...automation, times: slots.times, brand, kind }, run)
  if (!accounts) return false
  await findUnchanged(automation)
  await setAutomationAutopilot(id, { enabled: true, channels, accounts })
  // Drafts that waited for this word are planned now, and no longer said to wait.
  requestAutopilotCheck()
  return true
}

const slidesOnScreen = () => recordsOf(recordOf(appSurface().snapshot().draft).slides)

/** What the user did while an action waited counts more than the action. */
const changedMeanwhile = () =>
  new AppError('Die Slides haben sich inzwischen geändert. Versuch es noch einmal.')

const ADDED_TEXTS =
  'Hinzugefügte Texte kann ich nicht umschreiben. Nimm dafür „Texte mit KI neu schreiben“ neben der Slide.'

async function rewriteTexts(run: Run): Promise<ActionDone> {
  const editor = editorSurface()
  const slides = slidesOnScreen()
  if (slides.length === 0) throw new AppError('Öffne zuerst eine Slideshow im Editor.')
  return editor.writeAside(() => writeAnew(slides, editor, run))
}

async function writeAnew(
  slides: readonly JsonRecord[],
  editor: EditorSurface,
  { args, ui, report }: Run,
): Promise<ActionDone> {
  const named = [...listOf(args.slides), args.slide]
    .map(textForm)
    .filter((slide) => !/^(?:all.*)?$/i.test(slide))
  const meant = named.map(Number).filter((slide) => slides[slide - 1])
  // With none left, all slides would be meant.
  if (named.length > 0 && meant.length === 0) {
    throw new AppError(ui.t('Slide {n} gibt es nicht.', { n: named.join(', ') }))
  }
  const added = slides.map((slide) => listOf(slide.added).map(textForm))
  /** Others would be invented for it, and cover what stands there. */
  const speaksThroughAdded = (number: number) => {
    const slide = slides[number - 1]
    return !slide?.title && !slide?.body && sentencesOf(added[number - 1] ?? [], added).length > 0
  }
  const wished = meant.length > 0 ? meant : [...slides.keys()].map((index) => index + 1)
  if (wished.every(speaksThroughAdded)) throw new AppError(ADDED_TEXTS)
  const keys = openSlideKeys()
  // Its slides' brand pays, whichever is opened meanwhile.
  const road = roadToBrand()
  await moveAgentCursor('.slide-stage', { tap: false })
  report(ui.t('Formuliere Texte neu …'))
  const { language } = recordOf(appSurface().snapshot().draft)
  const written: JsonRecord[] = []
  let failure: unknown
  const rounds = rewriteRounds(slides, meant)
  for (const [round, only] of rounds.entries()) {
    if (written.length > 0 && ui.isStopped()) break
    // The rest goes on with the story as it begins now.
    const told = slides.map((slide) => ({
      ...slide,
      ...written.find((change) => change.slide === slide.slide),
    }))
    const request = {
      instruction: args.instruction,
      only,
      slides: withinReach(told, only).map(({ slide, title, body }) => ({ slide, title, body })),
      language,
    }
    try {
      const answer = await askOnce('agent/rewrite', request, road)
      written.push(...recordsOf(answer.slides))
    } catch (error) {
      if (round === 0) throw error
      // What was paid for is kept. Whoever tries again gets the rest.
      args.slides = rounds.slice(round).flat()
      failure = error
      break
    }
  }
  const changes = written
    .filter(({ slide }) => !speaksThroughAdded(Number(slide)))
    .map((change) => ({ ...change, before: slides[Number(change.slide) - 1] }))
  // The editor that was asked knows its slideshow, wherever the user is by now, and which slides went meanwhile.
  const present = openSlideshow() === editor.slideshow() ? openSlideKeys() : editor.slideKeys()
  const texts = withPresentNumbers({ type: 'editor.setTexts', args: { changes }, label: '' }, keys, present)
  const applied = recordOf(await editor.apply('editor.setTexts', texts.args, report))
  const count = ui.t('{n} Slides', { n: Number(applied.changed ?? changes.length) })
  if (!failure) {
    rememberWritten({ ...args, draftId: editor.slideshow() })
    return done(count)
  }
  throw new AppError(`${ui.t('Neu geschrieben: {list}.', { list: count })} ${ui.t(messageOf(failure))}`, {
    details: { recovery: recoveryOf(failure) ?? 'retry' },
  })
}

const SLIDES_PER_REWRITE = 12

/** One request writes only so many slides. An empty list means the whole story. */
function rewriteRounds(
  slides: readonly JsonRecord[],
  meant: readonly number[],
): readonly (readonly number[])[] {
  const all = meant.length > 0 ? meant : slides.map((_, index) => index + 1)
  if (all.length <= SLIDES_PER_REWRITE) return [meant]
  const rounds = Math.ceil(all.length / SLIDES_PER_REWRITE)
  return Array.from({ length: rounds }, (_, round) =>
    all.slice(round * SLIDES_PER_REWRITE, (round + 1) * SLIDES_PER_REWRITE),
  )
}

/** Only the first slides are read: in a long slideshow those that are meant come first. */
function withinReach(slides: readonly JsonRecord[], only: readonly number[]): readonly JsonRecord[] {
  if (only.every((slide) => slide <= SLIDES_PER_REWRITE)) return slides
  const isMeant = ({ slide }: JsonRecord) => only.includes(Number(slide))
  return [...slides.filter(isMeant), ...slides.filter((slide) => !isMeant(slide))]
}

async function editSlides({ type, args: given, ui, report }: Run): Promise<ActionDone> {
  const { t } = ui
  const asked = editorSurface().slideshow()
  if (type === 'editor.setCaption' && typeof given.text !== 'string') {
    throw new AppError('Keine Textänderung erkannt.')
  }
  const keys = openSlideKeys()
  const thumbs = [...document.querySelectorAll('.film-thumb')]
  const pointed = Number(given.slide) || 0
  if (pointed) await moveAgentCursor([thumbs[pointed - 1], '.slide-stage'])
  else if (type === 'editor.addSlide') await moveAgentCursor(thumbs.at(-1))
  else if (type === 'editor.setTexts') await moveAgentCursor('.slide-stage', { tap: false })
  // The cursor takes its time, in which its person may leave, and another window add, move or remove slides.
  const present = withPresentNumbers({ type, args: given, label: '' }, keys, editorSurface().slideKeys())
  if (isForGoneSlides(present)) throw changedMeanwhile()
  let { args } = present
  if (type === 'editor.removeSlide') {
    const slide = Number(args.slide) || 0
    const slides = slidesOnScreen()
    const shown = openSlideKeys()
    const meant = slides.length > 1 ? slides[slide - 1] : undefined
    // The editor says itself why there is nothing to remove.
    if (
      meant &&
      !(await ui.consent({ kind: 'remove-slide', slide, text: textForm(meant.title || meant.body) }))
    )
      return { text: t('Die Slide bleibt.'), isDeclined: true }
    // Photos without words look alike: only its key tells it from the next one.
    args = withPresentNumbers(present, shown, openSlideKeys()).args
    if (meant && !isSameText(slidesOnScreen()[Number(args.slide) - 1], meant)) throw changedMeanwhile()
  }

  const withLogo = type === 'editor.addSlide' && args.logo === true
  const wish: JsonRecord = withLogo ? { ...args, logoUrl: appSurface().logo() } : { ...args }
  if (type === 'editor.setTexts') {
    const slides = slidesOnScreen()
    wish.changes = recordsOf(args.changes).map((change) => {
      const { body, ...others } = change
      return isAsShown(body, slides[Number(change.slide) - 1]?.body) ? others : change
    })
  }
  const editor = editorSurface()
  if (editor.slideshow() !== asked) throw new AppError(ANOTHER_SLIDESHOW)
  const applied = recordOf(await editor.apply(type, wish, report))
  const post =
    type === 'editor.setCaption' && (await writePostText(editor.snapshot().draftId, textForm(args.text)))
  const n = Number(applied.slide ?? 0)
  if (applied.missingLogo) {
    const noLogo =
      'Slide {n} · ohne Logo: Für diese Marke ist noch kein Logo hinterlegt. Lade es unter Einstellungen › Marke hoch.'
    return done(t(noLogo, { n }))
  }
  if (n) return done(t('Slide {n}', { n }))
  // No undo brings it back.
  const before = post ? post.typed : textForm(applied.before)
  const news = [
    type === 'editor.setCaption' && (await plannedPosts(editor.snapshot().draftId)).length > 0
      ? t('Dein geplanter Beitrag behält seine Beschreibung, bis du ihn neu planst.')
      : '',
    before && t('Vorher stand dort: {text}', { text: before }),
  ].filter(Boolean)
  if (post) return { text: news.join(' '), before: before ? undefined : post.before }
  if (news.length > 0) return done(news.join(' '))
  return done(applied.changed ? t('{n} Slides', { n: Number(applied.changed) }) : '')
}

async function plannedPosts(draftId: unknown, force = false): Promise<readonly ListedPublication[]> {
  const posts = draftId ? await readPublicationHistory({ force }).catch(() => []) : []
  return posts.filter((post) => post.draftId === draftId && post.planned && !post.trashedAt)
}

/** Slides that say again what was planned go out. The service compares what is saved. */
async function isHeldUp(draftId: unknown): Promise<boolean> {
  if ((await plannedPosts(draftId)).length === 0) return false
  await appSurface().save()
  return (await plannedPosts(draftId, true)).some(({ slideshow }) => slideshow === 'edited')
}

const CARD_LIMITS = { title: 150, body: 600, imageIdea: 600 }

/** The one on the screen: no other is saved. Once it is open, its person goes on with what was proposed. */
function requireStoryboard() {
  const storyboard = agentSurface('storyboard')
  if (!storyboard) throw new AppError('Öffne zuerst ein Storyboard.', { details: { recovery: 'retry' } })
  storyboard.requireOpen()
  return storyboard
}

async function proposeStoryboard({ args, ui }: Run): Promise<ActionDone> {
  const storyboard = requireStoryboard()
  const cards = recordsOf(storyboard.snapshot().slides) as CardTexts[]
  const ids = storyboard.cardIds()
  const changes = recordsOf(args.changes)
    .slice(0, 12)
    .flatMap((change): StoryboardChange[] => {
      // Its person may have moved it since the assistant read it.
      const slide = change.card ? ids.indexOf(textForm(change.card)) + 1 : Number(change.slide)
      const before = cards[slide - 1]
      const texts = Object.entries(CARD_LIMITS).flatMap(([field, limit]) => {
        const text = change[field]
        const isMeant = typeof text === 'string' && !isAsShown(text, before?.[field as keyof CardTexts])
        return isMeant ? [[field, text.trim().slice(0, limit)]] : []
      })
      return before && texts.length > 0 ? [{ slide, before, ...Object.fromEntries(texts) }] : []
    })
  if (changes.length === 0) throw new AppError('Der Vorschlag passt nicht zum offenen Storyboard.')
  const why = textForm(args.why).slice(0, 200)
  if (!(await ui.consent({ kind: 'storyboard', why, changes }))) {
    return { text: ui.t('Storyboard bleibt, wie es ist.'), isDeclined: true }
  }
  // Its person may have left it, and be back.
  const open = requireStoryboard()
  const now = recordsOf(open.snapshot().slides)
  const wanted = changes.filter(({ slide, before }) => deepEqual(now[slide - 1], before))
  if (wanted.length === 0) throw changedMeanwhile()
  const { changed } = await open.apply(wanted.map(({ before: _before, ...change }) => change))
  const replaced = wanted.map(({ slide, before, ...texts }) => ({
    slide,
    ...Object.fromEntries(Object.entries(before).filter(([field]) => Object.hasOwn(texts, field))),
  }))
  return {
    text: ui.t('{n} Slides im Storyboard geändert', { n: changed ?? wanted.length }),
    before: JSON.stringify(replaced),
  }
}
