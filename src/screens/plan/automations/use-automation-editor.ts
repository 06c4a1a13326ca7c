import { useEffect, useRef, useState } from 'react'
import {
  type AutomationInput,
  closingIn,
  createAutomation,
  resumeAutomation,
  runAutomation,
  updateAutomation,
} from '../../../clients/automations-client.ts'
import { mayAsk } from '../../../clients/may-ask.ts'
import { readSchedule, saveRhythm } from '../../../clients/schedule-client.ts'
import { activeWorkspaceId, requestId, scopedStorage } from '../../../clients/workspace-scope.ts'
import type { ImageCollection } from '../../../models/collections/image-collection.ts'
import { AppError, messageOf } from '../../../models/core/app-error.ts'
import { listOf } from '../../../models/core/json.ts'
import { normalizeCreatorOptions } from '../../../models/creator/creator-looks.ts'
import type { SlideFormat } from '../../../models/decks/slide-format.ts'
import type { ContentLanguage } from '../../../models/language/content-language.ts'
import {
  AUTOMATION_CHANNELS,
  type Automation,
  type AutomationChannel,
} from '../../../models/planning/automation.ts'
import type { AutomationsState, ListedAutomation } from '../../../models/planning/automation-views.ts'
import type { PostingRhythm } from '../../../models/planning/posting-rhythm.ts'
import { GALLERY_TEMPLATES } from '../../../models/starter/gallery-templates.ts'
import { addedRhythms, hasUsualTimes } from '../posting-defaults.ts'
import {
  type AutomationStep,
  automationIssues,
  autopilotCovers,
  type BackgroundSource,
  backgroundSourceOf,
  type TestRun,
} from './automation-flow.ts'

export type RecentDraft = ListedAutomation['recentDrafts'][number]

export interface AutomationEditorProps {
  initial: AutomationInput
  /** Null for a new one. */
  automationId: string | null
  /** What the next draft of a stored one is about; null also when all its topics are used. */
  nextTopic: string | null
  collections: readonly ImageCollection[]
  /** The brand's saved templates; null until they are read. */
  formats: readonly SlideFormat[] | null
  rhythms: readonly PostingRhythm[]
  /** All that the brand has. */
  automations?: readonly ListedAutomation[]
  /** After every save; with `close` the editor is done. */
  onSaved: (
    automation: Automation,
    outcome: {
      close: boolean
      /** Channels that got the usual times since it was opened. */
      newTimes: readonly AutomationChannel[]
    },
  ) => void
  /** Reads all automations anew. */
  readState: () => Promise<AutomationsState | null>
  /** Posting times were made for a channel. */
  onRhythmSaved: () => void
}

/** After about five minutes nobody has to wait for pictures before they can save. */
const LOOKS_TO_WAIT = 150
const QUICK_LOOKS = 5
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

const TYPED_KEY = 'radarez:automation-topics:v2'

/** An automation's topics. They outlast an end of the program, or of a phone's page, until they are saved or discarded. */
function useTopics(list: readonly string[], id: string | null) {
  const [storage] = useState(() => scopedStorage(localStorage, activeWorkspaceId()))
  const key = id ? `${TYPED_KEY}:${id}` : TYPED_KEY
  const [stored, setStored] = useState(() => list.join('\n'))
  const [text, setText] = useState(() => {
    const [from, typed] = listOf(JSON.parse(storage.getItem(key) ?? '[]'))
    // Topics that were changed elsewhere since are the newer ones.
    return from === stored ? String(typed) : stored
  })
  useEffect(() => {
    if (text === stored) return
    try {
      storage.setItem(key, JSON.stringify([stored, text]))
    } catch {
      // Without storage, they last as long as the page.
    }
    return () => storage.removeItem(key)
  }, [storage, key, stored, text])
  return [text, setText, setStored] as const
}

type ChosenPhotos = Pick<AutomationInput, 'images' | 'collections'>
const linksTo = ({ collections }: Pick<AutomationInput, 'collections'>, id: string) =>
  collections?.hook === id || collections?.body === id
const TEMPLATE_PHOTOS: ChosenPhotos = { images: 'starter', collections: null }

/** What needs no new photos, which only the computer keeps. */
const READY_SOURCES: readonly BackgroundSource[] = ['starter', 'collections', 'ai']
export const isOffered = (source: BackgroundSource): boolean =>
  mayAsk('collections') || READY_SOURCES.includes(source)

const withoutAutopilot = { delivery: 'approval', autopilotConsent: undefined, autopilot: null } as const

