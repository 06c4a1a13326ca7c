/*
 * Builds the media services around one service core and connects them. The media store is made
 * first, because the reader, the post images and the routes depend on it directly or through each
 * other. Downloader and reader are created once and shared by all who need them here. `recover`
 * works on the same folders that the store and the thumbnailer write to.
 */
import { join, parse, resolve } from 'node:path'
import { contentSecurityPolicy } from '../core/content-security-policy.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { findCapturedSlide } from './captured-slide.ts'
import { endCutOffWrites } from './cut-off-writes.ts'
import { createImageDownload, type ImageDownload } from './image-download.ts'
import { createMediaReplies } from './media-replies.ts'
import { createMediaRoutes, type MediaRoutesOptions } from './media-routes.ts'
import { createMediaStore, type MediaStore } from './media-store.ts'
import { takeCopiesAlong } from './moved-copies.ts'
import { createPostImages, type StorePostImages } from './post-images.ts'
import { createReadableMedia, type ReadableMedia } from './readable-media.ts'
import { createThumbnailer, type Thumbnailer } from './thumbnails.ts'

interface MediaOptions extends Pick<MediaRoutesOptions, 'uploadImages' | 'discoverSlideFile'> {
  core: ServiceCore
}

export interface Media {
  store: MediaStore
  thumbnailer: Thumbnailer
  download: ImageDownload
  read: ReadableMedia
  savePostImages: StorePostImages
  /** Ends what a kill has cut off, and finds the second copies of a library that was moved. */
  recover(): Promise<void>
  routes: RouteHandler
}

export function createMedia({ core, ...others }: MediaOptions): Media {
  const { data, root, store } = core
  const securityHeaders = { 'Content-Security-Policy': contentSecurityPolicy }
  const mediaDir = join(data, 'media')
  const media = createMediaStore({
    mediaDir,
    cacheDir: core.cache('media'),
    snapshotDir: join(root, '.sites/media'),
    // A shipped picture may be restored only if its name belongs to a slide that a stored post
    // lists.
    canRestoreSnapshot: (name) => findCapturedSlide(store, name) !== null,
  })
  const thumbnailCache = process.env.DIVIDARO_THUMB_CACHE
  // The variable may hold a relative path, which is resolved against the working directory.
  // `recover` has to clean this same folder, so both use the constant.
  const thumbnails = thumbnailCache ? resolve(thumbnailCache) : core.cache('thumbs')
  const thumbnailer = createThumbnailer({ cacheDir: thumbnails })
  const download = createImageDownload()
  const read = createReadableMedia({ store, media, imageDownload: download })
  return {
    store: media,
    thumbnailer,
    download,
    read,
    savePostImages: createPostImages({ store, media, imageDownload: download }),
    async recover() {
      await takeCopiesAlong(core.cache('media'))
      // The record is looked up by the name without extension, but its address must match with it:
      // `abc.png` needs asset `abc` with the url `/media/abc.png`. An `abc.jpg` would not count as
      // recorded and its unfinished file would be removed.
      await endCutOffWrites(
        [mediaDir, core.cache('media'), thumbnails],
        (name) => store.get('asset', parse(name).name)?.url === `/media/${name}`,
      )
    },
    routes: createMediaRoutes({
      data,
      store,
      replies: createMediaReplies({ thumbnailer, securityHeaders }),
      readMedia: read,
      securityHeaders,
      ...others,
    }),
  }
}
