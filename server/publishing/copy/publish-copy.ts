import { comesBack, type Recovery, recoveryOf } from '../../../src/models/ai/recovery.ts'
import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { saysOtherThings } from '../../../src/models/core/shared-words.ts'
import { storageProblem } from '../../../src/models/core/storage-problem.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { draftTopic } from '../../../src/models/drafts/draft-presentation.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { MAX_SLIDES } from '../../../src/models/drafts/slide-mapping.ts'
import { isUntranslated } from '../../../src/models/language/detect-language.ts'
import { copySourceHash } from '../../../src/models/publishing/publication-copy.ts'
import { LEGACY_WORKSPACE_ID } from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore, PublishCopyHooks } from '../../core/document-store.ts'
import { type CopyBasis, publishCopyBasis, quotesOldSlides, substantialChange } from './copy-basis.ts'
import { fallbackPublishCopy } from './copy-texts.ts'
import {
  applyPublishCopyEdit,
  type CopyField,
  isFilled,
  mergePublishCopy,
  normalizePublishCopy,
  PUBLISH_COPY_FIELDS,
  type PublishCopy,
  publishCopyFromSocialCopy,
} from './publish-copy-rules.ts'

// Keeps the post texts of every slideshow ready. Writing them into a draft changes what a publication was approved
// for, so they are held back while its publishing panel is open or a publication of it is on its way.

const DELAYS = {
  createMs: 1500,
  editMs: 8000,
  yieldMs: 20_000,
  retryMs: 600_000,
  /** After what its owner can see to at once, such as a credit that is used up. */
  seenToMs: 60_000,
  leaseMs: 600_000,
  flushMs: 60_000,
  afterPublicationMs: 250,
  afterStartMs: 5000,
}

/** A draft with such a publication must stay as it was approved. */
const BOUND_STATUSES: readonly unknown[] = [
  'ready',
  'scheduled',
  'preparing',
  'submitting',
  'publishing',
  'running',
  'rendering',
  'uploading',
  'youtube-only',
]

export interface CopyState {
  id: string
  workspaceId: string
  /** What the draft was about when its copy was last written. */
  basis: CopyBasis | null
  engine: 'ai' | 'local' | 'stub' | null
  error: string | null
  recovery?: Recovery | null
  /** The AI was away, or at its limit: asked again, it may well write them. */
  isAway?: boolean
  /** Epoch milliseconds before which simple texts are not replaced. */
  retryAfter: number | null
  generatedAt: string | null
  /** Waits to be written into the draft. */
  pending: PublishCopy | null
  /** Who wrote each text last, and when, in epoch milliseconds; with the program's own text that this took the place of. */
  typed?: Partial<Record<CopyField, { writer: string; at: number; instead?: string | undefined }>> | undefined
  /** What the slides said when a person last typed. */
  typedFor?: CopyBasis | undefined
  updatedAt: string
}

interface PublishCopyOptions {
  store: DocumentStore
  /** Has the AI write for both platforms. */
  generate: (draft: Draft) => Promise<JsonRecord>
  languageOf: (draft: Draft) => string
  draftBrandName: (draft: Draft) => string
  /** True while background work must leave the AI to others; `isAwaited` where somebody is about to post its slideshow. */
  mustWait: (isAwaited: boolean) => boolean
  stub?: () => boolean
  now?: () => number
}

type WorkReason = 'missing' | 'language' | 'unknown' | 'changed' | 'incomplete' | 'upgrade'

interface JobWish {
  force?: boolean
  fields?: readonly CopyField[]
}

