import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { FrozenVideo, LicensedMusic } from '../../src/models/publishing/publication-record.ts'
import type {
  ProjectRender,
  PublishingVideo,
  SlideshowRender,
} from '../../src/models/video/publishing-video.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createExportJobs } from './export-jobs.ts'
import { createMusicLibrary } from './music-library.ts'
import { createMusicRoutes } from './music-routes.ts'
import { createVideoProjectStore } from './project-store.ts'
import { freezeProjectVideo, removeAssets, renderProjectVideo } from './project-video.ts'
import { clearLeftOverParts } from './render-cache.ts'
import { renderSlideshowVideo } from './slideshow-video.ts'
import { createVideoStudioRoutes } from './video-studio-routes.ts'
import { createVoiceOvers } from './voice-overs.ts'

interface VideoOptions {
  core: ServiceCore
  workspaceFor: (id: string) => unknown
  /** Throws when the draft was deleted for good. */
  refusePurged: (draftId: string) => void
}

/** Short films made from slideshows. */
export function createVideo({ core, workspaceFor, refusePurged }: VideoOptions) {
  const { data, root, store, changes } = core
  const music = createMusicLibrary({ data, catalogPath: join(root, 'resources/music/catalog.json') })
  const voiceOvers = createVoiceOvers({ mediaDir: join(data, 'media') })
  const exports = createExportJobs({ data, music, voiceOvers })
  const projects = createVideoProjectStore({ data })

  /** A track that was cleared away since the review is fetched again. */
  async function fetchMissing(track: unknown): Promise<void> {
    const { id, assetPath } = recordOf(track)
    if (typeof assetPath === 'string' && !existsSync(assetPath)) await music.prefetch(textForm(id))
  }

  return {
    /** What a Short or a reel is made of. */
    async renderSlideshow(request: SlideshowRender): Promise<PublishingVideo> {
      await fetchMissing(request.music)
      return renderSlideshowVideo(request)
    },
    async renderProject(request: ProjectRender): Promise<PublishingVideo> {
      await fetchMissing(request.music)
      return renderProjectVideo(request)
    },
    postedFilm: projects.postedFilm,
    async followSlides(...change: Parameters<typeof projects.follow>): Promise<void> {
      await projects.follow(...change)
      changes.record('video-project')
    },
    /** Takes over a fully uploaded export of the video studio and keeps its files for good. */
    async freezeUpload(exportId: string, slideCount: number): Promise<FrozenVideo> {
      const upload = await exports.claim(exportId)
      try {
        return await freezeProjectVideo({ upload, data, slideCount })
      } finally {
        await rm(upload.dir, { recursive: true, force: true })
      }
    },
    removeFiles: (films: readonly FrozenVideo[], needed: readonly FrozenVideo[]) =>
      removeAssets(data, films, needed),
    /** Fetches and checks a track once. */
    prefetchMusic: music.prefetch,
    resolveMusic: (selection: { trackId: string; excerptStart?: number }): Promise<LicensedMusic | null> =>
      music.resolveSelection(selection),
    /** Removes the exports of an earlier run, and what its films for posts were made of. */
    async recover(): Promise<void> {
      await exports.clearLeftOver()
      await clearLeftOverParts(join(data, 'youtube-videos'))
    },
    routes: [
      createVideoStudioRoutes({ refusePurged, changes, projects, voiceOvers, exports, music }),
      createMusicRoutes({ store, music, workspaceFor }),
    ] as RouteHandler[],
  }
}
