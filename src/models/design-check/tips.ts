/*
 * Looks over a whole slideshow and gives advice on three things: a wordy hook, a last slide that
 * asks for nothing, and text styles that stray from the deck. slideshowTips brings unknown input
 * into a list of records, runs the three checks on it and deals their tips out by slide index.
 * Each check returns a list, empty when it has nothing to say, so the results can simply be
 * joined. A tip only carries its fix, as a patch or as a pointer to the hook lab; no slide is
 * changed here.
 */
import { isRecord, listOf, recordOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { normalizeContentLanguage } from '../language/content-language.ts'
import { writtenLanguage } from '../language/detect-language.ts'
import type { SlideDesign } from '../slide/slide-types.ts'
import { shownText } from '../slide/slide-words.ts'
import { SLIDE_TEXT_LENGTH } from '../slide/stored-slide.ts'
import { countWords, READABLE_HOOK_WORDS } from '../slide/text-budget.ts'
import { isTextRoleVisible } from '../slide/text-frames.ts'
import { textColor } from '../slide/text-sizing.ts'
import { plainText } from '../slide/text-spans.ts'
import { callToAction, hasCallToAction } from './call-to-action.ts'
import type { LintFix, SlidePatch } from './repairs.ts'
import type { CheckedSlide } from './text-items.ts'

/** Advice about content. Tips never count as findings. */
export interface LintTip {
  /**
   * Rule and slide index, such as "style-drift:3". This is unique within a deck because a rule
   * gives a slide at most one tip.
   */
  id: string
  rule: 'hook-length' | 'missing-cta' | 'style-drift'
  severity: 'tip'
  slideIndex: number
  target: null
  label: null
  message: string
  /**
   * Numbers and texts for the placeholders in the message, which is stored unfilled: {count}
   * belongs to the key count.
   */
  values: Record<string, string | number>
  fix: LintFix
  alternatives: never[]
}

/**
 * Both the comparison and the repair read this list, so a key added here is compared and also
 * copied. Colours are left out: two slides that differ in colour alone have the same style.
 */
const STYLE_KEYS = [
  'titleFontStyle',
  'titleTextLook',
  'titleFontWeight',
  'bodyFontStyle',
  'bodyTextLook',
] as const

function makeTip(
  rule: LintTip['rule'],
  slideIndex: number,
  message: string,
  fix: LintFix,
  values: LintTip['values'] = {},
): LintTip {
  return {
    id: `${rule}:${slideIndex}`,
    rule,
    severity: 'tip',
    slideIndex,
    target: null,
    label: null,
    message,
    values,
    fix,
    alternatives: [],
  }
}

function hookTip(slides: readonly CheckedSlide[]): LintTip[] {
  const count = countWords(shownText(slides[0] ?? {}, 'title'))
  // The limit itself is still allowed; the tip starts one word above it.
  if (count <= READABLE_HOOK_WORDS) return []
  const fix: LintFix = { label: 'Hook-Vorschläge', hookLab: true }
  return [makeTip('hook-length', 0, 'Hook mit {count} Wörtern · kurze Hooks stoppen mehr', fix, { count })]
}

function callToActionTip(slides: readonly CheckedSlide[], language: string): LintTip[] {
  const last = slides.at(-1) ?? {}
  const { title, body } = last
  const isHidden = recordOf(last.design).bodyVisible === false
  // A request in a hidden body doesn't count, since no viewer sees it. Only an explicit false
  // hides the body; a missing value leaves it shown.
  if (slides.length < 3 || hasCallToAction(title, isHidden ? '' : body)) return []
  const asked = normalizeContentLanguage(language)
  // The requested language is the starting point, but the text of the deck can overrule it. If no
  // language or no sentence comes out, there is no tip.
  const sentence = asked && callToAction(writtenLanguage(slides, asked))
  if (!sentence) return []
  // The outer trim removes the line break that an empty text would leave in front of the sentence.
  const ended = (text: unknown) => `${textForm(text).trim()}\n${sentence}`.trim()
  // A slide that shows its heading alone has no style for a text below it.
  const isHeading =
    isHidden && isTextRoleVisible(last, 'title') && plainText(ended(title)).length <= SLIDE_TEXT_LENGTH.title
  // A lone heading takes the sentence if it still fits the title length. Otherwise the sentence
  // goes to the body, and a hidden body is switched on in the same patch, or the addition would
  // stay invisible.
  const fix: LintFix = {
    label: 'Aufforderung ergänzen',
    patch: isHeading
      ? { text: { title: ended(title) } }
      : { text: { body: ended(body) }, ...(isHidden && { design: { bodyVisible: true } }) },
  }
  return [makeTip('missing-cta', slides.length - 1, 'Letzte Slide ohne Aufforderung', fix)]
}

/** What a look sets beside the font: white letters would be lost in a white box. */
const LOOK_FIELDS = ['BoxColor', 'LookAmount', 'LineHeight', 'Shadow', 'Highlight'] as const

/**
 * Missing values become null, so undefined and null compare as equal. The fixed key order makes
 * equal styles equal strings.
 */
function styleOf(design: SlideDesign): string {
  return JSON.stringify(STYLE_KEYS.map((key) => design[key] ?? null))
}

/** What gives a slide the text style of the first one. */
function styleOfFirst(first: SlideDesign, design: SlideDesign): SlidePatch['design'] {
  const otherLooks = (['title', 'body'] as const).filter(
    (role) => (first[`${role}TextLook`] ?? null) !== (design[`${role}TextLook`] ?? null),
  )
  // The extra fields come along only for a role whose look differs. If just the title look
  // differs, titleBoxColor or titleShadow are copied while the fields of the body stay as they
  // are.
  const keys = [
    ...STYLE_KEYS,
    ...otherLooks.flatMap((role) => LOOK_FIELDS.map((field) => `${role}${field}` as const)),
  ]
  // A key that the first slide doesn't set is written as null, so the patch names it instead of
  // leaving the slide's own value unmentioned.
  return {
    ...Object.fromEntries(keys.map((key) => [key, first[key] ?? null])),
    ...Object.fromEntries(otherLooks.map((role) => [`${role}Color`, textColor(first, role)])),
  }
}

/** The style that most later slides share. A cover apart from a consistent deck is no drift. */
function sharedStyle(styles: readonly string[]): string | null {
  const counts = new Map<string, number>()
  for (const style of styles) counts.set(style, (counts.get(style) ?? 0) + 1)
  // Starting from a count of 1 means that a style needs two slides to win, not a majority: a, a,
  // b, c, d gives a. On a tie the style seen first wins.
  const [style, count] = [...counts].reduce((best, entry) => (entry[1] > best[1] ? entry : best), ['', 1])
  return count > 1 ? style : null
}

function styleTips(slides: readonly CheckedSlide[]): LintTip[] {
  const first = slides[0]?.design
  if (!isRecord(first)) return []
  // Keeps the index in the full deck, because slides without a design are dropped here. They
  // neither get a tip nor count towards the shared style.
  const later = slides.flatMap(({ design }, index) =>
    index > 0 && isRecord(design) ? [{ index, design, style: styleOf(design) }] : [],
  )
  const rhythm = sharedStyle(later.map(({ style }) => style))
  // A slide strays only if it matches neither the first slide nor the shared style.
  return later
    .filter(({ style }) => style !== styleOf(first) && style !== rhythm)
    .map(({ index, design }) =>
      makeTip('style-drift', index, 'Anderer Textstil als Slide 1', {
        label: 'Stil von Slide 1 übernehmen',
        patch: { design: styleOfFirst(first, design) },
      }),
    )
}

/** One list of tips per slide. */
export function slideshowTips(
  slides: unknown = [],
  { language = 'de' }: { language?: string } = {},
): LintTip[][] {
  const deck: CheckedSlide[] = listOf(slides).map(recordOf)
  const tips = [...hookTip(deck), ...callToActionTip(deck, language), ...styleTips(deck)]
  // The outer list has the length and order of the deck, so a caller can look up a slide's tips by
  // its index.
  return deck.map((_, index) => tips.filter((tip) => tip.slideIndex === index))
}
