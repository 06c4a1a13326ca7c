import { failureFields, type Recovery } from '../../../src/models/ai/recovery.ts'
import type { GenerateSelected } from '../../../src/models/ai/structured-task.ts'
import { AppError } from '../../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { draftTopic } from '../../../src/models/drafts/draft-presentation.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import {
  generatedMediaDisclosure,
  sourceSocialCopyGuidance,
} from '../../../src/models/drafts/source-snapshot.ts'
import type { ContentLanguage } from '../../../src/models/language/content-language.ts'
import { copySourceHash } from '../../../src/models/publishing/publication-copy.ts'
import { verifiedView } from '../../../src/models/references/metric-evidence.ts'
import { slideWords } from '../../../src/models/slide/slide-words.ts'
import { plainText } from '../../../src/models/slide/text-spans.ts'
import { belongsToWorkspace, LEGACY_WORKSPACE_ID } from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { resolveNativeMediaProvenance } from '../native-provenance.ts'
import { collectHashtagEvidence, type HashtagEvidence } from './hashtag-evidence.ts'
import { SOCIAL_COPY_TASK } from './social-copy-task.ts'

const HIGH_VIEWS = 50_000
const MOST_POSTS = 180
/** As many as a post carries. Where only "#tips" and "#real" fit, each post would have to go out with these two. */
const ENOUGH_HASHTAGS = 5
const CHANGED = 'Der Entwurf wurde geändert. Erstelle die Texte für den aktuellen Stand erneut.'

interface SocialCopyOptions {
  store: DocumentStore
  data: string
  generate: GenerateSelected
  draftLanguage: (draft: Draft) => ContentLanguage
  draftBrandName: (draft: Draft) => string
  now: () => string
}

type CopyJob = {
  id: string
  workspaceId: string
  title: string
  status: 'running' | 'completed' | 'failed' | 'cancelled'
  sourceHash: string
  error?: string | null
  recovery?: Recovery | null
  updatedAt: string
}

const brandOf = (draft: Draft) => draft.workspaceId || LEGACY_WORKSPACE_ID
const lowered = (value: unknown) => textForm(value).trim().toLocaleLowerCase('de')

/**
 * A hashtag that only one stranger uses may be their account, a code or whoever pays them. Posts of others also speak of
 * their own subject, which a version of one needn't share: of their hashtags, only what its slides say belongs to it.
 */
function fittingHashtags({ candidates }: HashtagEvidence, text: string): string[] {
  const creatorOf = (url: string) => /\/@([^/]+)/.exec(url)?.[1]?.toLowerCase()
  // "#mealprep" is also said by "Meal prep".
  const saidAs = (tag: string) =>
    new RegExp(`(?<![\\p{L}\\p{N}])${[...tag.slice(1)].join('[^\\p{L}\\p{N}]*')}(?![\\p{L}\\p{N}])`, 'iu')
  return candidates
    .filter(({ sourceUrls }) => new Set(sourceUrls.map(creatorOf)).size > 1)
    .map(({ tag }) => tag)
    .filter((tag) => saidAs(tag).test(text))
}

