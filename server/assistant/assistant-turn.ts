import type { GenerateSelected, StructuredTaskModule } from '../../src/models/ai/structured-task.ts'
import {
  AGENT_ACTIONS,
  AGENT_FIELD_TYPES,
  type AssistantAction,
  type AssistantActionType,
  type AssistantField,
  type AssistantFieldType,
  type AssistantForm,
  type AssistantTurn,
} from '../../src/models/assistant/assistant-actions.ts'
import { isAsShown } from '../../src/models/assistant/describe-slide.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { deepEqual } from '../../src/models/core/deep-values.ts'
import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { foldText, textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import {
  CONTENT_LANGUAGE_CODES,
  contentLanguageFromName,
} from '../../src/models/language/content-language.ts'
import { AUTOMATION_CHANNELS, TOPIC_MODES } from '../../src/models/planning/automation.ts'
import {
  AGENT_TASK,
  type AssistantRequest,
  agentInput,
  answersOffline,
  clip,
  MAX_ACTIONS,
} from './assistant-input.ts'
import { agentPrompt, agentSchema } from './assistant-prompt.ts'
import { stubAgentTurn } from './offline-turn.ts'

const MAX_FIELDS = 6
const MAX_OPTIONS = 12
/** New texts for every slide of the longest slideshow have room. What is longer would hold up the window. */
const MAX_ARGS_LENGTH = 60_000

/** Answers one chat message. Nothing is done here: the interface runs the actions through its own commands. */
export async function handleAgentTurn(
  request: JsonRecord,
  { generate, stub = answersOffline() }: { generate: GenerateSelected; stub?: boolean },
): Promise<AssistantTurn> {
  const input = agentInput(request)
  const turn = validateAgentTurn(stub ? stubAgentTurn(input) : await generate(input))
  const areOthers = turn.actions.some(({ type }) => RENEWS_SLIDES.has(type))
  return areOthers ? turn : { ...turn, actions: turn.actions.map(onlyNewTexts(input.context)) }
}

/** After these, a slide says something else than the one that was read by its number. */
const RENEWS_SLIDES: ReadonlySet<AssistantActionType> = new Set([
  'editor.rewrite',
  'editor.addSlide',
  'slideshow.create',
  'brand.switch',
])

/**
 * Many models also name the texts that stay, as they read them. Whoever has written there since would have the earlier
 * ones back.
 */
const onlyNewTexts =
  ({ draft, storyboard }: JsonRecord) =>
  (action: AssistantAction): AssistantAction => {
    const read = { 'editor.setTexts': draft, 'storyboard.propose': storyboard }[textForm(action.type)]
    const slides = recordsOf(recordOf(read).slides)
    const changes = recordsOf(action.args.changes).flatMap(({ slide, ...texts }) => {
      const before = recordOf(slides[Number(slide) - 1])
      const isRepeated = (text: unknown, whole: unknown) =>
        textForm(text).trim() === textForm(whole).trim() || isAsShown(text, whole)
      const others = Object.entries(texts).filter(([field, text]) => !isRepeated(text, before[field]))
      return others.length > 0 ? { slide, ...Object.fromEntries(others) } : []
    })
    return read && changes.length > 0 ? { ...action, args: { ...action.args, changes } } : action
  }

export const structuredAgentTask: StructuredTaskModule = (request) => {
  if (request.task !== AGENT_TASK) return null
  return {
    prompt: agentPrompt(request as AssistantRequest),
    schema: agentSchema(),
    validate: (answer) => ({ ...validateAgentTurn(answer) }),
    fast: true,
  }
}

/** What is usable of an answer, however a model wrote it. */
export function validateAgentTurn(answer: unknown): AssistantTurn {
  const { reply, status, ask, actions: wished, undone: leftOut } = recordOf(answer)
  // Some models write a single one without its list.
  const named = isRecord(wished) ? [wished] : listOf(wished)
  const actions = named.filter((action, index) => !isNamedAgain(action, named.slice(0, index)))
  const read = actions.map(readAction)
  const done = lastSlideFirst(read.flat().slice(0, MAX_ACTIONS))
  const undone = actions.flatMap((action, index) => {
    const label = clip(recordOf(action).label, 140)
    const wished = read[index] ?? []
    return label && (wished.length === 0 || wished.some((each) => !done.includes(each))) ? [label] : []
  })
  // Whoever asked the model has read its answer before, and kept only what can be done.
  undone.push(...listOf(leftOut).map((label) => clip(label, 140)))
  const turn: AssistantTurn = {
    reply: clip(reply, 1600),
    status: clip(status, 140),
    ask: readForm(recordOf(ask)),
    actions: done,
    ...(undone.length > 0 && { undone: undone.slice(0, MAX_ACTIONS) }),
  }
  // Asked once more, the model may write the same without its slip. What there is not would only fail again.
  const isGarbled = actions.map(recordOf).some(({ type, args }) => knownType(type) && !parseArgs(args))
  const isLost = actions.some((action) => /^navigate$|\w\.\w/.test(textForm(recordOf(action).type)))
  const isUntold = undone.length === 0 && (!turn.reply || isLost)
  // The publishing panel alone would show slides that were to be changed first.
  const isOfUse = turn.actions.some(({ type }) => !isGarbled || type !== 'publish.open')
  if ((isGarbled || isUntold) && !turn.ask && !isOfUse) {
    throw new AppError('Der Assistent hat gerade nicht geantwortet. Versuch es noch einmal.')
  }
  return turn
}

/**
 * Two of the same automation would post twice, and two of the same picture be paid for. The service itself refuses a
 * second run.
 */
function isNamedAgain(action: unknown, earlier: readonly unknown[]): boolean {
  const { type, args } = recordOf(action)
  return (
    /^(?:automation\.(?!run$)|editor\.replaceImage$)/.test(textForm(type)) &&
    earlier.map(recordOf).some((other) => deepEqual([other.type, other.args], [type, args]))
  )
}

function readForm({ id, title, submit, fields }: JsonRecord): AssistantForm | null {
  const read = listOf(fields).slice(0, MAX_FIELDS).flatMap(readField)
  if (read.length === 0) return null
  const taken = new Set<string>()
  for (const field of read) {
    // The answers are kept by these ids.
    while (taken.has(field.id)) field.id += '_'
    taken.add(field.id)
  }
  return { id: clip(id, 40) || 'ask', title: clip(title, 200), submit: clip(submit, 40), fields: read }
}

function readField(value: unknown, index: number): AssistantField[] {
  const given = recordOf(value)
  const field: AssistantField = {
    id: clip(given.id, 40).replace(/[^\w-]/g, '') || `f${index + 1}`,
    label: clip(given.label, 140),
    type: AGENT_FIELD_TYPES.find((type): type is AssistantFieldType => type === given.type) ?? 'text',
    options: listOf(given.options)
      .slice(0, MAX_OPTIONS)
      .map((option) => (isRecord(option) ? option : { value: option }))
      .map((option) => ({
        value: clip(option.value, 160),
        label: clip(option.label || option.value, 80),
        hint: clip(option.hint, 140),
      }))
      .filter((option) => option.value),
    value: clip(Array.isArray(given.value) ? given.value.join('|') : given.value, 400),
    placeholder: clip(given.placeholder, 120),
    required: given.required === true,
  }
  field.value = shownValue(field)
  const needsOptions = field.type === 'choice' || field.type === 'multi'
  return field.label && (field.options.length > 0 || !needsOptions) ? [field] : []
}

/** What its field shows of a recommendation. The rest would be sent unseen. */
function shownValue({ type, options, value }: AssistantField): string {
  const named = (said: string) => {
    const words = foldText(said.trim())
    return options.filter((option) => [option.value, option.label].map(foldText).includes(words)).slice(0, 1)
  }
  const valuesOf = (chosen: AssistantField['options']) => chosen.map((option) => option.value).join('|')
  switch (type) {
    case 'image':
      // Nothing is loaded from an address that a model names.
      return value.startsWith('/media/') ? value : ''
    case 'time':
      return timeOfDay(value)[0] ?? ''
    case 'number':
      return /\d+/.exec(value)?.[0] ?? ''
    case 'confirm':
      return String(switchOf(value) ?? false)
    case 'choice':
      return valuesOf(named(value))
    case 'multi':
      return valuesOf(value.split(/[|,]/).flatMap(named))
    default:
      return value
  }
}

const knownType = (type: unknown) => AGENT_ACTIONS.find((each): each is AssistantActionType => each === type)

/** Its person is asked before each slide goes, by the number that they named. Earlier ones would move it. */
function lastSlideFirst(actions: AssistantAction[]): AssistantAction[] {
  if (actions.some(({ type }) => type === 'editor.addSlide')) return actions
  const removals = actions
    .filter(({ type }) => type === 'editor.removeSlide')
    .sort((a, b) => Number(a.args.slide) - Number(b.args.slide))
  return actions.map((action) => (action.type === 'editor.removeSlide' ? removals.pop()! : action))
}

/** What it names for several slides at once is done for each of them. */
function readAction(value: unknown): AssistantAction[] {
  const { type, label, args } = recordOf(value)
  const known = knownType(type)
  const read = known && parseArgs(args)
  if (read) giveOwnNames(read, known)
  if (read && known === 'brand.update') readBrandWish(read)
  if (read && /^automation\.(?:create|update)$/.test(known)) readSwitches(read)
  const isEmpty = read && known === 'automation.update' && !readAutomationWish(read)
  // Without the days that can't be read, an automation would post on every one.
  const isUnread = read && listOf(read.weekdays).includes(Number.NaN)
  if (!read || isUnread || (isEmpty && read.paused !== false)) return []
  const action = { type: isEmpty ? 'automation.resume' : known, label: clip(label, 140) }
  return forEachSlide(read).map((args) => ({ ...action, args }))
}

const forEachSlide = (wish: JsonRecord): JsonRecord[] =>
  Array.isArray(wish.slide) ? wish.slide.map((slide) => ({ ...wish, slide })) : [wish]

// Models name some fields as CONTEXT or another action does, and many fill every one.

const OTHER_NAMES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  'brand.switch': { id: 'workspaceId', brand: 'workspaceId', name: 'workspaceId' },
  'brand.update': { id: 'workspaceId', name: 'brand', language: 'contentLanguage' },
  'automation.create': { brand: 'workspaceId' },
  'automation.': { automationId: 'id' },
  'editor.': { id: 'draftId', slideshow: 'draftId' },
  'editor.addSlide': { text: 'body' },
  'editor.removeSlide': { slides: 'slide' },
  'editor.setCaption': { caption: 'text' },
  'editor.replaceImage': { slides: 'slide' },
  'publish.open': { id: 'draftId', slideshow: 'draftId', name: 'draftId', title: 'draftId' },
}

