import { deepFreeze } from '../core/deep-freeze.ts'
import { textForm } from '../core/text.ts'
import { TEMPLATE_LIST } from './basic-templates.ts'
import { PREMIUM_TEMPLATES } from './premium/premium-templates.ts'
import { starterStickerNames, stickerFile } from './starter-pictures.ts'
import type { StarterTemplate } from './starter-types.ts'

/** Stamped into every draft that is made from a template. */
export const STARTER_TEMPLATE_VERSION = 1

/** The gallery from its first card on: no two neighbours share their niche or look alike. */
const ORDER = `
  learned-too-late protein-meal-prep red-flags-green verses-blue-hour gym-cheat-sheets dream-apartment
  if-i-text-you stop-raiding-savings study-methods-collage newborn-myths zodiac-ranked italy-dos-donts
  words-for-tonight gym-growth-tips say-this-instead rabbit-holes email-sign-offs frozen-day-resets
  torn-paper-note not-the-goal which-one-nook science-cant-explain slow-burn-or-not snack-ideas-white
  pretty-on-a-budget eat-like-an-adult morning-texts discipline-rules deepest-places verses-candlelight
  leave-professionally skin-check-promo books-for-your-20s day-one-vs spending-rules unreal-places
  to-my-love flat-stomach-habits storytime-promo new-parent-tips date-ideas-list sharper-hobbies
  signs-slow-down excuse-app-promo verses-white-page

  money-habits desk-reset stopped-buying slow-mornings solo-trip-pov study-mistakes full-till-lunch
  workout-start notes-to-self capsule-this-or-that plan-my-week simple-skin-routine six-am-routine
  first-pet-mistakes minimalism-myths journaling-lessons carry-on-week shy-cat-pov
`
  .trim()
  .split(/\s+/)

function inGalleryOrder(templates: readonly StarterTemplate[]): StarterTemplate[] {
  const place = ({ id }: StarterTemplate) => (ORDER.includes(id) ? ORDER.indexOf(id) : ORDER.length)
  return templates.toSorted((a, b) => place(a) - place(b))
}

export const STARTER_TEMPLATES: readonly StarterTemplate[] = deepFreeze(
  inGalleryOrder([
    ...TEMPLATE_LIST,
    ...PREMIUM_TEMPLATES.map((template) => ({ ...template, look: 'premium', premium: true }) as const),
  ]),
) as readonly StarterTemplate[]

const byId = new Map(STARTER_TEMPLATES.map((template) => [template.id, template]))

export function starterTemplateById(id: unknown): StarterTemplate | null {
  return byId.get(textForm(id)) ?? null
}

/** Every photo that a template asks for, there or not. */
export function starterPhotoFiles(): string[] {
  return [...new Set(STARTER_TEMPLATES.flatMap(({ photos, next = [] }) => [...photos, ...next]))].sort()
}

/** Every sticker file that a template asks for, there or not. */
export function starterStickerFiles(): string[] {
  return [...new Set(STARTER_TEMPLATES.flatMap(starterStickerNames).map(stickerFile))].sort()
}
