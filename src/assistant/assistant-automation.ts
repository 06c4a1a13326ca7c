import { type AutomationInput, automationDefaults, automationInput } from '../clients/automations-client.ts'
import { runsOnPhone } from '../clients/desktop-bridge.ts'
import { tellCutOff } from '../kit/cut-off.ts'
import { wholeTopics } from '../models/assistant/shown-topics.ts'
import { AppError } from '../models/core/app-error.ts'
import { deepEqual } from '../models/core/deep-values.ts'
import { type JsonRecord, listOf, recordOf } from '../models/core/json.ts'
import { clamp } from '../models/core/numbers.ts'
import { foldText, oneLine, textForm } from '../models/core/text.ts'
import {
  AUTOMATION_CHANNELS,
  type AutomationChannel,
  type AutomationFields,
  canPostByItself,
  MAX_AUTOMATION_SLIDES,
  MAX_TOPIC_LENGTH,
  MAX_TOPICS,
  MIN_AUTOMATION_SLIDES,
  TOPIC_MODES,
} from '../models/planning/automation.ts'
import type { ListedAutomation } from '../models/planning/automation-views.ts'
import { isStarterTemplate, starterCatalog } from '../models/starter/starter-gallery.ts'
import type { Workspace } from '../models/workspace/workspaces.ts'

const TIME_OF_DAY = /^([01]\d|2[0-3]):[0-5]\d$/
const FORMAT_ID = /^sf-[\w-]{8,60}$/
const MAX_TEMPLATES = 4
const IMAGE_CHOICES = ['starter', 'ai', 'own'] as const
export const ONLY_LISTED =
  'Diese Automation nimmt nur Themen aus ihrer Liste. Sag mir, welche dazukommen sollen.'

/** A phone lets nothing begin to post by itself. */
export const mayBegin = (channels: readonly AutomationChannel[]): boolean =>
  !runsOnPhone() && canPostByItself(channels)

interface Surroundings {
  workspace: Partial<Workspace>
  locale: string
  timezone: string
}

/** The service would leave out the ends of long ones. */
export function refuseLongTopics(added: readonly string[]): void {
  const isLong = added.some((topic) => oneLine(topic).length > MAX_TOPIC_LENGTH)
  if (isLong) throw new AppError('Kürze lange Themen auf 160 Zeichen')
}

function within(length: number, value: unknown): string {
  const text = textForm(value).trim()
  if (text.length > length) tellCutOff(length)
  return text.slice(0, length)
}

/** An automation as a model described it: usable values count, everything else keeps the brand's defaults. */
export function assistantAutomationInput(
  args: JsonRecord,
  { workspace, locale, timezone }: Surroundings,
): AutomationInput {
  const defaults = automationDefaults({ workspace, timezone, locale, requested: args.language })
  const { language } = defaults
  const name = within(80, args.name) || defaults.name.slice(0, 80)
  const theme = within(300, args.theme) || defaults.topics.theme.slice(0, 300)
  const channels = AUTOMATION_CHANNELS.filter((channel) => listOf(args.channels).includes(channel))
  const images = IMAGE_CHOICES.find((choice) => choice === args.images) ?? 'starter'
  const topics = wholeTopics(listOf(args.topics).map(textForm)).slice(0, MAX_TOPICS)
  const times = listOf(args.times)
    .map((time) => textForm(time).trim().padStart(5, '0'))
    .filter((time) => TIME_OF_DAY.test(time))
  const weekdays = listOf(args.weekdays).map(Number).filter(Number.isInteger)
  const cta = typeof args.cta === 'boolean' ? '' : within(120, args.cta)
  return {
    ...defaults,
    name,
    channels: channels.length > 0 ? channels : defaults.channels,
    topics: {
      mode: TOPIC_MODES.find((mode) => mode === args.topicsMode) ?? (topics.length > 0 ? 'list' : 'research'),
      list: topics,
      theme,
    },
    images,
    look: lookOf({ args, images, theme, name, language }),
    slideCount: Number(args.slideCount)
      ? clamp(Math.round(Number(args.slideCount)), MIN_AUTOMATION_SLIDES, MAX_AUTOMATION_SLIDES)
      : defaults.slideCount,
    language,
    cta: cta
      ? { enabled: true, text: cta }
      : { ...defaults.cta, ...(args.cta === false && { enabled: false }) },
    schedule: {
      ...defaults.schedule,
      times: times.length > 0 ? [...new Set(times)].sort() : defaults.schedule.times,
      weekdays: weekdays.length > 0 ? weekdays : defaults.schedule.weekdays,
      timezone,
    },
  }
}

interface LookWish {
  args: JsonRecord
  images: AutomationFields['images']
  theme: string
  name: string
  language: string
}

/** The named templates that exist, else the one whose words fit best. AI pictures need none. */
function lookOf({ args, images, theme, name, language }: LookWish): AutomationFields['look'] {
  const isNamed = args.templateIds !== undefined || args.templateId !== undefined
  if (images === 'ai' && !isNamed) return { templateIds: [], formatIds: [] }
  const named = namedTemplates(args)
  const ids = named.length > 0 ? named : bestTemplate(`${theme} ${name}`, language)
  const isFormat = (id: string) => id.startsWith('sf-')
  return { templateIds: ids.filter((id) => !isFormat(id)), formatIds: ids.filter(isFormat) }
}

