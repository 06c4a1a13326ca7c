import { useEffect, useState } from 'react'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { type LintResult, lintSlideshow } from '../../models/design-check/design-check.ts'
import type { SafeZonePlatform } from '../../models/slide/safe-zones.ts'
import { measureContext } from '../../render/page-fonts.ts'
import type { PublishChannel } from './editor-state.ts'

/** What the editor knows of the deck's quality; `null` until the first check has run. */
export interface DeckChecks {
  lint: LintResult | null
  /** The platform whose controls must stay clear of texts. */
  platform: SafeZonePlatform
}

const PAUSE_MS = 650

export function checkedPlatform(channels: readonly PublishChannel[]): SafeZonePlatform {
  if (channels.includes('tiktok')) return 'tiktok'
  if (channels.includes('instagram')) return 'instagram'
  return channels.includes('youtube') ? 'shorts' : 'tiktok'
}

/** Checks the deck whenever the user pauses. */
export function useDeckChecks(
  { slides, studioImage, brand }: StudioEditorProps,
  channels: readonly PublishChannel[],
): DeckChecks {
  const platform = checkedPlatform(channels)
  const [lint, setLint] = useState<LintResult | null>(null)
  const { language } = brand
  useEffect(() => {
    const check = () => {
      const ctx = measureContext()
      setLint(lintSlideshow(slides, { platform, ctx, studioImage, language }))
    }
    const timer = setTimeout(check, PAUSE_MS)
    return () => clearTimeout(timer)
  }, [slides, platform, studioImage, language])
  return { lint, platform }
}
