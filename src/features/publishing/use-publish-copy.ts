import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { askOnce } from '../../clients/ask-once.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import {
  legacyPublishCopyView,
  type PublishCopyView,
  parseHashtags,
} from '../../models/publishing/publication-copy.ts'
import {
  applyCopyView,
  type CopyField,
  type CopyValues,
  isWrittenForUser,
  musicPreferenceName,
  NO_COPY,
} from './compose-state.ts'
import { isRefusedRoute, panelRequest, publicationRequest } from './panel-requests.ts'

const SAVE_AFTER_MS = 700
const ASK_AGAIN_MS = 2500

const copyPath = (draftId: string) => `drafts/${encodeURIComponent(draftId)}/publish-copy`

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

async function writeCopy(draftId: string): Promise<PublishCopyView> {
  try {
    return await panelRequest<PublishCopyView>(copyPath(draftId), { force: true }, askOnce)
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
  pending: boolean
  loading: boolean
  writing: boolean
  engine: PublishCopyView['engine'] | 'local'
  auto: boolean
  musicPreference: string
  /** Something was typed since the dialog opened. */
  editedNow: boolean
  edit: (field: CopyField, text: string) => void
  normalizeHashtags: () => void
  /** Sends what was typed and not yet saved. */
  flush: () => Promise<void>
  /** New texts from the AI, in place of all that is there. */
  write: (saveFirst: () => Promise<Draft>) => Promise<void>
  /** The texts of an earlier attempt come back as if typed. */
  restore: (values: CopyValues) => void
}

/** Title, descriptions and hashtags of the draft, kept by the service. */
export function usePublishCopy(options: PublishCopyOptions): PublishCopy {
  const { draftId, open, mayPrepare, busy } = options
  const [values, setValues] = useState(NO_COPY)
  const [flags, setFlags] = useState({
    pending: false,
    engine: null as PublishCopy['engine'],
    auto: false,
    musicPreference: '',
  })
  const [loading, setLoading] = useState(false)
  const [writing, setWriting] = useState(false)
  const [editedNow, setEditedNow] = useState(false)
  const own = useRef({
    values: NO_COPY,
    edited: new Set<CopyField>(),
    unsaved: {} as Partial<Record<CopyField, string>>,
    timer: undefined as ReturnType<typeof setTimeout> | undefined,
    preparedFor: null as string | null,
    mounted: true,
  }).current

  const show = (next: CopyValues) => {
    if (next === own.values) return
    own.values = next
    setValues(next)
    options.onChanged()
  }
  const take = useEffectEvent((view: PublishCopyView, replace = false) => {
    if (!own.mounted || (busy && !replace)) return
    const musicPreference = musicPreferenceName(view.musicPreference)
    setFlags((last) => ({
      pending: view.pending,
      engine: view.engine,
      auto: isWrittenForUser(view),
      musicPreference: musicPreference || last.musicPreference,
    }))
    show(applyCopyView(own.values, view, { edited: own.edited, replace }))
  })

  async function flush(): Promise<void> {
    clearTimeout(own.timer)
    const { hashtags, ...texts } = own.unsaved
    own.unsaved = {}
    const edit = { ...texts, ...(hashtags !== undefined && { hashtags: parseHashtags(hashtags) }) }
    if (!draftId || Object.keys(edit).length === 0) return
    // What could not be kept is still sent with the publication.
    await panelRequest(copyPath(draftId), { edit }).catch(() => {})
  }

  useEffect(() => {
    if (!open || !draftId) return
    let current = true
    setLoading(true)
    loadCopy(draftId)
      .then((view) => current && take(view))
      .catch(() => {})
      .finally(() => current && setLoading(false))
    return () => {
      current = false
    }
  }, [open, draftId])

  const saveDraft = useEffectEvent(() => options.saveDraft())
  useEffect(() => {
    if (!open || !mayPrepare || (draftId !== null && own.preparedFor === draftId)) return
    own.preparedFor = draftId
    let current = true
    saveDraft()
      .then(async ({ id }) => {
        own.preparedFor = id
        const view = await loadCopy(id)
        if (current) take(view)
      })
      .catch(() => {})
    return () => {
      current = false
    }
  }, [open, mayPrepare, draftId, own])

  useEffect(() => {
    if (!open || !draftId || !flags.pending) return
    const clock = setInterval(
      () =>
        void loadCopy(draftId).then(
          (view) => take(view),
          () => {},
        ),
      ASK_AGAIN_MS,
    )
    return () => clearInterval(clock)
  }, [open, draftId, flags.pending])

  const flushLatest = useEffectEvent(flush)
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
    }
  }, [own])

  return {
    values,
    typed: own.edited,
    ...flags,
    loading,
    writing,
    editedNow,
    edit(field, text) {
      own.edited.add(field)
      own.unsaved[field] = text
      setEditedNow(true)
      show({ ...own.values, [field]: text })
      clearTimeout(own.timer)
      own.timer = setTimeout(() => void flush(), SAVE_AFTER_MS)
    },
    normalizeHashtags() {
      const hashtags = parseHashtags(own.values.hashtags).join(' ')
      if (hashtags !== own.values.hashtags) show({ ...own.values, hashtags })
    },
    flush,
    async write(saveFirst) {
      setWriting(true)
      try {
        await flush()
        const { id } = await saveFirst()
        const view = await writeCopy(id)
        own.edited.clear()
        own.preparedFor = id
        take(view, true)
      } finally {
        setWriting(false)
      }
    },
    restore(texts) {
      own.edited = new Set<CopyField>(['title', 'instagram', 'tiktok', 'hashtags'])
      show(texts)
    },
  }
}