function giveOwnNames(wish: JsonRecord, type: AssistantActionType): void {
  const names = { ...OTHER_NAMES[type.replace(/\w+$/, '')], ...OTHER_NAMES[type] }
  for (const [other, own] of Object.entries(names)) {
    if (wish[other] === undefined) continue
    wish[own] ??= wish[other]
    delete wish[other]
  }
}

function readBrandWish(wish: JsonRecord): void {
  const { workspaceId: _id, ...fields } = wish
  const given = Object.entries(fields).filter(([, value]) => value !== undefined)
  const empty = given.filter(([, value]) => isNothing(value))
  // A single one may be what its person wants emptied.
  if (empty.length > 1 && empty.length < given.length) for (const [name] of empty) delete wish[name]
  // Not its language: "no" is Norwegian.
  for (const name of ['benefit', 'website', 'topics', 'cta']) if (isNone(wish[name])) wish[name] = ''
}

/** As a text, it would be posted. */
const isNone = (text: unknown) =>
  switchOf(text) === false || /^(?:none|keine?[nrs]?|ohne|[-–—])$/i.test(textForm(text).trim())

function readSwitches(wish: JsonRecord): void {
  if (wish.status === 'paused' || wish.status === 'active') wish.paused ??= wish.status === 'paused'
  if (wish.delivery) wish.autopilot ??= wish.delivery === 'autopilot'
  // The last slide may go, and come back as it was. What a model left empty beside others stays.
  const isAlone = Object.keys(wish).every((name) => name === 'id' || name === 'cta')
  if (isNone(wish.cta) || (wish.cta === '' && isAlone)) wish.cta = false
  else if (wish.cta === '') delete wish.cta
  else if (switchOf(wish.cta)) wish.cta = true
}

