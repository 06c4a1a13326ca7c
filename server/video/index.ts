import { AppError } from '../../src/models/core/app-error.ts'
import type { FrozenVideo, LicensedMusic } from '../../src/models/publishing/publication-record.ts'
import type {
  ProjectRender,
  PublishingVideo,
  SlideshowRender,
} from '../../src/models/video/publishing-video.ts'
import type { RouteHandler } from '../core/request-road.ts'

const notSetUp = async (): Promise<never> => {
  throw new AppError('Der gemeinsame Videoexport ist nicht verfügbar.')
}

/** Short films made from slideshows. */
export function createVideo() {
  return {
    /** What a Short or a reel is made of. */
    renderSlideshow: notSetUp as (request: SlideshowRender) => Promise<PublishingVideo>,
    renderProject: notSetUp as (request: ProjectRender) => Promise<PublishingVideo>,
    /** Takes over a fully uploaded export of the video studio and keeps its files for good. */
    freezeUpload: notSetUp as (exportId: string, slideCount: number) => Promise<FrozenVideo>,
    /** Fetches and checks a track once. */
    prefetchMusic: notSetUp as (trackId: string) => Promise<unknown>,
    resolveMusic: notSetUp as (selection: {
      trackId: string
      excerptStart?: number
    }) => Promise<LicensedMusic | null>,
    routes: [] as RouteHandler[],
  }
}
