import type { PremiumTemplate } from '../starter-types.ts'
import { BOOK_TEMPLATES, CAREER_TEMPLATES } from './books-and-career.ts'
import { FAITH_TEMPLATES } from './faith.ts'
import { FITNESS_TEMPLATES } from './fitness.ts'
import { FOOD_TEMPLATES } from './food.ts'
import { MINDSET_TEMPLATES } from './mindset.ts'
import { APP_TEMPLATES, BEAUTY_TEMPLATES, MONEY_TEMPLATES } from './money-beauty-apps.ts'
import { PARENTING_TEMPLATES } from './parenting.ts'
import { FACT_TEMPLATES, HOME_TEMPLATES, PLACE_TEMPLATES } from './places-and-facts.ts'
import { RELATIONSHIP_TEMPLATES } from './relationships.ts'
import { STUDY_TEMPLATES } from './study.ts'

/** Where a template has one planned photo for each slide, every slide shows its own. */
function withOwnPhotos(template: PremiumTemplate): PremiumTemplate {
  const { next, slides } = template
  if (!next || next.length !== slides.length) return template
  return { ...template, slides: slides.map((slide, photo) => ({ ...slide, photo })) }
}

/** The templates with designs of their own, by niche. */
export const PREMIUM_TEMPLATES: readonly PremiumTemplate[] = [
  ...MINDSET_TEMPLATES,
  ...FITNESS_TEMPLATES,
  ...STUDY_TEMPLATES,
  ...RELATIONSHIP_TEMPLATES,
  ...PARENTING_TEMPLATES,
  ...PLACE_TEMPLATES,
  ...MONEY_TEMPLATES,
  ...FOOD_TEMPLATES,
  ...HOME_TEMPLATES,
  ...BOOK_TEMPLATES,
  ...FAITH_TEMPLATES,
  ...APP_TEMPLATES,
  ...BEAUTY_TEMPLATES,
  ...CAREER_TEMPLATES,
  ...FACT_TEMPLATES,
].map(withOwnPhotos)
