import { readFileSync } from 'node:fs'
import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { postedFilm } from '../../src/models/video/posted-film.ts'
import { normalizeProject } from '../../src/models/video/project-normalizer.ts'
import { VIDEO_PROJECT_SCHEMA, type VideoProject } from '../../src/models/video/video-project.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { requireLibrary } from '../core/library-place.ts'
import { createWorkQueue } from '../core/work-queue.ts'

export interface ProjectSave {
  project: VideoProject
  /** Somebody saved in between: the project is theirs, and nothing was written. */
  conflict?: true
}

export interface VideoProjectStore {
  read(draftId: string): Promise<VideoProject | null>
  save(draftId: string, project: unknown, baseRevision: unknown): Promise<ProjectSave>
  /** Names what a post of this draft shows and plays as its film. Lists ask for it again and again. */
  postedFilm(draft: Pick<Draft, 'id' | 'slides' | 'videoMusicSelection'>): string | undefined
  /**
   * Tells the draft's film how its slides looked right before they were translated, and how they look now. Translated ones
   * without photos are known by their places alone, and somebody may have moved them, or move them before the film is
   * opened again.
   */
  follow(draft: Pick<Draft, 'id' | 'slides'>, before: Draft['slides']): Promise<void>
  /** Where the projects lie. */
  dir: string
}

/** The video projects of the drafts, a file each. */
export function createVideoProjectStore({ data }: { data: string }): VideoProjectStore {
  const dir = join(data, 'video-projects')
  const inTurn = createWorkQueue()

  function fileOf(draftId: string): string {
    if (!/^[\w-]{1,80}$/.test(draftId)) throw new AppError('Ungültiger Entwurf.')
    return join(dir, `${draftId}.json`)
  }

  async function read(draftId: string): Promise<VideoProject | null> {
    const text = await readFile(fileOf(draftId), 'utf8').catch((error) => {
      if (error.code !== 'ENOENT') throw error
      requireLibrary(dir)
      return null
    })
    if (text === null) return null
    let stored: unknown
    try {
      stored = JSON.parse(text)
    } catch {
      // What a failing disk has damaged stays beside it, and the film can be made anew.
      await rename(fileOf(draftId), `${fileOf(draftId)}.damaged`).catch(() => {})
      return null
    }
    return normalizeProject(stored)
  }

  const latest = new Map<string, VideoProject | null>()
  const names = new WeakMap<object, { project: VideoProject | null; name: string }>()

  /** Undefined while its file can't be read. */
  function latestOf(draftId: string): VideoProject | null | undefined {
    const known = latest.get(draftId)
    if (known !== undefined) return known
    let project: VideoProject | null = null
    try {
      project = normalizeProject(JSON.parse(readFileSync(fileOf(draftId), 'utf8')))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return undefined
    }
    latest.set(draftId, project)
    return project
  }

  async function save(draftId: string, sent: JsonRecord, baseRevision: unknown): Promise<ProjectSave> {
    const stored = await read(draftId)
    const revision = stored?.revision ?? 0
    if (stored && (baseRevision === null || Number(baseRevision) !== revision)) {
      return { project: stored, conflict: true }
    }
    const next = Math.max(revision + 1, Number(sent.revision) || 0)
    const project = normalizeProject({ ...sent, revision: next })
    await writeFileAtomically(fileOf(draftId), JSON.stringify(project), { flush: true })
    latest.set(draftId, project)
    return { project }
  }

  return {
    dir,
    read,
    postedFilm(draft) {
      const project = latestOf(draft.id)
      if (project === undefined) return undefined
      const known = names.get(draft)
      if (known?.project === project) return known.name
      const name = postedFilm(project, draft)
      names.set(draft, { project, name })
      return name
    },
    follow: ({ id, slides }, before) =>
      inTurn(async () => {
        const stored = await read(id)
        const film = stored && normalizeProject(normalizeProject(stored, before), slides)
        if (film) await save(id, { ...film }, stored.revision)
      }),
    save: (draftId, project, baseRevision) =>
      inTurn(() => {
        // It would become an empty project, in place of the user's own.
        if (!isRecord(project) || project.schema !== VIDEO_PROJECT_SCHEMA) {
          throw new AppError('Ungültiges Video-Projekt.')
        }
        return save(draftId, project, baseRevision)
      }),
  }
}
