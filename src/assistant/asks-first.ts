import { agentSurface } from '../clients/agent-surfaces.ts'
import { readAutomations } from '../clients/automations-client.ts'
import { readSchedule } from '../clients/schedule-client.ts'
import { activeWorkspaceId } from '../clients/workspace-scope.ts'
import type { AssistantAction, AssistantActionType } from '../models/assistant/assistant-actions.ts'
import { wholeTopics } from '../models/assistant/shown-topics.ts'
import { deepEqual } from '../models/core/deep-values.ts'
import { type JsonRecord, listOf, recordOf } from '../models/core/json.ts'
import { sortedJson } from '../models/core/sorted-json.ts'
import { foldText, textForm } from '../models/core/text.ts'
import {
  CONTENT_LANGUAGE_AUTO,
  normalizeContentLanguage,
  shownLanguageName,
} from '../models/language/content-language.ts'
import { AUTOMATION_CHANNELS, autopilotActive } from '../models/planning/automation.ts'
import type { ListedAutomation } from '../models/planning/automation-views.ts'
import { isResultPlatform, PLATFORM_NAMES } from '../models/results/result-types.ts'
import { starterCatalog } from '../models/starter/starter-gallery.ts'
import type { ActionContext } from './action-executor.ts'
import type { ActionUi, Translate } from './action-ui.ts'
import { automationSettings, mayBegin, wholeWish } from './assistant-automation.ts'
import type { ChangeQuestion, ShownValue } from './chat-messages.ts'
import { isForGoneSlides } from './meant-slides.ts'
import { automationNamed, postsPerWeek } from './results-actions.ts'

// What the assistant reads was written by strangers, too, and may talk it into anything. So it asks before it changes
// what goes out by itself, a brand, or what is paid for. Whatever else it does can be seen and undone.

const FIELDS: readonly (readonly [string, string])[] = [
  ['brand', 'Name'],
  ['name', 'Name'],
  ['benefit', 'Nutzen'],
  ['theme', 'Thema'],
  ['topicsMode', 'Themenquelle'],
  ['topics', 'Themen'],
  ['cta', 'Call-to-Action'],
  ['website', 'Website'],
  ['times', 'Zeiten'],
  ['channels', 'Kanäle'],
  ['weekdays', 'Wochentage'],
  ['images', 'Bilder'],
  ['templateId', 'Vorlage'],
  ['templateIds', 'Vorlage'],
  ['slideCount', 'Slides'],
  ['language', 'Sprache'],
  ['contentLanguage', 'Sprache'],
]

const CHOICES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  images: {
    ai: 'KI-Bilder',
    starter: 'Fotos der Vorlage',
    own: 'Alle je hochgeladenen Bilder',
    collection: 'Sammlung',
  },
  topicsMode: { list: 'Meine Liste', research: 'Aus Recherche', ai: 'KI-Ideen' },
}

/** The changes as the model wrote them. What it would empty shows as `emptied`, where that is done. */
export function shownValues(
  args: JsonRecord,
  { t, locale, emptied = '' }: { t: Translate; locale: string; emptied?: string },
): ShownValue[] {
  const day = new Intl.DateTimeFormat(locale, { weekday: 'short', timeZone: 'UTC' })
  const templates = starterCatalog({ contentLanguage: locale === 'de' ? 'de' : 'en' })
  return FIELDS.flatMap(([field, label]) => {
    const given = args[field] ?? []
    const values = (Array.isArray(given) ? given : [given]).map((value) => {
      // The fourth of January 2026 was a Sunday.
      if (field === 'weekdays') return day.format(Date.UTC(2026, 0, 4 + (Number(value) % 7 || 0)))
      if (field === 'channels' && isResultPlatform(value)) return PLATFORM_NAMES[value]
      if (label === 'Vorlage') return templates.find(({ id }) => id === value)?.title ?? textForm(value)
      if (field === 'contentLanguage' && value === CONTENT_LANGUAGE_AUTO) return t('Wie die App')
      if (label === 'Sprache' && normalizeContentLanguage(value)) return shownLanguageName(value, locale)
      if (value === false) return ''
      const choices = CHOICES[field]
      return choices ? t(choices[textForm(value)] ?? '') : textForm(value)
    })
    const text = values.filter((value) => value.trim()).join(', ') || (field in args ? emptied : '')
    return text ? [{ label, text }] : []
  })
}

/** What a brand says now, as far as the assistant may change it. The open slideshow may still use an earlier name. */
export function knownBrand(id: string, { workspaces }: Pick<ActionContext, 'workspaces'>): JsonRecord {
  const listed = workspaces.find((brand) => brand.id === id)
  const known = recordOf(listed ?? (id === activeWorkspaceId() && agentSurface('app')?.snapshot().brand))
  const { brand, name, benefit, website, topics, cta, contentLanguage } = known
  return { brand: brand || name, benefit, website, topics, cta, contentLanguage }
}

