import { useMemo } from 'react'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { listOf, recordOf } from '../../models/core/json.ts'
import { oneLine, textForm } from '../../models/core/text.ts'
import { templateLanguage } from '../../models/language/detect-language.ts'
import type { Breakdown } from '../../models/references/breakdown-taxonomy.ts'
import { previewSlideCount, slidePreviews } from '../../models/references/reference-media.ts'
import { FORMAT_LABELS } from '../../models/remix/remix-labels.ts'
import { remixSampleRoles } from '../../models/remix/remix-preview.ts'
import { sourceTextLook } from '../../models/slide/source-text-look.ts'
import { useJsonResource } from './use-json-resource.ts'

/** What is known of the post that an own version is made of. What can't be read is left out. */
export function useRemixSource(source: ReferencePost) {
  const path = `posts/${encodeURIComponent(source.id)}`
  const whole = useJsonResource<ReferencePost>(path)
  const breakdown = useJsonResource<{ breakdown: Breakdown | null }>(`${path}/breakdown`)?.breakdown
  return useMemo(() => {
    const known = whole ? slidePreviews(whole) : []
    const originals = known.length > 0 ? known : slidePreviews(source)
    const analysed = listOf(recordOf(whole?.blueprint).slides).map(recordOf)
    const count = Math.max(
      originals.length,
      previewSlideCount(whole ?? source),
      breakdown?.slides.length ?? 0,
      1,
    )
    const visuals = analysed.map(({ visual }) => recordOf(visual))
    const contents = analysed.map(({ content }) => recordOf(content))
    return {
      originals,
      count,
      roles: remixSampleRoles(
        count,
        breakdown?.slides.map(({ role }) => role),
      ),
      formula: breakdown?.hookFormula ?? '',
      formatLabel: breakdown ? (FORMAT_LABELS[breakdown.format] ?? '') : '',
      /** Null until its slides were read: a caption can be in another language. */
      language:
        analysed.length > 0
          ? templateLanguage({ slides: analysed, caption: textForm((whole ?? source).caption) })
          : null,
      meanings: contents.map((content) => textForm(content.naturalTranslation || content.visibleText)),
      textZones: visuals.map(({ textZone }) => textForm(textZone)),
      hasStickers: analysed.map(({ decorations }) => listOf(decorations).length > 0),
      look: analysed.length > 0 ? sourceTextLook(visuals) : null,
    }
  }, [source, whole, breakdown])
}

interface BrandTopics {
  id: string
  topics?: unknown
}

/** What the brand posts about, as suggestions. */
export function useBrandTopics(): string[] {
  const brands = useJsonResource<{ workspaces?: BrandTopics[] }>('workspaces')?.workspaces ?? []
  const ideas = useJsonResource<{ ideas?: { title?: unknown }[] }>('studio/ideas')?.ideas ?? []
  const brand = brands.find(({ id }) => id === activeWorkspaceId()) ?? brands[0]
  const topics = [...listOf(brand?.topics), ...ideas.map(({ title }) => title)].map(oneLine)
  return [...new Set(topics.filter(({ length }) => length >= 2 && length <= 80))].slice(0, 6)
}
