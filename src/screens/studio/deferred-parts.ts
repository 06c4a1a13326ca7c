/*
 * Splits the publishing panel and the video studio out of the editor's first load, and fetches
 * both ahead of need, with the sticker panel, once the editor has mounted.
 */
import { useEffect } from 'react'
import { lazyPart } from '../../clients/lazy-part.ts'
import { loadStickerPanel } from './inspector/StickerTab.tsx'

const publishing = lazyPart(() => import('../../features/publishing/PublishingPanel.tsx'))
const videoStudio = lazyPart(() => import('../../features/video-studio/VideoStudio.tsx'))

export const PublishingPanel = publishing.Part
export const VideoGeneratorDialog = videoStudio.Part

/** Loads what the editor needs later while nothing else is going on. */
export function usePartsWhenIdle(): void {
  useEffect(() => {
    const loadAll = () => {
      // A failed load is dropped, so it neither holds up the others nor ends as an unhandled
      // rejection.
      for (const load of [loadStickerPanel, publishing.load, videoStudio.load]) load().catch(() => {})
    }
    if (typeof requestIdleCallback !== 'function') {
      const timer = setTimeout(loadAll, 1200)
      return () => clearTimeout(timer)
    }
    // The timeout makes a page that is never idle start loading after about three seconds.
    const request = requestIdleCallback(loadAll, { timeout: 3000 })
    return () => cancelIdleCallback(request)
  }, [])
}
