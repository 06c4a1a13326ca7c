import { useEffect, useEffectEvent, useState } from 'react'
import { apiRequest } from '../../../clients/json-request.ts'
import { workspaceKey } from '../../../clients/workspace-scope.ts'
import type { Recovery } from '../../../models/ai/recovery.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import type { StickerPayload } from '../../../models/slide/stickers.ts'

export interface StickerAsset {
  id: string
  url: string
  name?: string
  width?: number
  height?: number
}

export interface StickerJob {
  id: string
  status: 'pending' | 'running' | 'completed' | 'failed' | 'cancelled'
  prompt?: string
  asset?: StickerAsset | null
  error?: string | null
  errorDetail?: string
  recovery?: Recovery | null
  /** A slideshow is being made first. */
  waitsForCreation?: boolean
}

interface StickersAnswer {
  job?: StickerJob | null
  assets?: StickerAsset[]
}

const POLL_MS = 2500
const KEY = 'radarez:sticker-job:v1'
const FAILURE = 'Sticker konnte nicht geladen werden.'

/** Only what was started since the page was loaded goes on the slide by itself. */
let startedId = ''

export function stickerOf({ url, width = 0, height = 0, name = '' }: StickerAsset): StickerPayload {
  return { kind: 'image', url, width, height, name }
}

function lastJobId(): string {
  try {
    return localStorage.getItem(workspaceKey(KEY)) ?? ''
  } catch {
    return ''
  }
}

function rememberJob(id: string): void {
  try {
    localStorage.setItem(workspaceKey(KEY), id)
  } catch {
    // The job goes on; it only can't be found again after a reload.
  }
}

export interface StickerJobControl {
  job: StickerJob | null
  isWorking: boolean
  /** A start or stop is on its way. */
  isBusy: boolean
  error: string
  /** The brand's own stickers, the newest first. */
  assets: readonly StickerAsset[]
  addAsset(asset: StickerAsset): void
  start(prompt: string): Promise<void>
  stop(): Promise<void>
}

/** Stickers that AI makes from words, and the brand's own. */
export function useStickerJob(onDone: (asset: StickerAsset) => void): StickerJobControl {
  const [job, setJob] = useState<StickerJob | null>(null)
  const [assets, setAssets] = useState<readonly StickerAsset[]>([])
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState('')
  const done = useEffectEvent(onDone)

  useEffect(() => {
    if (isBusy) return
    let isCurrent = true
    let timer = 0
    const read = async () => {
      const id = lastJobId()
      const path = id ? `stickers?jobId=${encodeURIComponent(id)}` : 'stickers'
      try {
        const answer = await apiRequest<StickersAnswer>(path, undefined, { failure: FAILURE })
        if (!isCurrent) return
        const known = answer.job ?? null
        setJob(known)
        setAssets(answer.assets ?? [])
        if (known?.status === 'completed' && known.asset?.url && known.id === startedId) {
          startedId = ''
          done(known.asset)
        }
        if (known?.status === 'pending' || known?.status === 'running')
          timer = window.setTimeout(() => void read(), POLL_MS)
      } catch (failure) {
        if (isCurrent) setError(messageOf(failure) || FAILURE)
      }
    }
    void read()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [isBusy])

  const send = async (body: object): Promise<StickerJob | null> => {
    if (isBusy) return null
    setIsBusy(true)
    setError('')
    try {
      const answer = await apiRequest<StickersAnswer>('stickers', body, { failure: FAILURE })
      if (answer.job?.id) rememberJob(answer.job.id)
      setJob(answer.job ?? null)
      return answer.job ?? null
    } catch (failure) {
      setError(messageOf(failure) || FAILURE)
      return null
    } finally {
      setIsBusy(false)
    }
  }
  return {
    job,
    isWorking: job?.status === 'pending' || job?.status === 'running',
    isBusy,
    error,
    assets,
    addAsset: (asset) => setAssets((current) => [asset, ...current.filter(({ id }) => id !== asset.id)]),
    async start(prompt) {
      const started = await send({ prompt: prompt.trim() })
      if (started) startedId = started.id
    },
    async stop() {
      if (!job) return
      // Whatever still arrives stays off the slide.
      if (job.id === startedId) startedId = ''
      await send({ action: 'cancel', jobId: job.id })
    },
  }
}