/** False when no setting would change, which would be told as done. */
function readAutomationWish(wish: JsonRecord): boolean {
  // Of any other, the automation would get a default that nobody asked for.
  for (const [name, choices] of Object.entries(AUTOMATION_CHOICES)) {
    if (!choices.some((choice) => choice === wish[name])) delete wish[name]
  }
  // What an automation would be left without is no wish.
  for (const [name, value] of Object.entries(wish)) if (isNothing(value)) delete wish[name]
  // Topics that are named take the place of others that never end: its person has to see that.
  if (wish.topics !== undefined) wish.topicsMode ??= 'list'
  return wish.paused === true || AUTOMATION_FIELDS.some((name) => wish[name] !== undefined)
}

/** Collections are chosen on the automation's own page. */
const AUTOMATION_CHOICES = {
  images: ['starter', 'ai', 'own'],
  topicsMode: TOPIC_MODES,
  language: CONTENT_LANGUAGE_CODES,
}
const AUTOMATION_FIELDS = [
  ...['name', 'topicsMode', 'theme', 'topics', 'templateId', 'templateIds', 'images', 'slideCount', 'times'],
  ...['weekdays', 'channels', 'autopilot', 'cta', 'language'],
]

const isNothing = (value: unknown) =>
  value === '' || value === 0 || (Array.isArray(value) && value.length === 0)

