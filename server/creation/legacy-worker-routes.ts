import { randomBytes } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { localImage, sourceSnapshot } from '../../src/models/drafts/source-snapshot.ts'
import { needsStyleReanalysis } from '../../src/models/slide/source-analysis.ts'
import { workspaceOf } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { type CreationRecords, withEvent } from './creation-records.ts'
import type { CreationRoutesOptions } from './creation-routes.ts'
import { isStale } from './image-step/job-claim.ts'
import { publicAdaptation } from './public-creation.ts'

// Creations of an older kind are worked off by a program of its own, which asks for them here.

interface LegacyWorkerOptions {
  store: DocumentStore
  records: CreationRecords
  brands: CreationRoutesOptions['brands']
}

const phases = ['reference', 'text', 'images', 'review']

export function createLegacyWorkerRoutes({ store, records, brands }: LegacyWorkerOptions): RouteHandler {
  function save(job: CreationJob, fields: Partial<CreationJob>, text: string): CreationJob {
    const updatedAt = records.now()
    const events = text ? withEvent(job.events, updatedAt, text) : job.events
    return store.put<CreationJob>('adaptation-job', { ...job, ...fields, updatedAt, events })
  }

  function claim(): CreationJob | null {
    const now = records.now()
    const jobs = records.list()
    if (jobs.some((job) => job.status === 'running' && !isStale(job, now))) return null
    const waits = ({ status, preparationRequested }: CreationJob) =>
      status === 'pendingNative' || status === 'running' || (status === 'pending' && !preparationRequested)
    const [job] = jobs
      .filter((each) => each.execution !== 'native-direct' && waits(each))
      .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1))
    if (!job) return null
    return save(
      job,
      {
        status: 'running',
        phase: job.phase ?? 'reference',
        startedAt: job.startedAt ?? now,
        token: randomBytes(24).toString('hex'),
      },
      job.status === 'pendingNative'
        ? 'Native Codex übernimmt die vorbereiteten Bildbriefs.'
        : 'Codex prüft den Aufbau deiner Vorlage.',
    )
  }

  function order(job: CreationJob): JsonRecord {
    const workspaceId = workspaceOf(job)
    const workspace = brands.workspaceFor(workspaceId)
    const { id, sourceId, phase, token, preparation = null, nativeImageStatus = null } = job
    return {
      job: { id, workspaceId, sourceId, phase, preparation, nativeImageStatus },
      token,
      source: sourceSnapshot(store.get('post', sourceId ?? '')),
      preparation,
      config: {
        ...store.get('autopilot', 'main'),
        brand: workspace.brand,
        benefit: workspace.benefit,
        language: brands.contentLanguageFor(workspace),
      },
    }
  }

  function progress(job: CreationJob | null, input: JsonRecord): CreationJob {
    if (job?.status !== 'running' || !job.token || job.token !== input.token) {
      throw new AppError('Dieser Entwurfsauftrag ist nicht aktiv.', { status: 409 })
    }
    const phase = phases.find((known) => known === input.phase) ?? job.phase
    const reported = clamp(Math.round(Number(input.imageCount)) || 0, 0, MAX_SLIDES)
    const imageCount = Math.max(job.imageCount ?? 0, reported)
    return save(job, { phase, imageCount }, clipText(textForm(input.message), 500))
  }

  function finish(job: CreationJob | null, input: JsonRecord): CreationJob {
    if (!job?.token || job.token !== input.token) throw new AppError('Entwurfsauftrag oder Token ungültig.')
    const { status } = input
    if (status !== 'completed' && status !== 'blocked') throw new AppError('Ungültiger Entwurfsstatus.')
    const draft = status === 'completed' ? store.get<Draft>('draft', textForm(input.draftId)) : null
    if (status === 'completed') checkDraft(draft, job)
    const done =
      status === 'completed'
        ? 'Deine bearbeitbare Version ist fertig.'
        : 'Der Entwurf konnte nicht erstellt werden.'
    const message = clipText(textForm(input.message), 500) || done
    return save(job, { status, draftId: draft?.id ?? null, token: null }, message)
  }

  return async (request, response, { path }) => {
    const [, id, step] = /^\/api\/adaptations\/([\w-]{1,80})(\/progress)?$/.exec(path) ?? []
    if (!id || request.method !== 'POST') return false
    const input = await body(request)
    if (id === 'claim' && !step) {
      const job = claim()
      json(response, 200, job ? order(job) : { job: null })
      return true
    }
    const job = records.find(id)
    json(response, 200, publicAdaptation(step ? progress(job, input) : finish(job, input)))
    return true
  }
}

/** A finished version shows one picture of its own for every slide of its template. */
function checkDraft(draft: Draft | null, job: CreationJob): asserts draft is Draft {
  const slides = draft?.slides ?? []
  const images = new Set(slides.map(({ image }) => localImage(image)))
  const count = slides.length
  if (!draft || count < MIN_SLIDES || count > MAX_SLIDES || images.has('') || images.size !== count) {
    throw new AppError('Der fertige Entwurf braucht pro Quell-Slide ein eigenes Bild.')
  }
  const prepared = job.preparation?.slides ?? job.preparedSlides ?? []
  const follows = prepared.every(
    ({ sourceIndex, sourceSlide }, index) =>
      slides[index]?.sourceIndex === (sourceIndex ?? undefined) &&
      slides[index]?.sourceSlide === (sourceSlide ?? undefined),
  )
  if (prepared.length >= MIN_SLIDES && !(follows && prepared.length === count)) {
    throw new AppError(
      'Der fertige Entwurf muss jede vorbereitete Original-Slide genau einmal in ihrer Reihenfolge enthalten.',
    )
  }
  const styled = slides.map(({ design }) => ({ imageStyle: design?.imageStyle }))
  const styles = { imageStyle: styled[0]?.imageStyle, slides: styled }
  const isOfTemplate = draft.source?.id === job.sourceId
  if (job.stylePolicyVersion === 2 && !(isOfTemplate && !needsStyleReanalysis(styles))) {
    throw new AppError(
      'Jede Slide braucht eine vollständige Analyse ihres Vorlagenstils. Bitte die Bildanalyse und den Stilvergleich abschließen.',
    )
  }
}