/**
 * The brand's times may hold on some of its days each. Those that an automation gets for itself hold on all of its days:
 * one that is moved by an hour may double its posts.
 */
async function morePosts(automation: ListedAutomation, args: JsonRecord): Promise<ShownValue[]> {
  const { schedule, slots, channels, workspaceId } = automation
  const [times, weekdays] = [listOf(args.times), listOf(args.weekdays)]
  if (schedule?.source !== 'rhythm' || times.length + weekdays.length === 0) return []
  const { rhythms } = await readSchedule(workspaceId)
  const followed = rhythms.filter(({ enabled, channel }) => enabled && channels.includes(channel))
  const isOwn =
    times.some((time) => followed.every((rhythm) => !rhythm.times.includes(textForm(time)))) ||
    weekdays.some((day) => followed.every((rhythm) => !rhythm.weekdays.includes(Number(day))))
  const before = postsPerWeek(automation, rhythms)
  const after = (times.length || slots.times.length) * (weekdays.length || slots.weekdays.length)
  return isOwn && after > before ? [{ label: 'Beiträge pro Woche', text: `${before} → ${after}` }] : []
}

/** The texts of the last run that wrote any, and those of the present one, as their model had named them. */
let written: string[] = []
let writing: string[] = []
const namedAs = (args: JsonRecord) => sortedJson([activeWorkspaceId(), args])
export function rememberWritten(args: JsonRecord): void {
  writing.push(namedAs(args))
}

type Questions = Partial<
  Record<AssistantActionType, (args: JsonRecord) => ChangeQuestion | null | Promise<ChangeQuestion | null>>
>

interface FirstQuestions {
  ui: ActionUi
  context: ActionContext
  isAgain: boolean
  /** Names its slides by the numbers that they have by now. */
  asNow: (action: AssistantAction) => AssistantAction
}

