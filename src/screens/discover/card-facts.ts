import { t } from '../../locales/translate.ts'
import { clipText } from '../../models/core/clip-text.ts'
import { compactNumber } from '../../models/core/display-values.ts'
import { type JsonRecord, listOf, recordOf, recordsOf } from '../../models/core/json.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import { oneLine, textForm } from '../../models/core/text.ts'
import { analysisOf, onDeviceLabelsOf } from '../../models/discover/post-texts.ts'
import { discoveryCardTitle } from '../../models/discover/post-title.ts'
import {
  FORMAT_LABELS as RADAR_FORMATS,
  HOOK_LABELS as RADAR_HOOKS,
} from '../../models/discover/radar-taxonomy.ts'
import { verifiedView } from '../../models/references/metric-evidence.ts'
import { FORMAT_LABELS, HOOK_LABELS } from '../../models/remix/remix-labels.ts'

// What a card says about a captured post.

const SHORTEST_HEADLINE = 6
const LONGEST_HEADLINE = 140

/** The words on its first slide, else its title. */
export function cardHeadline(post: JsonRecord): string {
  const analysis = analysisOf(post)
  const [slide] = recordsOf(analysis.slides)
  const shown = oneLine(
    recordOf(slide?.content).visibleText || analysis.hookText || onDeviceLabelsOf(post).slideText,
  )
  if (shown.length < SHORTEST_HEADLINE) return discoveryCardTitle(post)
  return shown.length > LONGEST_HEADLINE ? `${clipText(shown, LONGEST_HEADLINE - 3).trimEnd()}…` : shown
}

/** How it opens and how it is built, as far as somebody has really read it. German. */
export function analysisTags(post: JsonRecord): string[] {
  const labelOf = (labels: Readonly<Record<string, string>>, value: unknown) => labels[textForm(value)]
  const { hookType, format } = recordOf(post.templateTags)
  if (hookType || format) {
    return [labelOf(HOOK_LABELS, hookType), labelOf(FORMAT_LABELS, format)].filter(
      (label) => label !== undefined,
    )
  }
  const radar = recordOf(post.radar)
  const wasRead = (source: unknown) => source === 'analysis' || source === 'on-device'
  return [
    wasRead(radar.hookSource) && radar.hook !== 'unknown' && labelOf(RADAR_HOOKS, radar.hook),
    wasRead(radar.formatSource) && radar.format !== 'unknown' && labelOf(RADAR_FORMATS, radar.format),
  ].filter((label): label is string => Boolean(label))
}

/** Whether no earlier search had found it. */
export function isFirstFoundBy(post: JsonRecord, searchId: string): boolean {
  const { researchJobIds, researchJobId } = recordOf(post.raw)
  return searchId !== '' && (listOf(researchJobIds)[0] ?? researchJobId) === searchId
}

const factors: Readonly<Record<string, number>> = { k: 1e3, m: 1e6, b: 1e9 }

/** Null for what is no count. */
export function parseMetricCount(value: unknown): number | null {
  if (typeof value === 'number') return isFiniteNumber(value) && value >= 0 ? value : null
  if (typeof value !== 'string') return null
  const [, figure, suffix] = /^([\d.,]+)([kmb])?$/.exec(value.replace(/\s/g, '').toLowerCase()) ?? []
  if (!figure) return null
  const isGrouped = !suffix && /[.,]\d{3}$/.test(figure)
  const count = Number(isGrouped ? figure.replace(/[.,]/g, '') : figure.replace(',', '.'))
  return Number.isFinite(count) ? count * (factors[suffix ?? ''] ?? 1) : null
}

/** Null while nobody has really seen the count. */
export function knownMetric(post: JsonRecord, name: 'views' | 'saves' | 'likes'): number | null {
  const raw = recordOf(post.raw)
  const evidence = recordOf(recordOf(post.metricEvidence)[name] ?? recordOf(raw.metricEvidence)[name])
  const flag = `${name}Known`
  if (evidence.known === false || raw[flag] === false || recordOf(raw.metrics)[flag] === false) return null
  return name === 'views' ? verifiedView(post) : parseMetricCount(post[name])
}

export function metric(value: number | null): string {
  return value === null ? t('unbekannt') : compactNumber(value)
}
