import type { TextValues } from '../../locales/translate.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { matchStylePreset } from '../../models/creator/style-presets.ts'
import type { StoryboardKind } from '../../models/storyboard/storyboard-brief.ts'

interface Facts {
  kind: StoryboardKind
  options: JsonRecord | null
  count: number
  language: string
}

/** What sets a storyboard apart from others of the same idea. */
export function storyboardFacts(
  { kind, options, count, language }: Facts,
  t: (german: string, values?: TextValues) => string,
): string {
  const { preset, style } = normalizeCreatorOptions(options?.creatorOptions)
  const look =
    kind === 'create' && t(matchStylePreset({ preset, format: options?.format, style }).preset.label)
  return [look, t('{count} Slides', { count }), language].filter(Boolean).join(' · ')
}
