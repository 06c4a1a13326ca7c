import { isRecord } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import { overlayAlpha, overlayStep } from '../slide/photo-overlay.ts'
import { isBoxedLook, normalizeBoxColor } from '../slide/text-looks.ts'
import { parseTextSpans, serializeTextSpans } from '../slide/text-spans.ts'
import {
  contrastRatio,
  DARK_INK,
  isDarkInk,
  LIGHT_INK,
  LINT_MIN_CONTRAST,
  overlayStepFor,
  readableInk,
  relativeLuminance,
  SHADOW_CONTRAST_BONUS,
} from './contrast.ts'
import { editText, type LintIssue, makeIssue, type SlideUnderCheck } from './issues.ts'
import { applyLintFix, type LintFix, type SlidePatch } from './repairs.ts'
import { slideTextItems, type TextItem } from './text-items.ts'

const HIGHLIGHT_COLORS = { dark: '#0c1119', light: '#ffffff' }
const DEFAULT_BACKGROUND = '#192922'

/** Words that are too close to what is behind them, with what the repairs need to know. */
interface LowContrast {
  text: number
  /** Luminance of the background where the words are hardest to read; unknown below a fading text. */
  worst: number | null
  ratio: number
  threshold: number
}

function showsImage({ image, slide }: SlideUnderCheck): boolean {
  return image !== '' && slide.design?.imagePlacement !== 'none'
}

/** What a text brings along to stand on. */
function ownGround({ look, highlight, boxColor }: TextItem): string | null {
  if (isBoxedLook(look)) return normalizeBoxColor(boxColor)
  return highlight === 'dark' || highlight === 'light' ? HIGHLIGHT_COLORS[highlight] : null
}

/** `null` where the background isn't known: pixels that were not measured are never guessed. */
function worstBackground(check: SlideUnderCheck, item: TextItem, text: number): number | null {
  const ground = ownGround(item)
  if (ground) return relativeLuminance(ground)
  if (!showsImage(check)) return relativeLuminance(check.slide.design?.background ?? DEFAULT_BACKGROUND)
  const sample = item.box && check.options.luminance?.(check.slideIndex, item.box, item.id)
  if (!sample || !isFiniteNumber(sample.mean)) return null
  const worst = text >= sample.mean ? sample.high : sample.low
  return isFiniteNumber(worst) ? worst : sample.mean
}

/** The colours that words of a text have, its own one first. */
function wordColors({ text, color }: TextItem): (string | undefined)[] {
  const { text: visible, runs } = parseTextSpans(text)
  const colored = runs.reduce((sum, { start, end }) => sum + visible.slice(start, end).trim().length, 0)
  const isAllColored = colored >= visible.replace(/\s/g, '').length
  return [...(isAllColored ? [] : [color]), ...runs.filter((run) => !run.stroke).map((run) => run.color)]
}

/** Fading brings a text and what it stands on closer to each other; at best, all behind it is black or white. */
function fadedRatio(text: number, ground: number | null, opacity: number): number | null {
  if (ground === null) {
    return Math.max((opacity * text + 0.05) / 0.05, 1.05 / (1.05 - opacity * (1 - text)))
  }
  return contrastRatio(opacity * text + (1 - opacity) * ground, ground)
}

function measureWords(check: SlideUnderCheck, item: TextItem, color: unknown): LowContrast | null {
  const { opacity, shadow } = item
  const text = relativeLuminance(color)
  if (text === null) return null
  const isOutlined = item.outline || (item.look && !isBoxedLook(item.look))
  // Looks and outlines bring their own contrast, as far as they can be seen themselves.
  if (isOutlined && opacity === 1) return null
  const worst = isOutlined ? null : worstBackground(check, item, text)
  if (worst === null && opacity === 1) return null
  const ratio = fadedRatio(text, worst, opacity)
  const threshold = LINT_MIN_CONTRAST - (shadow ? SHADOW_CONTRAST_BONUS : 0)
  return ratio === null || ratio >= threshold ? null : { text, worst, ratio, threshold }
}

function measureContrast(check: SlideUnderCheck, item: TextItem): LowContrast | null {
  if (!item.box) return null
  const low = wordColors(item).map((color) => measureWords(check, item, color))
  return low.filter((found) => found !== null).sort((a, b) => a.ratio - b.ratio)[0] ?? null
}

