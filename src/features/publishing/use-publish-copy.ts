import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { askOnce } from '../../clients/ask-once.ts'
import { untilAnswered } from '../../clients/until-answered.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import { AppError, isTurnedDown, messageOf } from '../../models/core/app-error.ts'
import { randomUuid } from '../../models/core/random-uuid.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import {
  legacyPublishCopyView,
  type PublishCopyView,
  parseHashtags,
} from '../../models/publishing/publication-copy.ts'
import {
  applyCopyView,
  COPY_FIELDS,
  type CopyField,
  type CopyValues,
  isWrittenForUser,
  musicPreferenceName,
  NO_COPY,
} from './compose-state.ts'
import { isRefusedRoute, panelRequest, publicationRequest } from './panel-requests.ts'
import { copyPath, sendTexts, unsavedTexts } from './unsaved-texts.ts'

const SAVE_AFTER_MS = 700
const SAVE_AGAIN_MS = 10_000
const ASK_AGAIN_MS = 2500
/** The press that leaves a field still counts for what stood there. */
const LEFT_MS = 400
const REPLACED_TOAST = 'replaced-post-text'

/** Where somebody stands right now. */
function fieldsUnderHand(): readonly CopyField[] {
  const names = document.activeElement?.getAttribute('data-copy')?.split(' ') ?? []
  return COPY_FIELDS.filter((field) => names.includes(field))
}

/** The texts of a draft; older services keep them elsewhere. */
async function loadCopy(draftId: string): Promise<PublishCopyView> {
  try {
    return await panelRequest<PublishCopyView>(`${copyPath(draftId)}?panel=1`)
  } catch (error) {
    if (!isRefusedRoute(error)) throw error
    const legacy = await panelRequest<{ copy?: unknown }>(
      `studio/social-copy?draftId=${encodeURIComponent(draftId)}`,
    )
    return legacyPublishCopyView(legacy.copy)
  }
}

/** Each press is a wish of its own: what a page that is gone had asked for, the service has kept with the draft. */
const askAnew: typeof askOnce = (path, body, options) =>
  askOnce(path, body, { ...options, wish: randomUuid() })

async function writeCopy(draftId: string): Promise<PublishCopyView> {
  try {
    return await panelRequest<PublishCopyView>(copyPath(draftId), { force: true }, askAnew)
  } catch (error) {
    if (!isRefusedRoute(error)) throw error
    return legacyPublishCopyView(
      await publicationRequest('studio/social-copy', { draftId, regenerate: true }),
    )
  }
}

interface PublishCopyOptions {
  draftId: string | null
  open: boolean
  /** Nothing runs and nothing else is shown: the draft may be saved so that its texts can be written. */
  mayPrepare: boolean
  /** Texts that arrive while the panel works are not taken over. */
  busy: boolean
  saveDraft: () => Promise<Draft>
  /** The reviewed texts are no longer the ones on screen. */
  onChanged: () => void
}

export interface PublishCopy {
  values: CopyValues
  /** What the user has written: nobody else fills it. */
  typed: ReadonlySet<CopyField>
  /** Whether a person wrote it, also earlier or on another device. */
  isByHand: (field: CopyField) => boolean
  pending: boolean
  /** They say what the slides no longer do: others are about to take their place. */
  outdated: readonly CopyField[]
  /** What its person typed is from before the slides said something else. */
  typedEarlier: boolean
  loading: boolean
  writing: boolean
  engine: PublishCopyView['engine'] | 'local'
  auto: boolean
  musicPreference: string
  /** How often texts have changed by themselves. */
  arrivals: number
  /** Some show as an earlier page had kept them: the service is about to say whether they are the newest. */
  comesBack: boolean
  /** Something was typed since the dialog opened. */
  editedNow: boolean
  /** The service has all that was typed. */
  saved: boolean
  /** Why the service can't keep at the moment what was typed. */
  problem: string
  edit: (field: CopyField, text: string) => void
  /** As `edit`, for a press that puts it in the place of another text. */
  replace: (field: CopyField, text: string) => void
  normalizeHashtags: () => void
  /** For whoever publishes these texts: saves what was typed and not yet saved. */
  flush: () => Promise<void>
  /** New texts from the AI, in place of all that is there when they are asked for. */
  write: (saveFirst: () => Promise<Draft>, isCurrent: () => boolean) => Promise<void>
  /** The texts of an earlier attempt come back as if typed. */
  restore: (values: CopyValues) => void
}