/** Models also write these as texts. */
const SWITCHES = ['autopilot', 'logo', 'paused']
const LISTS = ['slides', 'topics', 'times', 'weekdays', 'channels', 'templateIds']
/** Also "TikTok/Instagram", but not "2/5". */
const AND = /\s*(?:[,&+|]|(?<!\d\s*)\/|\b(?:und|and)\b)\s*/i
/** They name them as people do: TikTok. */
const CHANNELS = ['channels', 'channel', 'platform']
const LANGUAGES = ['language', 'contentLanguage']
const WEEKDAYS = [
  ['sonntag', 'sunday'],
  ['montag', 'monday'],
  ['dienstag', 'tuesday'],
  ['mittwoch', 'wednesday'],
  ['donnerstag', 'thursday'],
  ['freitag', 'friday'],
  ['samstag', 'sonnabend', 'saturday'],
]

function switchOf(value: unknown): boolean | undefined {
  if (/^(?:true|yes|ja|on|an|ein)$/i.test(String(value))) return true
  return /^(?:false|no|nein|off|aus)$/i.test(String(value)) ? false : undefined
}

const partsOf = (said: unknown, by: RegExp): unknown[] =>
  typeof said === 'string' ? said.split(by).filter(Boolean) : [said]

/** What is null wasn't wished for. */
function readArg(name: string, value: unknown): unknown {
  if (value === null) return undefined
  if (SWITCHES.includes(name)) return switchOf(value)
  if (LANGUAGES.includes(name)) {
    // Also "de-CH".
    return contentLanguageFromName(value) ?? contentLanguageFromName(String(value).split(/[-_]/)[0]) ?? value
  }
  if (name === 'slideCount') return Number(numbersIn(value)[0]) || undefined
  if (name === 'position') return placeOf(value)
  const others = /^slides?$/.test(name) && othersThan(value)
  if (others) return others
  if (name === 'slide') {
    const named = [value].flat().flatMap(numbersIn)
    return named.length > 1 ? named : named[0]
  }
  if (name === 'changes') {
    const changes = (isRecord(value) ? [value] : recordsOf(value))
      .map(({ text, ...change }) => (text === undefined ? change : { body: text, ...change }))
      .flatMap(forEachSlide)
    // Some name a slide once for its title, and once more for its text.
    return [...Map.groupBy(changes, ({ slide }) => slide).values()].map((same) => Object.assign({}, ...same))
  }
  if (!LISTS.includes(name)) return CHANNELS.includes(name) ? channelOf(value) : value
  // Of a single value, nothing would be read.
  const list = (Array.isArray(value) ? value : partsOf(value, /\s*,\s*/)).flatMap((each) =>
    // These may hold an "and" of their own.
    name === 'topics' || name === 'templateIds' ? [each] : partsOf(each, AND),
  )
  if (name === 'channels') {
    const named = list.map(channelOf)
    // Its person shall agree to no other beside them. Others alone are refused by name.
    const known = named.filter((channel) => AUTOMATION_CHANNELS.some((each) => each === channel))
    return known.length > 0 ? known : named
  }
  if (name === 'times') return list.flatMap(timeOfDay)
  if (name === 'weekdays') return list.flatMap(weekdaysIn)
  return name === 'slides' ? list.flatMap(numbersIn) : list
}

/** Also "Insta" and "YouTube Shorts". */
function channelOf(named: unknown): string {
  const said = String(named).toLowerCase()
  const letters = said.replace(/[^a-z]/g, '')
  const isMeant = (channel: string) => channel.startsWith(letters) || letters.startsWith(channel)
  return (letters && AUTOMATION_CHANNELS.find(isMeant)) || said
}

/** "19 Uhr" is 19:00, and so is "7 pm"; "24 Uhr" is 00:00. What is no time is left out: nobody shall agree to it. */
function timeOfDay(named: unknown): string[] {
  const [, said, minute = '00', half] =
    /^(\d|[01]\d|2[0-4])(?:[:.]([0-5]\d))?(?::00)?\s*(?:Uhr|([ap])\.?m\.?)?$/i.exec(textForm(named).trim()) ??
    []
  if (!said) return []
  const hour = half ? (Number(said) % 12) + (half.toLowerCase() === 'p' ? 12 : 0) : Number(said) % 24
  return [`${String(hour).padStart(2, '0')}:${minute}`]
}

