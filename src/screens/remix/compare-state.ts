import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { askOnce, wishesLeftAlone } from '../../clients/ask-once.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useChangesOf } from '../../clients/use-changes.ts'
import { activeWorkspaceId, lastingFetch } from '../../clients/workspace-scope.ts'
import { changeWork, useOngoingWork, workOn } from '../../features/creation/ongoing-work.ts'
import type { RemixCompareProps } from '../../features/frame/screen-props.ts'
import { offerUndo } from '../../kit/offer-undo.ts'
import { showToast, type ToastTone } from '../../kit/toast-stack.ts'
import { useIsShown } from '../../kit/use-problem.ts'
import { failureFields } from '../../models/ai/recovery.ts'
import { recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import type { CreationProgress } from '../../models/creation/creation-progress.ts'
import { draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { previewFiles } from '../../models/references/reference-media.ts'
import { withOtherWords } from '../../models/remix/deck-texts.ts'
import type { RemixDetails } from '../../models/remix/remix-details.ts'
import { slideList } from '../../models/remix/remix-labels.ts'
import { remixSampleRoles } from '../../models/remix/remix-preview.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { remixSampleSlide } from './remix-sample-slide.ts'

/** Another brand may be opened meanwhile. */
const road = { fetchImpl: lastingFetch }

/** Time to read the new texts beside the original. */
const UNDO_MS = 20_000

type Texts = Pick<RemixDetails, 'variants' | 'similarity'>

interface RewriteWish {
  jobId: string
  variant: number
  slides: number[]
}

interface RewriteAnswer extends Texts {
  results: { index: number; ok: boolean }[]
  draftUpdated: boolean
  draft: Draft | null
}

/** A finished version is followed no more, though its texts can be changed here, in the editor and elsewhere. */
function useNewestTexts(read: () => void, isFinished: boolean): void {
  const readNow = useEffectEvent(read)
  useEffect(() => {
    if (isFinished) readNow()
  }, [isFinished])
  useChangesOf(['adaptation-job', 'draft'], read, isFinished)
}

/** What the comparison shows, and what can be changed from it. Another version needs another one: give it a key. */
export function useComparison({
  task,
  source,
  notify,
}: Pick<RemixCompareProps, 'task' | 'source' | 'notify'>) {
  const { t } = useLocale()
  const isShown = useIsShown()
  const reply = recordOf(task.result) as Partial<CreationProgress>
  const job = recordOf(task.job) as Partial<CreationProgress['job']>
  const remix = reply.remix
  /** Newer than the job's own, since they were written again here. */
  const [rewritten, setRewritten] = useState<(Texts & { since: typeof task.result }) | null>(null)
  const [changedDraft, setChangedDraft] = useState<Draft | null>(null)
  const [tabs, setTabs] = useState<{ chosen?: number; selected?: number }>({})
  /** Many try several times, and then want their first texts: each step back offers the one before. */
  const offerStep = useRef(() => {})

  const jobId = job.id ?? ''
  const { busy, regenerating, problem, locks } = useOngoingWork(jobId)
  const texts: Texts =
    rewritten?.since === task.result ? rewritten : { variants: [], similarity: null, ...remix }
  const chosen = tabs.chosen ?? remix?.chosenVariant ?? 0
  const selected = tabs.selected ?? chosen

  const polled = reply.draft ?? null
  const isOwnNewer =
    changedDraft !== null &&
    (polled === null || (changedDraft.id === polled.id && changedDraft.updatedAt >= polled.updatedAt))
  const draft = isOwnNewer ? changedDraft : polled

  const isFinished = job.status === 'completed' || job.status === 'needsReview'
  const isRunning = task.active && !isFinished
  useNewestTexts(task.retry, isFinished)
  const written = texts.variants[selected]?.slides ?? []
  const files = remix?.sourceFiles?.length ? remix.sourceFiles : previewFiles(reply.source ?? source)
  /** Known once there are texts: those of a storyboard can leave originals out, or take them in another order. */
  const sources = remix?.sources ?? []
  const count = sources.length || Math.max(files.length, texts.variants[0]?.slides.length ?? 0)
  const knowsOriginals = draft?.slides.some(({ sourceIndex }) => sourceIndex !== undefined) ?? false
  /** The slide that shows a text by now; it may have been moved or deleted in the editor. */
  const slideOf = (index: number): Slide | undefined =>
    knowsOriginals && sources.length > 0
      ? draft?.slides.find(({ sourceIndex }) => sourceIndex === sources[index])
      : draft?.slides[index]
  const positions = Array.from({ length: count }, (_, index) => index).filter(
    (index) => !draft || !knowsOriginals || sources.length === 0 || slideOf(index),
  )
  const originalRoles = remix?.breakdown?.roles
  const explained =
    originalRoles && sources.length > 0
      ? sources.map((source) => originalRoles[source] ?? 'value')
      : originalRoles
  const originalOf = (index: number) => {
    const source = sources[index] ?? index
    return { file: files.find((file) => file.index === source + 1) ?? files[source], n: source + 1 }
  }
  const flags = new Map(
    texts.similarity?.flagged.flatMap(({ variant, index, reason }) =>
      variant === selected ? [[index, reason ?? 'similar'] as const] : [],
    ),
  )
  const locked = locks[selected] ?? new Set(positions.filter((index) => !flags.has(index)))
  const lock = (variant: number, slides: ReadonlySet<number>) =>
    changeWork(jobId, { locks: { ...workOn(jobId).locks, [variant]: slides } })
  const unlocked = positions.filter((index) => !locked.has(index) && written[index])
  // Approved texts are there before their version is prepared; only then can they be written again.
  const isWritten = remix?.textStatus === 'complete' && remix.stage !== 'read'
  const canEdit = written.length > 0 && (isFinished || (isWritten && draft === null))

  function frameAt(index: number): Slide | null {
    const slide = slideOf(index)
    const text = written[index]
    const made = remix?.images?.find((image) => image.index === index)?.url
    if (slide?.design) {
      return selected === chosen || !text ? slide : withOtherWords(slide, text, draft?.language)
    }
    return text ? remixSampleSlide({ ...text, image: slide?.image || made || '' }, index) : null
  }

  /** Whoever looks elsewhere by then reads which slideshow is meant. */
  const tell = (message: string, tone: ToastTone = 'ok') => {
    if (isShown.current) notify(message)
    else showToast({ name: draft ? draftDisplayTitle({ ...draft }) : '', message, tone })
  }
  function fail(error: unknown): void {
    const problem = failureFields(error)
    changeWork(jobId, { problem })
    if (!isShown.current) tell(problem.errorDetail, 'error')
  }

  async function run(work: 'rewrite' | 'variant', action: () => Promise<void>): Promise<void> {
    if (workOn(jobId).busy) return
    changeWork(jobId, { busy: work, problem: null })
    try {
      await action()
    } catch (error) {
      fail(error)
    } finally {
      changeWork(jobId, { busy: '' })
    }
  }

  /** Nobody else has the texts that were replaced. */
  function tellRewritten(message: string, wish: RewriteWish, workspaceId: string): void {
    const title = draft ? draftDisplayTitle({ ...draft }) : ''
    const takeBack = () =>
      apiRequest('remix/rewrite', { ...wish, takeBack: true }, { ...road, workspaceId }).then(
        () => {
          offerStep.current = before
          before()
        },
        (error) => {
          // Whoever has edited the slideshow since, or thrown it away, would try again in vain.
          if (!textForm(error.code).startsWith('draft-')) throw error
          fail(error)
        },
      )
    const before = offerStep.current
    offerStep.current = () => {
      const name = isShown.current ? undefined : title
      offerUndo(message, title, takeBack, { id: `rewritten-${jobId}`, name, tone: 'ok', duration: UNDO_MS })
    }
    offerStep.current()
  }

  const rewrite = (wish: RewriteWish, takesUp = false) =>
    run('rewrite', async () => {
      const workspaceId = activeWorkspaceId()
      const answer = await askOnce<RewriteAnswer>('remix/rewrite', wish, { ...road, takesUp })
      const { variants, similarity, results } = answer
      setRewritten({ variants, similarity, since: task.result })
      if (answer.draftUpdated && answer.draft) {
        setChangedDraft(answer.draft)
        setTabs({ chosen: wish.variant, selected: wish.variant })
      }
      const failed = results.filter(({ ok }) => !ok).map(({ index }) => index)
      lock(wish.variant, new Set(positions.filter((index) => !failed.includes(index))))
      const message =
        failed.length > 0
          ? t('{list} bleibt nah am Original. Ändere den Text im Editor.', { list: slideList(failed, t) })
          : t('Neu geschrieben: {list}.', {
              list: slideList(
                results.map(({ index }) => index),
                t,
              ),
            })
      tellRewritten(message, wish, workspaceId)
    })

  async function regenerate(index: number, takesUp = false): Promise<void> {
    const { regenerating } = workOn(jobId)
    if (regenerating.has(index)) return
    changeWork(jobId, {
      regenerating: new Set([...regenerating, index]),
      draftId: draft?.id,
      isLeft: false,
      problem: null,
    })
    try {
      const answer = await askOnce<{ draft: Draft | null; draftUpdated: boolean }>(
        'remix/image',
        { jobId, index },
        { ...road, takesUp },
      )
      if (answer.draft) setChangedDraft(answer.draft)
      tell(
        answer.draftUpdated
          ? t('Neues Bild für Slide {n}.', { n: index + 1 })
          : t('Bild in deiner Bildsammlung gespeichert.'),
      )
    } catch (error) {
      fail(error)
    } finally {
      const others = [...workOn(jobId).regenerating].filter((other) => other !== index)
      changeWork(jobId, { regenerating: new Set(others) })
    }
  }

  const takeUp = useEffectEvent(() => {
    const isOwn = (wish: { jobId: string }) => wish.jobId === jobId
    for (const wish of wishesLeftAlone<RewriteWish>('remix/rewrite').filter(isOwn)) void rewrite(wish, true)
    for (const { index } of wishesLeftAlone<{ jobId: string; index: number }>('remix/image').filter(isOwn)) {
      void regenerate(index, true)
    }
  })
  useEffect(() => takeUp(), [])

  return {
    job,
    reply,
    remix,
    draft,
    originalOf,
    positions,
    roles: remixSampleRoles(count, remix?.roles?.length ? remix.roles : explained),
    flags,
    hasRetried: texts.similarity?.retried ?? false,
    written,
    frameAt,
    locked,
    unlocked,
    canEdit,
    chosen,
    selected,
    isFinished,
    isRunning,
    busy,
    problem,
    regenerating,
    select: (variant: number) => setTabs({ ...tabs, selected: variant }),

    toggleLock(index: number): void {
      const next = new Set(locked)
      if (!next.delete(index)) next.add(index)
      lock(selected, next)
    },

    chooseVariant: () =>
      run('variant', async () => {
        const body = { jobId, variant: selected }
        const answer = await apiRequest<{ draft: Draft | null }>('remix/variant', body)
        if (answer.draft) setChangedDraft(answer.draft)
        setTabs({ chosen: selected, selected })
      }),

    rewrite: () => rewrite({ jobId, variant: selected, slides: unlocked }),
    regenerate,
  }
}