/** Title, descriptions and hashtags of the draft, kept by the service. */
export function usePublishCopy(options: PublishCopyOptions): PublishCopy {
  const { draftId, open, mayPrepare, busy } = options
  const [values, setValues] = useState(NO_COPY)
  const [flags, setFlags] = useState({
    pending: false,
    outdated: [] as readonly CopyField[],
    typedEarlier: false,
    engine: null as PublishCopy['engine'],
    auto: false,
    musicPreference: '',
  })
  const [loading, setLoading] = useState(false)
  const [writing, setWriting] = useState(false)
  const [comesBack, setComesBack] = useState(false)
  const [editedNow, setEditedNow] = useState(false)
  const [saved, setSaved] = useState(true)
  const [problem, setProblem] = useState('')
  const [arrivals, setArrivals] = useState(0)
  const [writer] = useState(() => randomUuid())
  const own = useRef({
    values: NO_COPY,
    edited: new Set<CopyField>(),
    unsaved: {} as Partial<Record<CopyField, string>>,
    typedAt: {} as Partial<Record<CopyField, number>>,
    /** The service has them, and says from the next opening on how they read. */
    saved: new Set<CopyField>(),
    saving: Promise.resolve(),
    /** When the service was asked for, or sent, what it was last heard to have: earlier questions are answered too late. */
    askedAt: 0,
    /** Came for a field that somebody stood in, or while the panel was at work. */
    late: null as PublishCopyView | null,
    /** What a person wrote, as the service knows. */
    written: {} as Partial<Record<CopyField, boolean>>,
    /** Empty fields whose texts have come and are about to show. */
    filled: new Set<CopyField>(),
    workspaceId: activeWorkspaceId(),
    timer: undefined as ReturnType<typeof setTimeout> | undefined,
    preparedFor: null as string | null,
    /** What each press has put others in the place of. */
    replaced: [] as (readonly [CopyField, string])[][],
    mounted: true,
  }).current

  const kept = draftId ? unsavedTexts(own.workspaceId, draftId) : null

  const show = (next: CopyValues) => {
    if (next === own.values) return
    own.values = next
    setValues(next)
    options.onChanged()
  }
  const take = useEffectEvent((view: PublishCopyView, replace = false) => {
    if (!own.mounted) return
    if (busy && !replace) {
      own.late = view
      return
    }
    own.written = view.publishCopy?.edited ?? {}
    const musicPreference = musicPreferenceName(view.musicPreference)
    // No other text gets in the way of somebody who stands there, but what a person wrote elsewhere is the newest.
    const underHand = fieldsUnderHand().filter((field) => own.values[field] !== '' && !own.written[field])
    own.late = underHand.length > 0 ? view : null
    const next = applyCopyView(own.values, view, { edited: new Set([...own.edited, ...underHand]), replace })
    setFlags((last) => ({
      pending: view.pending,
      outdated: view.outdated ? COPY_FIELDS.filter((field) => !view.publishCopy?.edited[field]) : [],
      typedEarlier: view.typedEarlier === true,
      engine: view.engine,
      auto: isWrittenForUser(view),
      musicPreference: musicPreference || last.musicPreference,
    }))
    if (next !== own.values) setArrivals((last) => last + 1)
    for (const field of COPY_FIELDS) if (own.values[field] === '' && next[field] !== '') own.filled.add(field)
    show(next)
  })
  // Whoever was about to write there types in its place, also when they have only come to the field meanwhile.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once the field shows it
  useLayoutEffect(() => {
    const field = document.activeElement
    const isText = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
    if (isText && fieldsUnderHand().some((name) => own.filled.has(name))) field.select()
    own.filled.clear()
  }, [values, own])

  /**
   * What others have written since counts more than what the service already had from here. False when the answer to a
   * later question was there first.
   */
  function hear(view: PublishCopyView, askedAt: number): boolean {
    if (askedAt <= own.askedAt) return false
    own.askedAt = askedAt
    for (const field of own.saved) {
      if ((view.writers?.[field] ?? writer) !== writer) own.edited.delete(field)
    }
    take(view)
    return true
  }
  const look = useEffectEvent(async (id = draftId, isWanted = (): boolean => true) => {
    const askedAt = performance.now()
    const view = id ? await loadCopy(id).catch(() => null) : null
    if (view && isWanted()) hear(view, askedAt)
  })

  /** One after the other: an older text must not arrive last. */
  function flush(): Promise<void> {
    clearTimeout(own.timer)
    own.saving = own.saving.then(save)
    return own.saving
  }
  async function save(): Promise<void> {
    const typed = own.unsaved
    if (!draftId || Object.keys(typed).length === 0) return
    own.unsaved = {}
    const { workspaceId } = own
    const typedAt = { ...own.typedAt }
    let sentAt = 0
    try {
      const view = await untilAnswered(() => {
        sentAt = performance.now()
        return sendTexts({ workspaceId, draftId, texts: typed, typedAt, writer })
      })
      kept?.drop(typedAt)
      setProblem('')
      setSaved(Object.keys(own.unsaved).length === 0)
      for (const field of COPY_FIELDS) {
        if (field in typed && !(field in own.unsaved)) own.saved.add(field)
      }
      setComesBack((last) => last && Object.keys(own.unsaved).length > 0)
      if (!hear(view, sentAt)) void look()
    } catch (error) {
      // What could not be kept is still sent with the publication.
      if (isTurnedDown(error)) {
        setComesBack(false)
        return kept?.drop(typedAt)
      }
      // A full disk may have room again.
      if (error instanceof AppError && error.status !== undefined) setProblem(messageOf(error))
      own.unsaved = { ...typed, ...own.unsaved }
      own.timer = setTimeout(() => void flush(), SAVE_AGAIN_MS)
    }
  }

  /** What was typed here before its page went away. The service knows whether somebody has written since. */
  const saveKept = useEffectEvent(async () => {
    const texts = Object.entries(kept?.read() ?? {}).filter(([field]) => !(field in own.unsaved))
    if (texts.length === 0) return
    for (const [field, { text, at }] of texts) {
      own.unsaved[field as CopyField] = text
      own.typedAt[field as CopyField] = at
      own.edited.add(field as CopyField)
    }
    show({ ...own.values, ...own.unsaved })
    setComesBack(true)
    await flush()
  })
  useEffect(() => {
    if (!open || !draftId) return
    let current = true
    for (const field of own.saved) own.edited.delete(field)
    own.saved.clear()
    own.late = null
    setLoading(true)
    saveKept()
      .then(() => look(draftId, () => current))
      .finally(() => current && setLoading(false))
    return () => {
      current = false
    }
  }, [open, draftId, own])

  const saveDraft = useEffectEvent(() => options.saveDraft())
  useEffect(() => {
    if (!open || !mayPrepare || (draftId !== null && own.preparedFor === draftId)) return
    own.preparedFor = draftId
    let current = true
    saveDraft()
      .then(({ id }) => {
        own.preparedFor = id
        return look(id, () => current)
      })
      .catch(() => {})
    return () => {
      current = false
    }
  }, [open, mayPrepare, draftId, own])

  useEffect(() => {
    if (!open || !draftId || !flags.pending) return
    const clock = setInterval(() => look(), ASK_AGAIN_MS)
    return () => clearInterval(clock)
  }, [open, draftId, flags.pending])
  // Somebody else may change the texts, or the slides that they are written for.
  useChangesOf(['draft', 'publish-copy-state'], () => void look(), open)

  const flushLatest = useEffectEvent(flush)
  const takeLate = useEffectEvent(() => own.late && take(own.late))
  useEffect(() => {
    if (open && !busy) takeLate()
  }, [open, busy])
  useEffect(() => {
    if (!open) return
    const leave = () => {
      void flushLatest()
      setTimeout(() => takeLate(), LEFT_MS)
    }
    document.addEventListener('focusout', leave)
    return () => document.removeEventListener('focusout', leave)
  }, [open])
  useEffect(() => {
    if (!open) return
    return () => {
      setEditedNow(false)
      void flushLatest().then(() => {
        if (draftId) return panelRequest(copyPath(draftId), { release: true }).catch(() => {})
      })
    }
  }, [open, draftId])
  useEffect(() => {
    own.mounted = true
    return () => {
      own.mounted = false
      // Above another slideshow's texts, it would seem to speak of those.
      closeToast(REPLACED_TOAST)
    }
  }, [own])

  /** Those of several presses come back one after the other: their texts may be typed, or paid for. */
  function offerBack(fields: readonly CopyField[], before: CopyValues): void {
    const replaced = fields.filter((field) => before[field].trim() && own.values[field] !== before[field])
    if (replaced.length === 0) return
    own.replaced.push(replaced.map((field) => [field, before[field]]))
    showReplaced()
  }
  function showReplaced(): void {
    const last = own.replaced.at(-1)
    if (!last) return
    showToast({
      id: REPLACED_TOAST,
      message: 'Der bisherige Text wurde ersetzt.',
      // By keyboard, it takes a while to get there.
      duration: 20_000,
      action: {
        label: 'Rückgängig',
        onClick() {
          own.replaced.pop()
          for (const [field, text] of last) copy.edit(field, text)
          showReplaced()
        },
      },
      onDismiss: (reason) => {
        if (reason !== 'action') own.replaced = []
      },
    })
  }

  const copy: PublishCopy = {
    values,
    typed: own.edited,
    isByHand: (field) => own.edited.has(field) || own.written[field] === true,
    ...flags,
    loading,
    writing,
    arrivals,
    comesBack,
    editedNow,
    saved,
    problem,
    edit(field, text) {
      own.edited.add(field)
      own.saved.delete(field)
      own.filled.clear()
      own.unsaved[field] = text
      own.typedAt[field] = Date.now()
      kept?.keep(field, { text, at: own.typedAt[field] })
      setEditedNow(true)
      setSaved(false)
      show({ ...own.values, [field]: text })
      clearTimeout(own.timer)
      own.timer = setTimeout(() => void flush(), SAVE_AFTER_MS)
    },
    replace(field, text) {
      const before = own.values
      copy.edit(field, text)
      offerBack([field], before)
    },
    normalizeHashtags() {
      const hashtags = parseHashtags(own.values.hashtags).join(' ')
      if (hashtags !== own.values.hashtags) show({ ...own.values, hashtags })
    },
    flush() {
      // The post goes out with them, whatever comes back in their fields.
      closeToast(REPLACED_TOAST)
      return flush()
    },
    async write(saveFirst, isCurrent) {
      setWriting(true)
      const before = own.values
      try {
        await flush()
        const { id } = await saveFirst()
        const view = await writeCopy(id)
        const asked = COPY_FIELDS.filter((field) => own.values[field] === before[field])
        // Whoever has closed the dialog and opened it again may have written on.
        for (const field of COPY_FIELDS) {
          if (own.values[field] === before[field]) own.edited.delete(field)
          else {
            own.unsaved[field] = own.values[field]
            own.typedAt[field] = Date.now()
          }
        }
        void flush()
        own.preparedFor = id
        take(view, isCurrent())
        offerBack(asked, before)
      } finally {
        setWriting(false)
      }
    },
    restore(texts) {
      own.edited = new Set(COPY_FIELDS)
      own.saved.clear()
      show(texts)
    },
  }
  return copy
}