/** Has captions written for drafts. The same text is never paid for twice at a time. */
export function createSocialCopyJobs({
  store,
  data,
  generate,
  draftLanguage,
  draftBrandName,
  now,
}: SocialCopyOptions) {
  /** By draft and text. */
  const jobs = new Map<string, Promise<JsonRecord | null>>()
  /** By brand and text: drafts with the same words share an answer. */
  const generations = new Map<string, Promise<JsonRecord>>()

  function shared<Value>(running: Map<string, Promise<Value>>, key: string, begin: () => Promise<Value>) {
    const known = running.get(key)
    if (known) return known
    const started = begin().finally(() => {
      if (running.get(key) === started) running.delete(key)
    })
    running.set(key, started)
    return started
  }

  async function generateSocialCopy(draft: Draft): Promise<JsonRecord> {
    const workspaceId = brandOf(draft)
    const source = recordOf(draft.source)
    const sourceMetadata = isRecord(source.sourceMetadata) ? source.sourceMetadata : null
    const post = store.get<JsonRecord & { id: string }>('post', textForm(source.id))
    if (post && !belongsToWorkspace(post, workspaceId)) {
      throw new AppError('Die Vorlage gehört nicht zu dieser Marke.')
    }
    const niche = lowered(post?.niche)
    const observed = store
      .cachedList('post')
      .filter((each) => each.type === 'photo' && belongsToWorkspace(each, workspaceId))
      .filter(
        ({ raw, niche: own }) =>
          recordOf(recordOf(raw).relevance).status === 'match' && (!niche || lowered(own) === niche),
      )
      .map((each) => ({ each, views: verifiedView(each) ?? 0 }))
      .filter(({ views }) => views >= HIGH_VIEWS)
      .sort((a, b) => b.views - a.views)
      .slice(0, MOST_POSTS)
      // A capture keeps the tags that it read beside the caption with its evidence.
      .map(({ each }) => ({ ...each, hashtags: each.hashtags ?? recordOf(each.raw).hashtags }))
    const evidence = collectHashtagEvidence(
      observed,
      { ...sourceMetadata, url: source.url ?? post?.url ?? null },
      draft,
      { maxCandidates: 30, highViewThreshold: HIGH_VIEWS },
    )
    const topic = plainText(draftTopic({ ...draft }))
    const slides = draft.slides.map(slideWords)
    const text = [topic, ...slides.flatMap(({ title, body }) => [title, body])].join('\n')
    const fitting = fittingHashtags(evidence, text)
    const hashtagEvidence = { allowlist: fitting.length < ENOUGH_HASHTAGS ? [] : fitting }
    // Nothing that leads to a stranger is asked about: their caption would come back with its names and codes.
    const { engine, model, ...copy } = await generate({
      task: SOCIAL_COPY_TASK,
      workspaceId,
      brand: draftBrandName(draft),
      language: draftLanguage(draft),
      topic,
      slides,
      format: draft.format,
      hashtagEvidence,
    })
    return {
      ...copy,
      sourceHash: copySourceHash(draft),
      sourceMetadata,
      hashtagBasis: hashtagEvidence.allowlist.length >= 2 ? 'observed' : 'descriptive',
      engine: engine ?? null,
      model: model ?? null,
    }
  }

  const makeSocialCopy = (draft: Draft) =>
    shared(
      generations,
      `${brandOf(draft)}:${copySourceHash(draft)}:${JSON.stringify(draft.slides.map(slideWords))}`,
      () => generateSocialCopy(draft),
    )

  async function saveSocialCopy({ id }: Pick<Draft, 'id'>, result: JsonRecord): Promise<JsonRecord> {
    const draft = store.get<Draft>('draft', id)
    const provenance = draft ? await resolveNativeMediaProvenance({ draft, data, store }) : []
    // Read again: it may have changed while its pictures were checked.
    const current = store.get<Draft>('draft', id)
    if (!draft || !current || current.trashedAt || copySourceHash(current) !== result.sourceHash) {
      throw new AppError(CHANGED)
    }
    const { musicPreference, sourceMusic } = sourceSocialCopyGuidance(recordOf(current.source), current)
    return store.put('social-copy', {
      ...result,
      id,
      workspaceId: brandOf(current),
      musicPreference,
      observedSourceMusic: sourceMusic,
      nativeMediaProvenance: provenance,
      mediaDisclosure: generatedMediaDisclosure(provenance),
      createdAt: now(),
    })
  }

  async function runJob(draft: Draft, sourceHash: string) {
    const job = (): CopyJob | null => store.get<CopyJob>('copy-job', draft.id)
    /** A newer run, or one that the user stopped, keeps its record. */
    const end = (change: Pick<CopyJob, 'status' | 'error' | 'recovery'>) => {
      const current = job()
      if (current?.sourceHash !== sourceHash || current.status === 'cancelled') return
      store.put('copy-job', { ...current, ...change, updatedAt: now() })
    }
    store.put<CopyJob>('copy-job', {
      id: draft.id,
      workspaceId: brandOf(draft),
      title: plainText(draft.title),
      status: 'running',
      sourceHash,
      updatedAt: now(),
    })
    try {
      const result = await makeSocialCopy(draft)
      if (job()?.status === 'cancelled') return null
      const saved = await saveSocialCopy(draft, result)
      end({ status: 'completed', error: null, recovery: null })
      return saved
    } catch (error) {
      const { errorDetail, recovery } = failureFields(error)
      end({ status: 'failed', error: errorDetail, recovery })
      throw error
    }
  }

  return {
    makeSocialCopy,
    saveSocialCopy,
    /** The copy for the draft's present words: the stored one, a running job's or a new one. Null once stopped. */
    async ensureSocialCopy(draft: Draft, { regenerate = false } = {}): Promise<JsonRecord | null> {
      const sourceHash = copySourceHash(draft)
      const key = `${draft.id}:${sourceHash}`
      const stored = store.get<JsonRecord & { id: string }>('social-copy', draft.id)
      if (!jobs.has(key) && !regenerate && stored?.sourceHash === sourceHash) return stored
      return shared(jobs, key, () => runJob(draft, sourceHash))
    },
    isWriting: (draftId: string) => [...jobs.keys()].some((key) => key.startsWith(`${draftId}:`)),
    busy: () => jobs.size > 0 || generations.size > 0,
    /** The next request begins anew; what runs ends unheard. */
    forget(draftId: string): void {
      for (const key of [...jobs.keys()]) if (key.startsWith(`${draftId}:`)) jobs.delete(key)
    },
  }
}

export type SocialCopyJobs = ReturnType<typeof createSocialCopyJobs>
