import { useEffect, useMemo, useState } from 'react'
import { useImageWordCounts } from '../../clients/image-words.ts'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { type BackgroundLuminance, useBackgroundLuminance } from '../../features/slides/background-samples.ts'
import { type LintResult, lintSlideshow } from '../../models/design-check/design-check.ts'
import { readabilityFonts } from '../../models/slide/readability.ts'
import type { SafeZonePlatform } from '../../models/slide/safe-zones.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { loadTypographyFonts, measureContext } from '../../render/page-fonts.ts'
import { type CheckedFix, fixesNow } from './checked-fixes.ts'
import type { PublishChannel } from './editor-state.ts'
import { type PostStatus, postStatus, type QualityScore, qualityScore } from './quality-score.ts'

/** What the editor knows of the deck's quality; `null` until the first check has run. */
export interface DeckChecks {
  lint: LintResult | null
  quality: QualityScore | null
  status: PostStatus | null
  /** The platform whose controls must stay clear of texts. */
  platform: SafeZonePlatform
  /** How light the picture behind a place is, once it was measured. */
  luminance: BackgroundLuminance
  /** Repairs of the last check, as they are for the slides of this moment. */
  fixesNow(fixes: readonly CheckedFix[], slides: Slide[]): CheckedFix[]
}

const PAUSE_MS = 650

export function checkedPlatform(channels: readonly PublishChannel[]): SafeZonePlatform {
  if (channels.includes('tiktok')) return 'tiktok'
  if (channels.includes('instagram')) return 'instagram'
  return channels.includes('youtube') ? 'shorts' : 'tiktok'
}

/** Checks the deck whenever the user pauses. */
export function useDeckChecks(props: StudioEditorProps, channels: readonly PublishChannel[]): DeckChecks {
  const { slides, studioImage, brand, format, videoOpen, videoMusicSelection } = props
  const platform = checkedPlatform(channels)
  const [checked, setChecked] = useState<{ slides: Slide[]; lint: LintResult } | null>(null)
  const imageWords = useImageWordCounts(slides, studioImage)
  const { language } = brand
  const luminance = useBackgroundLuminance({
    slides,
    theme: props.theme,
    image: studioImage,
    brand: brand.brand ?? '',
    language,
  })

  useEffect(() => {
    let isCurrent = true
    const check = async () => {
      // Texts are as wide as they will be drawn only in their own fonts.
      await loadTypographyFonts(...slides.flatMap(readabilityFonts))
      if (!isCurrent) return
      const ctx = measureContext()
      const lint = lintSlideshow(slides, { platform, ctx, studioImage, imageWords, luminance, language })
      setChecked({ slides, lint })
    }
    const timer = setTimeout(() => void check(), PAUSE_MS)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [slides, platform, studioImage, imageWords, luminance, language])

  const hasMusic = Boolean(videoMusicSelection?.trackId)
  const video = hasMusic || videoOpen
  const rated = useMemo(() => {
    if (!checked) return { lint: null, quality: null, status: null }
    const quality = qualityScore({ ...checked, studioImage, language, format, video, hasMusic })
    return { lint: checked.lint, quality, status: postStatus(quality, checked.lint) }
  }, [checked, studioImage, language, format, video, hasMusic])
  const options = { platform, studioImage, imageWords, luminance, language }
  return {
    ...rated,
    platform,
    luminance,
    fixesNow: (fixes, deck) =>
      fixesNow(fixes, {
        checked: checked?.slides ?? [],
        slides: deck,
        slideKeys: props.editor.slideKeys,
        check: () => lintSlideshow(deck, { ...options, ctx: measureContext() }),
      }),
  }
}
