import { lazy, useEffect } from 'react'
import { loadPatiently } from '../../clients/load-patiently.ts'
import { loadStickerPanel } from './inspector/StickerTab.tsx'

const loadPublishing = () => loadPatiently(() => import('../../features/publishing/PublishingPanel.tsx'))
const loadVideoStudio = () => loadPatiently(() => import('../../features/video-studio/VideoStudio.tsx'))

export const PublishingPanel = lazy(loadPublishing)
export const VideoGeneratorDialog = lazy(loadVideoStudio)

/** Loads what the editor needs later while nothing else is going on. */
export function usePartsWhenIdle(): void {
  useEffect(() => {
    const loadAll = () => {
      for (const load of [loadStickerPanel, loadPublishing, loadVideoStudio]) load().catch(() => {})
    }
    if (typeof requestIdleCallback !== 'function') {
      const timer = setTimeout(loadAll, 1200)
      return () => clearTimeout(timer)
    }
    const request = requestIdleCallback(loadAll, { timeout: 3000 })
    return () => cancelIdleCallback(request)
  }, [])
}
