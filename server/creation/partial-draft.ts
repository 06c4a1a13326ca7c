import { type Locale, translate } from '../../src/locales/translate.ts'
import { type JsonRecord, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { OWN_VERSION, UNFINISHED } from '../../src/models/drafts/draft-presentation.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import type { SlideRole } from '../../src/models/references/breakdown-taxonomy.ts'
import { textIndexAt } from '../../src/models/remix/deck-texts.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { draftFields, withTexts } from './image-step/draft-composition.ts'
import type { StickerTools } from './remix-services.ts'

/** What a slide is called that has no words yet. */
const PARTIAL_ROLE_TITLES: Readonly<Partial<Record<SlideRole, string>>> = {
  hook: 'Hook',
  setup: 'Setup',
  value: 'Nutzen',
  proof: 'Beweis',
  payoff: 'Abschluss',
  cta: 'Aufruf',
}

/** What an own version had when it was stopped, as a slideshow to go on with; null when there is nothing to save. */
export function partialRemixDraft(
  job: CreationJob,
  workspace: Workspace,
  { applyRemixStickers, locale }: Pick<StickerTools, 'applyRemixStickers'> & { locale: Locale },
): JsonRecord | null {
  if (!job.remix || job.draftId || job.partialDraftId) return null
  const prepared = withTexts({ ...job, textRequest: null })
  const written = job.textVariants?.[job.chosenVariant ?? 0]?.slides ?? job.textSlides ?? []
  const count = Math.min(prepared.length || written.length || (job.analysisTotal ?? 0), MAX_SLIDES)
  if (count < 1) return null
  const images = new Map(
    recordsOf(job.nativeImages).map(({ index, assetURL }) => [index, textForm(assetURL)]),
  )
  const slides = Array.from({ length: count }, (_, index) => {
    const { sourcePath: _original, ...slide }: JsonRecord = { ...(prepared[index] ?? written[index]) }
    const textIndex = textIndexAt(job, index)
    const role = textIndex === null || written[textIndex] ? undefined : job.remixRoles?.[textIndex]
    return {
      ...slide,
      title:
        textForm(slide.title) ||
        (role && translate(job.language === 'de' ? 'de' : 'en', PARTIAL_ROLE_TITLES[role] ?? '')) ||
        '',
      body: textForm(slide.body),
      image: images.get(index) ?? '',
      layers: prepared[index]?.layers ?? [],
    }
  })
  const fields = draftFields(job, workspace)
  // As whoever asked for it reads, whatever another device has spoken since.
  const shown = job.remix.uiLanguage ?? locale
  return {
    ...fields,
    title: `${job.title || job.idea ? fields.title : OWN_VERSION[shown]} · ${UNFINISHED[shown]}`,
    slides: applyRemixStickers(slides, { plan: job.preparation?.stickers, results: job.remixStickers }),
  }
}