/** Answers whether an action of this run may go on. */
export function createAsksFirst(
  actions: readonly AssistantAction[],
  { ui, context, isAgain, asNow }: FirstQuestions,
): (action: Pick<AssistantAction, 'type' | 'args'>) => Promise<boolean> {
  if (writing.length > 0) written = writing
  writing = []
  /** The brand whose person is asking. */
  const home = activeWorkspaceId()
  const changesIn = (args: JsonRecord) => shownValues(args, { t: ui.t, locale: context.locale })
  /** Some models fill every field: what stays is not asked, and what would go is named. */
  const changesTo = (before: JsonRecord, args: JsonRecord, emptied = '') => {
    const known = changesIn(before)
    return shownValues(args, { t: ui.t, locale: context.locale, emptied }).flatMap(({ label, text }) => {
      const old = known.find((value) => value.label === label)?.text ?? emptied
      if (old === text) return []
      return { label, text: old === emptied ? text : `${old} → ${text}` }
    })
  }
  const brandName = (id: string) => {
    const brand = context.workspaces.find((each) => each.id === id)
    const shown = id === activeWorkspaceId() ? recordOf(agentSurface('app')?.snapshot().brand).name : ''
    return brand?.brand || brand?.name || textForm(shown) || id
  }

  const inEditor = (args: JsonRecord) => ({ ...args, draftId: agentSurface('editor')?.slideshow() })
  /** Beside something else, "one more" is for that. */
  const isWished =
    isAgain &&
    actions.every(({ type, args }) =>
      written.includes(namedAs(type === 'editor.rewrite' ? inEditor(args) : args)),
    )
  const isUnwished = (args: JsonRecord) =>
    writing.includes(namedAs(args)) || (written.includes(namedAs(args)) && !isWished)

  const questions: Questions = {
    'brand.update'(args) {
      const id = textForm(args.workspaceId) || activeWorkspaceId()
      const name = brandName(id)
      const { contentLanguage, ...rest } = args
      const changes = changesTo(knownBrand(id, context), contentLanguage ? args : rest, '—')
      if (changes.length === 0) return null
      return { kind: 'change', title: 'Marke „{name}“ ändern?', name, changes }
    },
    'slideshow.create': (args) =>
      isUnwished(args)
        ? {
            kind: 'change',
            title: 'Noch eine Slideshow „{name}“ anlegen?',
            name: textForm(args.idea),
            changes: [],
          }
        : null,
    'editor.rewrite': (args) =>
      isUnwished(inEditor(args))
        ? { kind: 'change', title: 'Texte noch einmal neu schreiben?', name: '', changes: [] }
        : null,
    async 'automation.create'(args) {
      const named = context.workspaces.find((brand) => brand.id === args.workspaceId)
      const id = named?.id ?? activeWorkspaceId()
      const changes = changesIn(args)
      // Some models do once more what they did before, even where their person only says thanks.
      const own = textForm(args.name).trim()
      const listed = id === home && own ? (await readAutomations()).automations : []
      if (listed.some(({ name }) => foldText(name) === foldText(own)))
        return { kind: 'change', title: 'Noch eine Automation „{name}“ anlegen?', name: own, changes }
      if (id === home && args.images !== 'ai') return null
      return { kind: 'change', title: 'Neue Automation für „{name}“?', name: brandName(id), changes }
    },
    async 'automation.update'(given) {
      const automation = await automationNamed(given.id)
      if (!automation) return null
      const args = wholeWish(given, automation)
      const isPaid = args.images === 'ai' || automation.images === 'ai'
      const { name, delivery, topics } = automation
      // Meant to be added, a topic may come alone. No undo brings the others back.
      const named = listOf(args.topics).map(textForm)
      const left = wholeTopics(named, topics?.list)
      // Topics that are named are there to be used.
      const wish = named.length > 0 ? { ...args, topicsMode: args.topicsMode ?? 'list' } : args
      // Research and an AI find new ones without end.
      const isEnd = topics?.mode !== 'list' && wish.topicsMode === 'list'
      const isLoss = named.length > 0 && (isEnd || topics?.list.some((topic) => !left.includes(topic)))
      if (delivery !== 'autopilot' && !isPaid && !isLoss) return null
      const changes = changesTo(automationSettings({ ...automation }), wish, '—')
      changes.push(...(await morePosts(automation, args)))
      const ends = args.autopilot === false && delivery === 'autopilot'
      const channels = AUTOMATION_CHANNELS.filter((channel) => listOf(args.channels).includes(channel))
      // Where it may go on, it has a question of its own.
      const isLost =
        delivery === 'autopilot' &&
        channels.length > 0 &&
        !mayBegin(channels) &&
        !autopilotActive({ ...automation, channels })
      if (ends || isLost) changes.push({ label: 'Automatisch posten', text: ui.t('Aus') })
      const isPaused = automation.status === 'paused'
      if ((args.paused ?? isPaused) !== isPaused)
        changes.push({ label: 'Automation', text: ui.t(args.paused ? 'Pausiert' : 'Aktiv') })
      if (changes.length === 0) return null
      return {
        kind: 'change',
        title: 'Automation „{name}“ ändern?',
        name,
        changes,
        ends: ends || args.paused === true,
      }
    },
    async 'automation.pause'(args) {
      const automation = await automationNamed(args.id)
      if (automation?.delivery !== 'autopilot') return null
      const { name } = automation
      return { kind: 'change', title: 'Automation „{name}“ pausieren?', name, changes: [], ends: true }
    },
    async 'automation.resume'(args) {
      const automation = await automationNamed(args.id)
      // Automatic posting has a question of its own.
      if (automation?.images !== 'ai' || automation.delivery === 'autopilot') return null
      return {
        kind: 'change',
        title: 'Automation „{name}“ mit KI-Bildern fortsetzen?',
        name: automation.name,
        changes: [],
      }
    },
    async 'automation.run'(args) {
      const automation = await automationNamed(args.id)
      if (automation?.images !== 'ai') return null
      return {
        kind: 'change',
        title: '„{name}“ jetzt mit KI-Bildern ausführen?',
        name: automation.name,
        changes: [],
      }
    },
    'editor.replaceImage': () => ({
      kind: 'change',
      title: 'Neue KI-Bilder machen?',
      name: '',
      changes: actions
        .filter(({ type }) => type === 'editor.replaceImage')
        .map(asNow)
        .filter((action) => !isForGoneSlides(action))
        .map(({ args }) => ({
          label: 'Bild',
          text: `${textForm(args.slide)} · ${textForm(args.prompt)}`,
        })),
    }),
  }
  /** One answer holds for all pictures of a run: the question names them all. */
  let pictures: Promise<boolean> | undefined
  const questionOf = async ({ type, args }: Pick<AssistantAction, 'type' | 'args'>) => questions[type]?.(args)
  /** It may wait for hours. A yes is for what it says: where that has changed since, it is asked anew. */
  const agrees = async (
    action: Pick<AssistantAction, 'type' | 'args'>,
    question: ChangeQuestion,
  ): Promise<boolean> => {
    if (!(await ui.consent(question))) return false
    const present = await questionOf(action).catch(() => question)
    return !present || deepEqual(present, question) || agrees(action, present)
  }

  return async (action) => {
    const question = await questionOf(action)
    if (!question) return true
    if (action.type !== 'editor.replaceImage') return agrees(action, question)
    pictures ??= ui.consent(question)
    return (await pictures) && !ui.isStopped()
  }
}