/** Only those that there are: an id from a model can be anything. */
export function namedTemplates({ templateIds, templateId }: JsonRecord): string[] {
  return (Array.isArray(templateIds) ? templateIds : [templateId])
    .map(textForm)
    .filter((id) => FORMAT_ID.test(id) || isStarterTemplate(id))
    .slice(0, MAX_TEMPLATES)
}

/** What an automation does now, in the fields that the assistant may change. */
export function automationSettings({ topics, cta, schedule, slots, ...settings }: JsonRecord): JsonRecord {
  const { mode, theme, list } = recordOf(topics)
  const { enabled, text } = recordOf(cta)
  const { name, channels, images, slideCount, language } = settings
  // Many follow the brand's times, and have none of their own.
  const { times, weekdays } = recordOf(slots ?? schedule)
  const about = { name, theme, topicsMode: mode, topics: list, cta: enabled ? text : false }
  return { ...about, times, weekdays, channels, images, slideCount, language }
}

/** What a wish changes, and leads to. Its owner has to see that first. */
export const wholeWish = (wish: JsonRecord, automation: ListedAutomation): JsonRecord =>
  withTemplate(withTheme(onlyChanges(wish, automation), automation), automation)

/**
 * Many models also name what stays, as they read it. To an automation that follows its brand's times, these would become
 * times of its own, at which it would stand still once the brand posts at others.
 */
function onlyChanges(given: JsonRecord, automation: ListedAutomation): JsonRecord {
  const { topics, cta, delivery, status } = automation
  // Wanted back, the last slide says what it said.
  const wish = given.cta === true ? { ...given, cta: cta.text } : given
  const switches = { delivery, autopilot: delivery === 'autopilot', status, paused: status === 'paused' }
  const present: JsonRecord = { ...automationSettings({ ...automation }), ...switches }
  const inOrder = (value: unknown) => (Array.isArray(value) ? value.toSorted() : value)
  const stays = (field: string) => deepEqual(inOrder(wish[field]), inOrder(present[field]))
  // To other channels, the brand may post at other times.
  const isMoved = wish.channels !== undefined && !stays('channels')
  // Topics that are named are there to be used, though the list stays.
  const isSameList =
    (wish.topicsMode ?? 'list') === topics?.mode &&
    (!wish.topics || deepEqual(wholeTopics(listOf(wish.topics).map(textForm), topics.list), topics.list))
  const isChange = (field: string) => {
    if (field === 'topics' || field === 'topicsMode') return !isSameList
    return !stays(field) || (isMoved && (field === 'times' || field === 'weekdays'))
  }
  return Object.fromEntries(Object.entries(wish).filter(([field]) => isChange(field)))
}

/** Topics that an automation finds by itself come from its theme, and those of a list from there alone. */
function withTheme(wish: JsonRecord, { topics: stored }: ListedAutomation): JsonRecord {
  const { topics, ...others } = wish
  const named = wholeTopics(listOf(topics).map(textForm), stored?.list)
  const mode = wish.topicsMode ?? (named.length > 0 ? 'list' : stored?.mode)
  const isOther = (wish.theme ?? stored?.theme) !== stored?.theme
  // It would be told as done, and change nothing.
  const isUnused = mode === 'list' && stored?.mode === mode && isOther
  if (isUnused && Object.keys(wish).every((field) => ['id', 'theme', 'topicsMode'].includes(field))) {
    throw new AppError(ONLY_LISTED)
  }
  if (mode === 'list' || named.length === 0) return wish
  // Beside a new theme, they are examples of it, or left from before.
  if (isOther) return others
  const theme = textForm(stored.theme)
  const wordsOf = (text: string): string[] => foldText(text).match(/[\p{L}\p{N}]+/gu) ?? []
  const said = wordsOf(theme)
  const isSaid = (topic: string) => wordsOf(topic).every((word) => said.includes(word))
  const added = named.filter((topic) => !stored.list.includes(topic) && !isSaid(topic))
  // Of a theme that gets too long, the end is left out.
  return added.length > 0 ? { ...others, theme: [...added, theme].filter(Boolean).join(', ') } : others
}

/** Photos come with a template, and AI pictures without one: what is named alone brings the other along. */
function withTemplate(wish: JsonRecord, automation: ListedAutomation): JsonRecord {
  const isNamed = wish.templateIds !== undefined || wish.templateId !== undefined
  if (isNamed && wish.images === undefined && automation.images === 'ai')
    return { ...wish, images: 'starter' }
  if (wish.images === undefined || wish.images === 'ai' || isNamed) return wish
  const { look, topics, name, language } = automationInput(automation)
  if (look.templateIds.length + look.formatIds.length > 0) return wish
  const words = [textForm(wish.theme) || topics.theme, textForm(wish.name) || name].join(' ')
  return { ...wish, templateIds: bestTemplate(words, language) }
}

function bestTemplate(wish: string, language: string): string[] {
  const words = wish
    .toLowerCase()
    .split(/[^a-zäöüß]+/)
    .filter((word) => word.length > 3)
  let best: { id: string; score: number } | undefined
  for (const { id, title, niche, format } of starterCatalog({
    contentLanguage: language === 'de' ? 'de' : 'en',
  })) {
    const text = `${title} ${niche} ${format}`.toLowerCase()
    const score = words.filter((word) => text.includes(word)).length
    if (!best || score > best.score) best = { id, score }
  }
  return best ? [best.id] : []
}