export function createPublishCopyService({
  store,
  generate,
  languageOf,
  draftBrandName,
  mustWait,
  stub = () =>
    ['RADAREZ_AI_STUB', 'RADAREZ_CREATE_STUB', 'RADAREZ_PUBLISH_COPY_STUB'].some(
      (name) => process.env[name] === '1',
    ),
  now = Date.now,
}: PublishCopyOptions) {
  const states = new Map<string, CopyState>()
  const leases = new Map<string, number>()
  /** When somebody last wrote in each publishing panel that is still open. */
  const writtenAt = new Map<string, number>()
  const timers = new Map<string, NodeJS.Timeout>()
  const flushTimers = new Map<string, NodeJS.Timeout>()
  const queue = new Set<string>()
  const running = new Map<string, Promise<PublishCopy | null>>()
  const runningBasis = new Map<string, CopyBasis>()
  /** New texts that somebody has asked for, by what they are to replace. */
  const rewrites = new Map<string, Promise<PublishCopy | null>>()
  /** Changed while their copy was written. */
  const again = new Set<string>()
  let backgroundJobs = 0

  const time = () => new Date(now()).toISOString()
  const draftOf = (id: string) => store.get<Draft>('draft', id)
  const basisOf = (draft: Draft) => publishCopyBasis(draft, { language: languageOf(draft) })
  const hashOf = (draft: Draft): string => (Array.isArray(draft.slides) ? copySourceHash(draft) : '')

  function isEligible(draft: Draft | null): draft is Draft {
    const { length = 0 } = Array.isArray(draft?.slides) ? draft.slides : []
    if (!draft || draft.trashedAt || draft.example === true || isUntranslated(draft)) return false
    return length >= 2 && length <= MAX_SLIDES
  }

  function stateOf(id: string): CopyState {
    const known = states.get(id)
    if (known) return known
    const stored = store.get<CopyState>('publish-copy-state', id)
    const state: CopyState = {
      id,
      workspaceId: stored?.workspaceId ?? '',
      basis: stored?.basis ?? null,
      engine: stored?.engine ?? null,
      error: stored?.error ?? null,
      recovery: stored?.recovery ?? null,
      isAway: stored?.isAway ?? false,
      retryAfter: stored?.retryAfter ?? null,
      generatedAt: stored?.generatedAt ?? null,
      pending: normalizePublishCopy(stored?.pending),
      typed: stored?.typed,
      typedFor: stored?.typedFor,
      updatedAt: stored?.updatedAt ?? '',
    }
    states.set(id, state)
    return state
  }
  const storeState = (state: CopyState) => {
    state.updatedAt = time()
    store.put('publish-copy-state', { ...state })
  }

  const copyOf = (draft: Draft): PublishCopy | null =>
    stateOf(draft.id).pending ?? normalizePublishCopy(draft.publishCopy)

  const isLeased = (id: string) => (leases.get(id) ?? 0) > now()
  const isBound = (id: string) =>
    store
      .cachedList('publication')
      .some(
        ({ draftId, trashedAt, status }) => draftId === id && !trashedAt && BOUND_STATUSES.includes(status),
      )

  /** Whether the slides say something else than when the copy was written. */
  function isStale(
    copy: PublishCopy,
    engine: CopyState['engine'],
    previous: CopyBasis,
    present: CopyBasis,
  ): boolean {
    const own = PUBLISH_COPY_FIELDS.filter((field) => !copy.edited[field]).map((field) => copy[field])
    return (
      substantialChange(previous, present).substantial ||
      quotesOldSlides(own, previous, present, { areSlides: engine === 'local' })
    )
  }

  const isTyped = (copy: PublishCopy) => PUBLISH_COPY_FIELDS.every((field) => copy.edited[field])
  /** Whether the slides said something else when a person last typed. */
  function isTypedEarlier(draft: Draft): boolean {
    const { typedFor } = stateOf(draft.id)
    return (
      typedFor !== undefined && saysOtherThings(typedFor.slides.join(' '), basisOf(draft).slides.join(' '))
    )
  }

  /** Why a draft needs new copy, if it does. */
  function needsWork(draft: Draft): WorkReason | null {
    if (!isEligible(draft)) return null
    const copy = copyOf(draft)
    if (!copy) return 'missing'
    if (isTyped(copy)) return null
    if (copy.language && copy.language !== languageOf(draft)) return 'language'
    const { basis, engine, retryAfter } = stateOf(draft.id)
    const present = basisOf(draft)
    const known = basis ?? (copy.fingerprint === hashOf(draft) ? present : null)
    if (!known) return 'unknown'
    if (isStale(copy, engine, known, present)) return 'changed'
    const mayRetry = retryAfter === null || now() >= retryAfter
    if (PUBLISH_COPY_FIELDS.some((field) => !copy.edited[field] && !isFilled(copy, field))) {
      return mayRetry ? 'incomplete' : null
    }
    return !stub() && engine === 'local' && retryAfter !== null && mayRetry ? 'upgrade' : null
  }

  // Jobs: one in the background at a time, and never two for one draft.

  function later(map: Map<string, NodeJS.Timeout>, id: string, delayMs: number, work: () => void): void {
    clearTimeout(map.get(id))
    const timer = setTimeout(() => {
      map.delete(id)
      work()
    }, delayMs).unref()
    map.set(id, timer)
  }
  function cancelTimer(id: string): void {
    clearTimeout(timers.get(id))
    timers.delete(id)
  }

  function schedule(id: string, delayMs: number): void {
    if (running.has(id)) again.add(id)
    else if (!queue.has(id)) {
      later(timers, id, delayMs, () => {
        queue.add(id)
        startNext()
      })
    }
  }

  function startNext(): void {
    const [first] = queue
    // A post that is about to go out waits for its texts.
    const id = [...queue].find(isLeased) ?? first
    if (!id || backgroundJobs > 0) return
    queue.delete(id)
    backgroundJobs++
    // What failed is in the draft's state, and tried again with its next save.
    start(id, {})
      .catch(() => {})
      .finally(() => {
        backgroundJobs--
        startNext()
      })
  }

  function start(id: string, wish: JobWish): Promise<PublishCopy | null> {
    const before = running.get(id)
    const job = (async () => {
      await before?.catch(() => {})
      return await run(id, wish)
    })()
    running.set(id, job)
    const end = () => {
      if (running.get(id) !== job) return
      running.delete(id)
      if (!again.delete(id)) return
      const draft = draftOf(id)
      if (draft) noteDraft(draft)
    }
    job.then(end, end)
    return job
  }

  async function run(
    id: string,
    { force = false, fields: wished = [] }: JobWish,
  ): Promise<PublishCopy | null> {
    const draft = draftOf(id)
    if (!isEligible(draft)) return null
    if (!force && mustWait(isLeased(id))) {
      // Once this job has ended; until then it would only be noted.
      setImmediate(() => schedule(id, DELAYS.yieldMs))
      return null
    }
    const current = copyOf(draft)
    const begunAt = now()
    if (!force && !needsWork(draft)) return current
    const named = PUBLISH_COPY_FIELDS.filter((field) => wished.includes(field))
    const fields = (force && named.length > 0 ? named : PUBLISH_COPY_FIELDS).filter(
      (field) => force || !current?.edited[field],
    )
    if (fields.length === 0) return current

    const basis = basisOf(draft)
    const fingerprint = hashOf(draft)
    const language = languageOf(draft)
    const state = stateOf(id)
    /** The AI had no answer to nearly the same slides a moment ago. */
    const isInVain =
      !force &&
      state.engine === 'local' &&
      now() < (state.retryAfter ?? 0) &&
      !substantialChange(state.basis, basis).substantial
    runningBasis.set(id, basis)
    try {
      let texts = fallbackPublishCopy({ ...draft, brand: draftBrandName(draft) })
      let engine: CopyState['engine'] = 'stub'
      let failure: string | null = null
      let recovery: Recovery | null = null
      let isAway = false
      if (isInVain) {
        engine = 'local'
        failure = state.error
        recovery = state.recovery ?? null
        isAway = state.isAway ?? false
      } else if (!stub()) {
        try {
          const written = publishCopyFromSocialCopy(await generate(draft))
          if (!PUBLISH_COPY_FIELDS.every((field) => isFilled(written, field))) {
            throw new AppError('Die KI hat unvollständige Beitragstexte geliefert.')
          }
          texts = written
          engine = 'ai'
        } catch (error) {
          const message = messageOf(error) || 'Die Beitragstexte konnten nicht erstellt werden.'
          failure = message.slice(0, 300)
          recovery = recoveryOf(error)
          isAway = error instanceof AppError && comesBack(recovery, error.code)
          engine = 'local'
          if (force) {
            Object.assign(state, { error: failure, recovery })
            const details = { recovery }
            throw new AppError(failure, { code: 'generation-failed', cause: error, details })
          }
        }
      }

      const latest = draftOf(id)
      if (!isEligible(latest)) return null
      const present = copyOf(latest)
      // What was typed since stays, also when new texts were asked for.
      const replaced = fields.filter(
        (field) => !present?.edited[field] || String(present[field]) === String(current?.[field] ?? ''),
      )
      // Words from before that are still on their way don't take the place of those that were asked for.
      if (force) {
        const asked = replaced.map((field) => [field, { writer: 'ai', at: begunAt }])
        state.typed = { ...state.typed, ...Object.fromEntries(asked) }
      }
      const copy = mergePublishCopy(present, texts, {
        fields: replaced,
        force,
        language,
        fingerprint,
        generatedAt: time(),
        topic: draftTopic({ ...latest }),
        brand: draftBrandName(latest),
      })
      const hash = hashOf(latest)
      if (hash !== fingerprint) {
        if (isStale(copy, engine, basis, basisOf(latest))) again.add(id)
        else copy.fingerprint = hash
      }
      const isOwners = recovery && ['signin', 'key', 'connect', 'settings'].includes(recovery)
      const pauseMs = isOwners ? DELAYS.seenToMs : DELAYS.retryMs
      const retryAfter = engine === 'ai' ? null : isInVain ? state.retryAfter : now() + pauseMs
      Object.assign(state, {
        basis,
        engine,
        error: failure,
        recovery,
        isAway,
        retryAfter,
        generatedAt: copy.generatedAt,
      })
      writeCopy(latest, copy)
      return copy
    } finally {
      runningBasis.delete(id)
    }
  }

  function writeCopy(draft: Draft, copy: PublishCopy): void {
    const { id } = draft
    const state = stateOf(id)
    state.workspaceId = draft.workspaceId || state.workspaceId || LEGACY_WORKSPACE_ID
    // Until the disk has taken it, too: others would be paid for.
    state.pending = copy
    scheduleFlush(id)
    if (isLeased(id) || isBound(id)) storeState(state)
    else flush(id)
  }

  function scheduleFlush(id: string, delayMs?: number): void {
    const leaseLeft = (leases.get(id) ?? 0) - now()
    const wait = delayMs ?? (leaseLeft > 0 ? leaseLeft + 50 : DELAYS.flushMs)
    later(flushTimers, id, wait, () => {
      try {
        flush(id)
      } catch (error) {
        console.error('Post texts not written into their slideshow:', messageOf(error))
        // There may be room on the disk by then.
        if (storageProblem(error)) scheduleFlush(id)
      }
    })
  }

  /** Writes what was held back, once nothing relies on the draft as it is. */
  function flush(id: string): boolean {
    const state = stateOf(id)
    if (!state.pending) return false
    const draft = draftOf(id)
    if (!draft) {
      state.pending = null
      storeState(state)
      return false
    }
    if (isLeased(id) || isBound(id)) {
      scheduleFlush(id)
      return false
    }
    const { pending } = state
    try {
      store.transaction(() => {
        const copy = stamped(draft, pending, state.basis)
        state.pending = null
        storeState(state)
        store.put('draft', { ...draft, publishCopy: copy })
      })
    } catch (error) {
      state.pending = pending
      throw error
    }
    return true
  }

  /** Copy still fits after small changes: it then belongs to the draft as it is now. */
  function stamped(draft: Draft, copy: PublishCopy, basis: CopyBasis | null): PublishCopy {
    const hash = hashOf(draft)
    const { engine, typedFor } = stateOf(draft.id)
    // Nobody writes anew what a person typed: by what an AI once wrote for, it would never fit again.
    const fits =
      isTyped(copy) && typedFor
        ? !isTypedEarlier(draft)
        : basis && !isStale(copy, engine, basis, basisOf(draft))
    return hash && hash !== copy.fingerprint && fits ? { ...copy, fingerprint: hash } : copy
  }

  function noteDraft(draft: Draft): void {
    const { id } = draft
    if (!isEligible(draft)) {
      cancelTimer(id)
      return
    }
    const writtenFor = runningBasis.get(id)
    if (running.has(id)) {
      if (writtenFor && substantialChange(writtenFor, basisOf(draft)).substantial) again.add(id)
      return
    }
    const state = stateOf(id)
    if (state.pending) state.pending = stamped(draft, state.pending, state.basis)
    const reason = needsWork(draft)
    if (reason) schedule(id, reason === 'missing' ? DELAYS.createMs : DELAYS.editMs)
  }

  /** Takes over texts that another part of the service had written. False when nothing of them is of use. */
  function adopt(draft: Draft, result: JsonRecord, { onlyMissing = false } = {}): PublishCopy | null {
    const texts = publishCopyFromSocialCopy(result)
    if (!['title', 'instagram', 'tiktok'].every((field) => isFilled(texts, field as CopyField))) return null
    const current = copyOf(draft)
    const fields = PUBLISH_COPY_FIELDS.filter((field) => !onlyMissing || !isFilled(current, field))
    if (fields.length === 0) return null
    const copy = mergePublishCopy(current, texts, {
      fields,
      language: languageOf(draft),
      fingerprint: hashOf(draft),
      generatedAt: time(),
      topic: draftTopic({ ...draft }),
      brand: draftBrandName(draft),
    })
    const adopted = { basis: basisOf(draft), engine: 'ai', error: null, recovery: null, retryAfter: null }
    Object.assign(stateOf(draft.id), adopted, { generatedAt: copy.generatedAt })
    cancelTimer(draft.id)
    writeCopy(draft, copy)
    return copy
  }

  const hooks: PublishCopyHooks = {
    beforeDraftPut(next) {
      try {
        return carryCopy(next)
      } catch {
        // A save counts more than the copy beside it.
        return next
      }
    },
    afterPut(kind, document) {
      try {
        follow(kind, document as JsonRecord & { id: string })
      } catch (error) {
        console.error('Post texts not followed:', messageOf(error))
      }
    },
  }

  /** Editors save drafts without their copy; it stays with the draft all the same. */
  function carryCopy<T extends { id: string }>(next: T): T {
    if (!next.id || 'publishCopy' in next) return next
    const stored = draftOf(next.id)
    const copy = normalizePublishCopy(stored?.publishCopy)
    if (!stored || !copy) return next
    const draft = next as unknown as Draft
    const state = stateOf(next.id)
    const basis = state.basis ?? (copy.fingerprint === hashOf(stored) ? basisOf(stored) : null)
    const carried = Array.isArray(draft.slides) ? stamped(draft, copy, basis) : copy
    if (carried !== copy) state.basis ??= basis
    return { ...next, publishCopy: carried }
  }

  function follow(kind: string, document: JsonRecord & { id: string }): void {
    if (kind === 'draft') noteDraft(document as unknown as Draft)
    if (kind === 'publication') {
      const draftId = String(document.draftId ?? '')
      if (draftId && stateOf(draftId).pending) scheduleFlush(draftId, DELAYS.afterPublicationMs)
    }
    if (kind === 'social-copy') {
      setImmediate(() => {
        try {
          const draft = draftOf(document.id)
          if (!isEligible(draft) || running.has(draft.id)) return
          if (document.sourceHash && document.sourceHash !== hashOf(draft)) return
          adopt(draft, document)
        } catch (error) {
          console.error('Post texts not taken over:', messageOf(error))
        }
      })
    }
  }

  return {
    hooks,
    isEligible,
    flush,

    /** What the publishing panel shows. */
    view(draft: Draft): JsonRecord {
      const { id } = draft
      const copy = copyOf(draft)
      const state = stateOf(id)
      const isRunning = running.has(id)
      const isQueued = queue.has(id) || timers.has(id)
      const reason = isRunning || isQueued ? null : needsWork(draft)
      const isOfOthers =
        Boolean(copy?.fingerprint) && (copy?.fingerprint !== hashOf(draft) || needsWork(draft) === 'changed')
      const isOutdated = isRunning && isOfOthers
      // While the AI is needed elsewhere, nobody knows how long they take.
      const isSoon = isRunning || (isQueued && !mustWait(isLeased(id)))
      return {
        publishCopy: copy,
        status: isRunning ? 'running' : isQueued ? 'queued' : copy ? 'ready' : 'idle',
        pending: isRunning || isQueued,
        engine: state.engine,
        stale: Boolean(copy) && (reason === 'changed' || reason === 'language' || isOutdated),
        /** Others are about to take its place: what it says of the slides is no longer so. */
        outdated: isSoon && isOfOthers,
        /** A person typed some of it for slides that said something else. */
        typedEarlier: Object.values(copy?.edited ?? {}).includes(true) && isTypedEarlier(draft),
        held: state.pending !== null,
        writers: Object.fromEntries(
          Object.entries(state.typed ?? {}).map(([field, { writer }]) => [field, writer]),
        ),
        error: state.error,
        recovery: state.recovery ?? null,
        musicPreference: store.get<JsonRecord & { id: string }>('social-copy', id)?.musicPreference ?? null,
      }
    },

    /**
     * Begins at once where something is to be written and nothing is on its way. Answers what there is, also while the
     * draft is still kept as it was.
     */
    ensure(draft: Draft): PublishCopy | null {
      const { id } = draft
      const isOnItsWay = running.has(id) || queue.has(id) || timers.has(id)
      if (!isOnItsWay && needsWork(draft)) schedule(id, 0)
      return copyOf(draft)
    },

    /** Whether simple texts stand in for those that an AI will write once it is back. It is asked again. */
    areStandIns(draft: Draft): boolean {
      const { engine, isAway } = stateOf(draft.id)
      const copy = copyOf(draft)
      // An AI whose answers are of no use would be paid for each.
      if (!copy || isTyped(copy) || engine !== 'local' || !isAway) return false
      this.ensure(draft)
      return true
    },

    /** Words that were held up on their way, by a full disk or a lost connection, never replace newer ones of others. */
    edit(
      draft: Draft,
      input: JsonRecord,
      { writer: name, agesMs }: { writer?: unknown; agesMs?: unknown } = {},
    ): PublishCopy | null {
      const current = copyOf(draft)
      const state = stateOf(draft.id)
      const writer = textForm(name).slice(0, 80)
      const typed = { ...state.typed }
      const edit: JsonRecord = {}
      for (const field of PUBLISH_COPY_FIELDS) {
        const at = now() - Math.max(0, Number(recordOf(agesMs)[field]) || 0)
        const last = typed[field]
        // What lies ahead was noted before the clock was set back.
        const isNewer = last && last.writer !== writer && last.at > at && last.at <= now()
        if (!(field in input) || isNewer) continue
        const instead = current && !current.edited[field] ? String(current[field]) : last?.instead
        typed[field] = { writer, at, instead }
        edit[field] = input[field]
        // Others, such as the assistant, have said that a planned post keeps its text.
        if (writer) writtenAt.set(draft.id, at)
      }
      if (Object.keys(edit).length === 0) return current
      state.typed = typed
      state.typedFor = basisOf(draft)
      const binding = { language: languageOf(draft), fingerprint: hashOf(draft) }
      const typedCopy = applyPublishCopyEdit(current, edit, binding)
      // A key that was pressed by mistake and taken back: the text still follows its slides.
      for (const field of PUBLISH_COPY_FIELDS) {
        if (String(typedCopy[field]) === typed[field]?.instead) delete typedCopy.edited[field]
      }
      const copy = normalizePublishCopy(typedCopy)!
      writeCopy(draft, copy)
      return copy
    },

    /** Whoever asks again before there are others, as after closing the panel, waits for the same ones. */
    regenerate(id: string, fields: readonly unknown[] = []): Promise<PublishCopy | null> {
      const draft = draftOf(id)
      writtenAt.set(id, now())
      const wish = JSON.stringify([id, fields, draft && [hashOf(draft), copyOf(draft)]])
      const asked =
        rewrites.get(wish) ??
        start(id, { force: true, fields: fields as CopyField[] }).finally(() => rewrites.delete(wish))
      rewrites.set(wish, asked)
      return asked
    },

    /** Keeps the draft as it is while its publishing panel is open. */
    touch: (id: string) => void leases.set(id, now() + DELAYS.leaseMs),
    release(id: string): void {
      leases.delete(id)
      writtenAt.delete(id)
      flush(id)
    },
    /** Whether somebody has written there just now, and not only come to look. */
    isBeingWritten: (id: string): boolean => now() - (writtenAt.get(id) ?? 0) < DELAYS.leaseMs,
    /** What somebody has typed there is yet to come into the draft. */
    isInHand: (id: string): boolean => Object.values(stateOf(id).pending?.edited ?? {}).includes(true),

    /** Saves what was written for a creation; a draft that changed since takes over what it lacks. */
    async saveSocialCopy(
      save: (draft: Draft, result: JsonRecord) => Promise<JsonRecord>,
      draft: Draft,
      result: JsonRecord,
    ): Promise<object> {
      try {
        return await save(draft, result)
      } catch (error) {
        const current = draftOf(draft.id)
        const adopted = isEligible(current) ? adopt(current, recordOf(result), { onlyMissing: true }) : null
        if (!adopted) throw error
        return adopted
      }
    },

    busy: () => running.size > 0 || queue.size > 0,

    /** Copy that waited when the service ended. */
    resume(): void {
      for (const { id, pending } of store.list<CopyState>('publish-copy-state')) {
        if (pending) scheduleFlush(id, DELAYS.afterStartMs)
      }
    },
  }
}

export type PublishCopyService = ReturnType<typeof createPublishCopyService>