/** Fields of a title or body are named after it, those of a layer are its own. */
function patchOf(item: TextItem, changes: Record<string, unknown>): SlidePatch {
  if (!item.base) return { layer: { id: item.id, changes } }
  const named = Object.entries(changes).map(([field, value]) => [
    `${item.kind}${field[0]!.toUpperCase()}${field.slice(1)}`,
    value,
  ])
  return { design: Object.fromEntries(named) }
}

/** Gives the words that can't be read the colour of the others. */
function plainWords(check: SlideUnderCheck, item: TextItem): SlidePatch {
  const { text, runs } = parseTextSpans(item.text)
  const readable = runs.filter((run) => run.stroke || !measureWords(check, item, run.color))
  const words = serializeTextSpans({ text, runs: readable })
  return item.base ? { text: { [item.kind]: words } } : { layer: { id: item.id, changes: { text: words } } }
}

function darkerPhoto(check: SlideUnderCheck, { text, worst, threshold }: LowContrast): LintFix | null {
  const design = check.slide.design ?? {}
  const tint = relativeLuminance(design.background ?? DEFAULT_BACKGROUND) ?? 0
  const overlay = overlayStep(design.overlay)
  if (worst === null || !showsImage(check) || text < 0.4 || tint >= 0.2 || overlay === 'strong') return null
  const glass = design.layout === 'glass'
  const darker = overlayStepFor({ overlay, worst, textL: text, threshold, tint, glass })
  const covered = overlayAlpha(overlay, glass)
  const alpha = overlayAlpha(darker, glass)
  const photo = clamp((worst - covered * tint) / (1 - covered), 0, 1)
  const ratio = contrastRatio(text, (1 - alpha) * photo + alpha * tint) ?? 0
  return ratio >= threshold ? { label: 'Bild abdunkeln', patch: { design: { overlay: darker } } } : null
}

/** The ways out, best first. Only those that lead out are offered. */
function contrastFixes(check: SlideUnderCheck, item: TextItem, low: LowContrast): LintFix[] {
  const { text, worst } = low
  const isSolved = (fix: LintFix): boolean => {
    const slide = applyLintFix(check.slide, { fix })
    const repaired = slideTextItems(slide).find(({ id }) => id === item.id)
    return repaired !== undefined && measureContrast({ ...check, slide }, repaired) === null
  }
  if (item.opacity < 1) {
    const visible = { label: 'Deckkraft auf 100 %', patch: patchOf(item, { opacity: 1 }) }
    if (isSolved(visible)) return [visible]
  }
  const opacity = item.opacity < 1 && { opacity: 1 }
  const step = (label: string, changes: Record<string, unknown>): LintFix => ({
    label,
    patch: patchOf(item, { ...changes, ...opacity }),
  })
  const isDark = isDarkInk(text)
  const standing = item.base
    ? step('Textbox hinzufügen', { highlight: isDark ? 'light' : 'dark' })
    : step('Kontur hinzufügen', { strokeWidth: 0.08, strokeColor: isDark ? LIGHT_INK : DARK_INK })
  const darker = item.base && !opacity && !ownGround(item) ? darkerPhoto(check, low) : null
  const plain: LintFix = { label: 'Textfarbe übernehmen', patch: plainWords(check, item) }
  const others: LintFix[] = [
    ...(isBoxedLook(item.look) ? [] : [standing]),
    ...[readableInk(worst), LIGHT_INK, DARK_INK].map((ink) => step('Farbe umkehren', { color: ink })),
    ...(showsImage(check) && !item.shadow ? [step('Schatten hinzufügen', { shadow: true })] : []),
  ]
  const ways = [...(isSolved(plain) ? [plain] : []), ...(darker ? [darker] : []), ...others.filter(isSolved)]
  return ways.filter(({ label }, index) => ways.findIndex((other) => other.label === label) === index)
}

/** A slide without a design draws a theme whose colours are chosen for it. */
export function contrastIssues(check: SlideUnderCheck): LintIssue[] {
  if (!isRecord(check.slide.design)) return []
  return check.items.flatMap((item) => {
    const low = measureContrast(check, item)
    if (!low) return []
    const [fix = editText(item.id), ...alternatives] = contrastFixes(check, item, low)
    const values = { ratio: roundTo(low.ratio, 1) }
    return [makeIssue(check, 'contrast', item, { values, fix, alternatives })]
  })
}