/** Sunday is 0, and for some the seventh. */
function weekdayOf(named: unknown): unknown {
  const said = textForm(named).trim().toLowerCase().replace(/[s.]$/, '')
  const day =
    said.length > 1 ? WEEKDAYS.findIndex((names) => names.some((name) => name.startsWith(said))) : -1
  if (day >= 0) return day
  return Number.isInteger(Number(named)) ? Number(named) % 7 : named
}

const SEVERAL_DAYS: readonly (readonly [RegExp, string])[] = [
  [/^(?:wochenenden?|weekends?)$/i, 'Sa-So'],
  [/^(?:(?:werk|wochen)tag(?:s|en?)?|unter der woche|weekdays?)$/i, 'Mo-Fr'],
  [/^(?:täglich|egal|alle(?: tage)?|tag|daily|any(?: ?day)?|all(?: days| week)?|(?:every)?day)$/i, 'So-Sa'],
]

/** "Mo-Fr" are five days, as "Monday through Friday" and "werktags" are, and "Wochenende" two. */
function weekdaysIn(named: unknown): unknown[] {
  const said = String(named)
    .trim()
    .replace(/^(?:am|an|on|every|each|jede[nrs]?) /i, '')
  const [first, last] = (SEVERAL_DAYS.find(([words]) => words.test(said))?.[1] ?? said)
    .split(/\s*(?:[-–]|\b(?:bis|to|through)\b)\s*/)
    .map(weekdayOf)
    .map(Number)
  if (first === undefined || ![first, last ?? first].every(Number.isInteger)) return [Number.NaN]
  const count = last === undefined ? 1 : ((last - first + 7) % 7) + 1
  return Array.from({ length: count }, (_, index) => (first + index) % 7)
}

/** "2-5" are four slides, as "Slide 2 bis 5" are, "Slide 2 und 4" two, and "Slide 2 of 5" one. */
function numbersIn(named: unknown): unknown[] {
  const said = String(named).replace(/(\d)\s*(?:\/|of|von)\s*\d+$/i, '$1')
  const [, first, last] = /^\D*(\d{1,2})\s*(?:[-–]|bis|to)\s*(\d{1,2})$/.exec(said) ?? []
  const count = Number(last) - Number(first) + 1
  if (count > 0) return Array.from({ length: count }, (_, index) => Number(first) + index)
  const numbers = typeof named === 'string' ? said.match(/\d+/g) : null
  return numbers?.map(Number) ?? [named]
}

/** "Slide 3" is the third place, "after slide 2" as well, and "start" the first. */
function placeOf(named: unknown): unknown {
  const said = String(named)
  const [, after, place] = /^(after|behind|nach|hinter)?[^\d-]*(\d+)/i.exec(said) ?? []
  if (place) return Math.max(1, Number(place) + (after ? 1 : 0))
  return /^(?:start|begin|first|top|anfang|erste)/i.test(said) ? 1 : named
}

/** "All except 1 and 3" are the others. Those that a slideshow hasn't are left out by its editor. */
function othersThan(named: unknown): unknown[] | null {
  const [meant = '', spared] = String(named).split(/\s*(?:except|außer|bis auf)\s*/i)
  if (spared === undefined) return null
  const all = Array.from({ length: MAX_SLIDES }, (_, index) => index + 1)
  const left = partsOf(spared, AND).flatMap(numbersIn)
  return (/\d/.test(meant) ? numbersIn(meant) : all).filter((slide) => !left.includes(slide))
}

/** Texts of several lines often come with their line breaks as they are, which JSON doesn't take. */
function withoutBareBreaks(json: string): string {
  let inText = false
  return json.replace(/\\.|"|\r?\n/gs, (found) => {
    if (found === '"') inText = !inText
    return inText && found.endsWith('\n') ? '\\n' : found
  })
}

function parseArgs(args: unknown): JsonRecord | null {
  const written = isRecord(args) ? JSON.stringify(args) : String(args || '{}')
  try {
    if (written.length > MAX_ARGS_LENGTH) return null
    const parsed: unknown = JSON.parse(withoutBareBreaks(written), readArg)
    return isRecord(parsed) ? parsed : null
  } catch {
    return null
  }
}
