import type { PremiumTemplate } from '../starter-types.ts'

const ALL: readonly PremiumTemplate[] = []

/** Where a template has one planned photo for each slide, every slide shows its own. */
function withOwnPhotos(template: PremiumTemplate): PremiumTemplate {
  const { next, slides } = template
  if (!next || next.length !== slides.length) return template
  return { ...template, slides: slides.map((slide, photo) => ({ ...slide, photo })) }
}

export const PREMIUM_TEMPLATES: readonly PremiumTemplate[] = ALL.map(withOwnPhotos)