const channelsWithoutTimes = (channels: readonly AutomationChannel[], rhythms: readonly PostingRhythm[]) =>
  channels.filter(
    (channel) => !rhythms.some((rhythm) => rhythm.channel === channel && rhythm.times.length > 0),
  )

/** A template that was deleted since, or dropped by an update, is shown nowhere, so nobody could take it off. */
function withoutGone(value: AutomationInput, formats: readonly SlideFormat[] | null): AutomationInput {
  const { look } = value
  const formatIds = look.formatIds.filter((id) => !formats || formats.some((format) => format.id === id))
  const templateIds = look.templateIds.filter((id) =>
    GALLERY_TEMPLATES.some((template) => template.id === id),
  )
  const isSame = formatIds.length === look.formatIds.length && templateIds.length === look.templateIds.length
  return isSame ? value : { ...value, look: { templateIds, formatIds } }
}

/** An automation while it is edited: what it says, what it still lacks, and its test run. */
export function useAutomationEditor({
  initial,
  automationId,
  nextTopic,
  collections,
  formats,
  rhythms,
  automations,
  onSaved,
  readState,
  onRhythmSaved,
}: AutomationEditorProps) {
  const [edited, setValue] = useState(initial)
  const value = withoutGone(edited, formats)
  const [savedId, setSavedId] = useState(automationId)
  const [deletedId, setDeletedId] = useState<string>()
  const [topicsText, setTopicsText, setStoredTopics] = useTopics(initial.topics.list, savedId)
  const [step, setStep] = useState<AutomationStep>(() => {
    const lacksTopics = initial.topics.mode === 'list' && !nextTopic
    return automationId && !lacksTopics && topicsText === initial.topics.list.join('\n') ? 'review' : 'topics'
  })
  /** Made for a test run: it pauses until its owner starts it. */
  const [isTrial, setIsTrial] = useState(false)
  const [idempotencyKey] = useState(requestId)
  const [saving, setSaving] = useState(false)
  /** German. */
  const [problem, setProblem] = useState('')
  const [source, setSource] = useState<BackgroundSource>(() => {
    const stored = backgroundSourceOf(initial, collections)
    return isOffered(stored) ? stored : 'collections'
  })
  /** As it was last written: not every language has the words before the brand's name. */
  const [closing, setClosing] = useState(initial.cta.text)
  /** What was chosen of each source that was left for another, the last one at the end. */
  const [leftPhotos] = useState(() => new Map<BackgroundSource, ChosenPhotos>())
  /** For photos that come late. */
  const shownSource = useRef(source)
  useEffect(() => {
    shownSource.current = source
  }, [source])
  const [testRun, setTestRun] = useState<TestRun | null>(null)
  const [testDraft, setTestDraft] = useState<RecentDraft | null>(null)
  /** Why automatic posting went off by itself. */
  const [autopilotNote, setAutopilotNote] = useState('')
  const content = JSON.stringify([edited, topicsText, source])
  const [savedContent, setSavedContent] = useState(() =>
    JSON.stringify([initial, initial.topics.list.join('\n'), source]),
  )
  /** A test run saves them, and so does a save that then fails: their owner hears of them at the end. */
  const newTimes = useRef<readonly AutomationChannel[]>([])
  /** A later test run, or the end of the editor, leaves the earlier one to itself. */
  const round = useRef(0)
  useEffect(
    () => () => {
      round.current = -1
    },
    [],
  )

  const topics = topicsText
    .split('\n')
    .map((topic) => topic.trim())
    .filter(Boolean)
  const submitted: AutomationInput = {
    ...value,
    creatorOptions: normalizeCreatorOptions(value.creatorOptions),
    topics: { ...value.topics, list: topics },
  }
  /** As it was opened or last saved: another window may have changed the rest. */
  const [basis, setBasis] = useState({ ...submitted, topics: initial.topics })
  const issues = automationIssues(submitted, { topics, collections })
  const [firstIssue] = issues
  const followsTimes = value.schedule.source === 'rhythm'
  const withoutTimes = followsTimes ? channelsWithoutTimes(value.channels, rhythms) : []
  const added = addedRhythms(value.channels, withoutTimes, rhythms, automations)
  const followed = [...rhythms, ...added.filter((rhythm) => !hasUsualTimes(rhythm))]
    .filter(({ enabled, channel }) => enabled !== false && value.channels.includes(channel))
    .sort((a, b) => (a.channel < b.channel ? -1 : 1))
  const offeredTimes = [...new Set(followed.flatMap(({ times }) => times))].sort()
  const chosenTimes = value.schedule.times
  const filledTimes = !followsTimes
    ? chosenTimes
    : chosenTimes.length === 0
      ? offeredTimes
      : offeredTimes.filter((time) => chosenTimes.includes(time))

  const change = (fields: Partial<AutomationInput>) => setValue((last) => ({ ...last, ...fields }))

  /** Whoever only looks at another source has their photos again when they come back. */
  function leavePhotos(): void {
    const { images, collections } = value
    leftPhotos.delete(source)
    if (images !== 'collection' || collections) leftPhotos.set(source, { images, collections })
  }

  /** Whether what was agreed to and is still stored holds for these channels. */
  const isAgreedFor = (channels: AutomationChannel[]) =>
    savedId !== null && autopilotCovers({ ...basis, channels })

  /** Only looked at without it: a phone couldn't agree to it anew. */
  function takeAutopilotBack(channels: AutomationChannel[]): void {
    const { delivery, autopilot, autopilotConsent, autopilotAccounts } = basis
    change({ channels, delivery, autopilot, autopilotConsent, autopilotAccounts })
    setAutopilotNote('')
  }

  /** Deleted elsewhere: its owner decides whether it begins anew. */
  function keepDeleted(id: string): never {
    setSavedId(null)
    setDeletedId(id)
    // What was agreed to for the deleted one doesn't hold for a new one.
    change(withoutAutopilot)
    setAutopilotNote('')
    throw new AppError('Diese Automation wurde inzwischen gelöscht. Du kannst sie neu starten.')
  }

  async function save({ paused = false } = {}): Promise<Automation> {
    // Another brand may be opened between two of these steps.
    const workspaceId = activeWorkspaceId()
    // Asked anew: times that were not read yet must not be replaced.
    const known = withoutTimes.length > 0 ? (await readSchedule(workspaceId)).rhythms : []
    const stillWithout = channelsWithoutTimes(withoutTimes, known)
    const added = addedRhythms(value.channels, stillWithout, known, automations)
    for (const { timezone, ...rhythm } of added) await saveRhythm(rhythm, { timezone, workspaceId })
    const usual = added.filter(hasUsualTimes).map(({ channel }) => channel)
    newTimes.current = [...newTimes.current, ...usual]
    if (added.length > 0) onRhythmSaved()
    // A template that was deleted since is no change of theirs.
    const basedOn = withoutGone(basis, formats)
    const automation = savedId
      ? await updateAutomation(savedId, submitted, { basedOn, workspaceId }).catch((error) => {
          if (error instanceof AppError && error.code === 'automation-missing') keepDeleted(savedId)
          throw error
        })
      : await createAutomation(submitted, { workspaceId, idempotencyKey, paused, startsAgain: deletedId })
    setSavedId(automation.id)
    if (!savedId) setIsTrial(paused)
    setBasis(submitted)
    // Without those that were added elsewhere: this text would strike them off after a reload.
    setStoredTopics([...new Set(topics)].join('\n'))
    // What was typed meanwhile is not saved.
    setSavedContent(content)
    return automation
  }

  async function followTestRun(automationId: string, runId: string, isCurrent: () => boolean): Promise<void> {
    for (let look = 0; ; look++) {
      await wait(look < QUICK_LOOKS ? 800 : 2000)
      if (!isCurrent()) return
      if (look === LOOKS_TO_WAIT) setSaving(false)
      const state = await readState()
      const automation = state?.automations.find(({ id }) => id === automationId)
      const run = automation?.runs.find(({ id }) => id === runId)
      if (!isCurrent()) return
      if (state && !automation) keepDeleted(automationId)
      if (!run) continue
      setTestRun(run)
      if (run.state === 'queued' || run.state === 'generating') continue
      setTestDraft(automation?.recentDrafts.find(({ draftId }) => draftId === run.draftId) ?? null)
      return
    }
  }

  return {
    value,
    change,
    topics,
    topicsText,
    setTopicsText,
    step,
    setStep,
    isSaved: savedId !== null,
    isStarted: savedId !== null && !isTrial,
    saving,
    problem,
    setProblem,
    source,
    setSource,
    /** Leads to another source. False when nothing was chosen of it so far. */
    changeSource(next: BackgroundSource): boolean {
      const photos = next === 'starter' ? TEMPLATE_PHOTOS : leftPhotos.get(next)
      leavePhotos()
      setSource(next)
      if (photos) change(photos)
      return photos !== undefined
    },
    /** Another automation's photos were only proposed here: what is added for this one must not go out with that one. */
    isOfAnother: (collectionId: string): boolean =>
      !linksTo(initial, collectionId) &&
      (automations ?? []).some((other) => other.id !== savedId && linksTo(other, collectionId)),
    /** Whoever has chosen another source while they were uploaded keeps that, and finds them on the way back. */
    takeUploaded(photos: ChosenPhotos): void {
      if (shownSource.current === 'upload') change(photos)
      else leftPhotos.set('upload', photos)
    },
    /** Without a template, every slide gets an AI picture. Many take one off only to choose another. */
    chooseLook(look: AutomationInput['look']): void {
      const isCustom = look.templateIds.length + look.formatIds.length === 0
      if (isCustom === (value.images === 'ai')) change({ look })
      else if (isCustom) {
        leavePhotos()
        setSource('ai')
        change({ look, images: 'ai', collections: null })
      } else {
        const [last, photos] = [...leftPhotos].at(-1) ?? ['starter', TEMPLATE_PHOTOS]
        setSource(last)
        change({ look, ...photos })
      }
    },
    setClosing(text: string): void {
      setClosing(text)
      change({ cta: { ...value.cta, text } })
    },
    setLanguage: (language: ContentLanguage) =>
      change({ language, cta: { ...value.cta, text: closingIn(language, closing) } }),
    issues,
    isChanged: content !== savedContent,
    followsTimes,
    /** Channels that have none, and get these with the next save. */
    usualTimesFor: added.filter(hasUsualTimes).map(({ channel }) => channel),
    offeredTimes,
    filledTimes,
    /** Of channels that have it in different places, the first one counts. */
    zoneOf: (time: string) => followed.find(({ times }) => times.includes(time))?.timezone ?? '',
    testRun,
    testDraft,
    autopilotNote,

    toggleTime(time: string): void {
      // Chosen times that no longer exist don't count.
      const next = filledTimes.includes(time)
        ? filledTimes.filter((other) => other !== time)
        : [...filledTimes, time].sort()
      if (next.length === 0) return
      // All of them: also those that are added later.
      const times = next.length === offeredTimes.length ? [] : next
      change({ schedule: { ...value.schedule, times } })
    },
    setChannels(chosen: AutomationChannel[]): void {
      // One that was taken off and chosen again comes last.
      const channels = AUTOMATION_CHANNELS.filter((channel) => chosen.includes(channel))
      if (autopilotNote && isAgreedFor(channels)) {
        takeAutopilotBack(channels)
        return
      }
      const isUncovered = value.delivery === 'autopilot' && !autopilotCovers({ ...value, channels })
      change({
        channels,
        ...(isUncovered ? { ...withoutAutopilot, autopilotAccounts: undefined } : {}),
      })
      if (isUncovered) setAutopilotNote('Kanäle geändert – bestätige den Autopilot bitte neu.')
    },
    isAgreed: isAgreedFor(value.channels),
    takeAutopilotBack: () => takeAutopilotBack(value.channels),
    /** With the accounts that the user has agreed to; without them it goes off. */
    setAutopilot(autopilotAccounts?: AutomationInput['autopilotAccounts']): void {
      setAutopilotNote('')
      const autopilot = { consentAt: '', consentVersion: 0, channels: [...value.channels] }
      change({
        ...(autopilotAccounts
          ? { delivery: 'autopilot', autopilotConsent: true, autopilot }
          : withoutAutopilot),
        autopilotAccounts,
      })
    },

    async saveAndClose(): Promise<void> {
      if (firstIssue) {
        setStep(firstIssue.step)
        return
      }
      setSaving(true)
      setProblem('')
      try {
        const automation = await save()
        const isToStart = (isTrial || !savedId) && automation.status === 'paused'
        const started = isToStart ? await resumeAutomation(automation.id, automation.workspaceId) : automation
        onSaved(started, { close: true, newTimes: newTimes.current })
      } catch (error) {
        setProblem(messageOf(error))
      } finally {
        setSaving(false)
      }
    },
    async startTestRun(): Promise<void> {
      if (firstIssue) {
        setStep(firstIssue.step)
        return
      }
      const own = ++round.current
      const isCurrent = () => round.current === own
      setSaving(true)
      setProblem('')
      setTestDraft(null)
      try {
        const automation = await save({ paused: true })
        // Nobody would see what it costs.
        if (!isCurrent()) return
        onSaved(automation, { close: false, newTimes: newTimes.current })
        setTestRun({ state: 'queued' })
        const { run } = await runAutomation(automation.id)
        if (!isCurrent()) return
        setTestRun(run)
        await followTestRun(automation.id, run.id, isCurrent)
      } catch (error) {
        const code = error instanceof AppError ? error.code : undefined
        if (isCurrent()) setTestRun({ state: 'failed', error: { code, message: messageOf(error) } })
      } finally {
        if (isCurrent()) setSaving(false)
      }
    },
  }
}

export type EditedAutomation = ReturnType<typeof useAutomationEditor>
