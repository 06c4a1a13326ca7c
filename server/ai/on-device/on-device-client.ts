import { statSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { AppError } from '../../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { type HelperCallOptions, type HelperCommand, type RunHelper, runHelper } from './on-device-helper.ts'
import {
  type CaptionSegment,
  captionSegments,
  confidentSlideTexts,
  normalizeOcrSlide,
  type OcrSlide,
  type SpokenWord,
  toSrt,
} from './on-device-results.ts'
import { classifyRequest, mapLabels, type TextToLabel } from './post-labels.ts'

const capabilityTtlMs = 600_000

type Feature = 'ocr' | 'classify' | 'transcribe' | 'language'

interface Capabilities extends Record<Feature, JsonRecord> {
  /** Whether a helper could be asked. */
  helper: boolean
}

export interface OnDeviceStatus {
  /** What the user wants; the other fields tell what this computer offers. */
  enabled: boolean
  helper: boolean
  ocr: boolean
  classify: boolean
  classifyReason: string | null
  transcribe: boolean
  transcribeLocales: unknown[]
  language: boolean
}

export interface LabelledText {
  id: string
  labels: Record<string, string> | null
  language: string | null
}

export interface Transcript {
  engine: unknown
  locale: unknown
  ms: unknown
  words: SpokenWord[]
  segments: CaptionSegment[]
  srt: string
  /** The name of the file. */
  source: string
}

interface TranscribeOptions extends HelperCallOptions {
  locale?: string
  /** The helper may load the missing language first. */
  installAssets?: boolean
  maxChars?: number
}

/** What this computer recognises by itself. Null stands for: go on as without it. */
export interface OnDeviceIntel {
  status(): Promise<OnDeviceStatus>
  can(feature: Feature): Promise<boolean>
  ocr(
    paths: readonly string[],
    options?: HelperCallOptions & { colors?: boolean },
  ): Promise<{ ms: unknown; slides: OcrSlide[] } | null>
  /** One text per slide, only when every slide could be read with confidence. */
  slideTextsFromImages(paths: readonly string[], options?: HelperCallOptions): Promise<string[] | null>
  classifyPosts(items: readonly TextToLabel[]): Promise<LabelledText[] | null>
  transcribe(path: string, options?: TranscribeOptions): Promise<Transcript | { error: string }>
}

interface OnDeviceOptions {
  binary: string | null
  /** The user's switch, asked before every use. */
  enabled: () => boolean
  run?: RunHelper
  platform?: NodeJS.Platform
  now?: () => number
}

export function createOnDeviceIntel({
  binary,
  enabled,
  run = runHelper,
  platform = process.platform,
  now = Date.now,
}: OnDeviceOptions): OnDeviceIntel {
  let known: { capabilities: Capabilities; at: number } | undefined
  let probing: Promise<Capabilities> | undefined

  const helperUsable = () => binary !== null && platform === 'darwin' && isFile(binary)

  async function probe(): Promise<Capabilities> {
    if (!helperUsable()) return withoutHelper
    if (known && now() - known.at < capabilityTtlMs) return known.capabilities
    probing ??= askCapabilities().finally(() => {
      probing = undefined
    })
    return probing
  }

  async function askCapabilities(): Promise<Capabilities> {
    const capabilities = await call('probe', {}).then(readCapabilities, () => nothing)
    known = { capabilities, at: now() }
    return capabilities
  }

  function call(
    command: HelperCommand,
    request: JsonRecord,
    options?: HelperCallOptions,
  ): Promise<JsonRecord> {
    return run(binary ?? '', command, request, options)
  }

  const can: OnDeviceIntel['can'] = async (feature) => enabled() && isAvailable((await probe())[feature])

  const ocr: OnDeviceIntel['ocr'] = async (paths, { colors = true, timeoutMs, signal } = {}) => {
    if (paths.length === 0 || !(await can('ocr'))) return null
    const request = { images: paths.map((path) => resolve(path)), languages: ['de-DE', 'en-US'], colors }
    const limitMs = timeoutMs ?? Math.min(120_000, 6000 + 3000 * paths.length)
    try {
      const { ms, slides } = await call('ocr', request, { timeoutMs: limitMs, signal })
      return { ms, slides: listOf(slides).map(normalizeOcrSlide) }
    } catch {
      return null
    }
  }

  return {
    can,
    ocr,

    async status() {
      const { helper, classify, transcribe, ...others } = await probe()
      const { installedLocales } = transcribe
      return {
        enabled: enabled(),
        helper,
        ocr: isAvailable(others.ocr),
        classify: isAvailable(classify),
        classifyReason: textForm(classify.reason) || null,
        transcribe: isAvailable(transcribe),
        transcribeLocales: listOf(installedLocales),
        language: isAvailable(others.language),
      }
    },

    async slideTextsFromImages(paths, options) {
      const read = await ocr(paths, options)
      return read?.slides.length === paths.length ? confidentSlideTexts(read.slides) : null
    },

    async classifyPosts(items) {
      if (items.length === 0 || !(await can('classify'))) return null
      const timeoutMs = Math.min(300_000, 15_000 + 4000 * items.length)
      try {
        const reply = await call('classify', classifyRequest(items), { timeoutMs })
        return recordsOf(reply.items).map((item) => ({
          id: textForm(item.id),
          labels: isRecord(item.labels) ? mapLabels(item.labels) : null,
          language: isRecord(item.language) ? textForm(item.language.value) || null : null,
        }))
      } catch {
        return null
      }
    },

    async transcribe(path, { locale = 'de-DE', installAssets = false, maxChars, ...options } = {}) {
      if (!enabled()) return { error: 'disabled' }
      if (!isFile(path)) return { error: 'input' }
      if (!installAssets && !(await can('transcribe'))) return { error: 'unavailable' }
      try {
        const request = { path: resolve(path), locale, installAssets }
        const reply = await call('transcribe', request, options)
        const words = recordsOf(reply.words).map(readWord)
        const segments = captionSegments(words, maxChars)
        const { engine, ms } = reply
        return {
          engine,
          locale: reply.locale,
          ms,
          words,
          segments,
          srt: toSrt(segments),
          source: basename(path),
        }
      } catch (error) {
        return { error: (error instanceof AppError && error.code) || 'failed' }
      }
    },
  }
}

const nothing: Capabilities = { helper: false, ocr: {}, classify: {}, transcribe: {}, language: {} }
const withoutHelper: Capabilities = { ...nothing, classify: { reason: 'helper-missing' } }

function readCapabilities({ ocr, classify, transcribe, language }: JsonRecord): Capabilities {
  return {
    helper: true,
    ocr: recordOf(ocr),
    classify: recordOf(classify),
    transcribe: recordOf(transcribe),
    language: recordOf(language),
  }
}

function isAvailable({ available }: JsonRecord): boolean {
  return available === true
}

function readWord({ text, start, end }: JsonRecord): SpokenWord {
  return { text: textForm(text), start: Number(start), end: Number(end) }
}

function isFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() === true
}
