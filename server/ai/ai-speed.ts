import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  CODEX_EFFORTS,
  CODEX_MODELS,
  type CodexEffort,
  type CodexModel,
  isCodexEffort,
  isCodexModel,
} from './codex/codex-models.ts'

// How fast the ChatGPT plan works for a brand: which model thinks how hard at each step of a creation.

const speeds = ['fast', 'balanced', 'thorough'] as const
export type AiSpeed = (typeof speeds)[number]
const defaultSpeed: AiSpeed = 'fast'

const steps = ['read', 'write', 'captions', 'images'] as const
/** `images` is the turn that calls the image tool, not the image's own model. */
export type SpeedStep = (typeof steps)[number]

export interface CodexRoute {
  model: CodexModel
  effort: CodexEffort
}

export interface SpeedRoute extends CodexRoute {
  speed: AiSpeed
  step: SpeedStep
  /** The brand has chosen the model or the effort itself. */
  overridden: boolean
}

export type SpeedOverrides = Partial<Record<SpeedStep, Partial<CodexRoute>>>

const solLow: CodexRoute = { model: 'gpt-6.1-sol', effort: 'low' }
const astraLow: CodexRoute = { model: 'gpt-6-astra', effort: 'low' }
const astraMedium: CodexRoute = { model: 'gpt-6-astra', effort: 'medium' }

/** `writeFaithful` writes remixes that stay close to their template. */
const SPEED_PRESETS: Readonly<Record<AiSpeed, Readonly<Record<SpeedStep | 'writeFaithful', CodexRoute>>>> = {
  fast: {
    read: solLow,
    write: solLow,
    writeFaithful: solLow,
    captions: solLow,
    images: { model: 'gpt-6-luna', effort: 'low' },
  },
  balanced: {
    read: astraLow,
    write: astraMedium,
    writeFaithful: astraLow,
    captions: astraMedium,
    images: astraLow,
  },
  thorough: {
    read: astraMedium,
    write: astraMedium,
    writeFaithful: astraMedium,
    captions: astraMedium,
    images: astraLow,
  },
}

/** Tasks that aren't listed keep the plan's own choice. */
const taskSteps: ReadonlyMap<unknown, SpeedStep> = new Map([
  ['reference', 'read'],
  ['remix-slides', 'write'],
  ['remix-rewrite', 'write'],
  ['creator-plan', 'write'],
  ['slides', 'write'],
  ['social-copy', 'captions'],
])

export function isAiSpeed(value: unknown): value is AiSpeed {
  return speeds.some((speed) => speed === value)
}

export function normalizeAiSpeed(value: unknown): AiSpeed {
  const speed = textForm(value).toLowerCase()
  return isAiSpeed(speed) ? speed : defaultSpeed
}

/** Keeps what can be used. `strict` refuses the rest instead: for what a person sends. */
export function normalizeSpeedOverrides(
  raw: unknown,
  { strict = false }: { strict?: boolean } = {},
): SpeedOverrides {
  const refuse = (message: string) => {
    if (strict) throw new AppError(message)
  }
  if (isMissing(raw)) return {}
  if (!isRecord(raw)) {
    refuse('Ungültige Tempo-Einstellung.')
    return {}
  }
  const overrides: SpeedOverrides = {}
  for (const [key, value] of Object.entries(raw)) {
    const step = steps.find((known) => known === key)
    if (!step) refuse(`Unbekannter Schritt: ${key.slice(0, 40)}`)
    else if (isRecord(value)) {
      const kept = normalizeOverride(value, refuse)
      if (kept.model || kept.effort) overrides[step] = kept
    } else if (!isMissing(value)) refuse('Ungültige Tempo-Einstellung.')
  }
  return overrides
}

function normalizeOverride(
  { model, effort }: JsonRecord,
  refuse: (message: string) => void,
): Partial<CodexRoute> {
  const kept: Partial<CodexRoute> = {}
  if (isCodexModel(model)) kept.model = model
  else if (!isMissing(model)) {
    const name = textForm(model).slice(0, 40)
    refuse(`Dieses Modell ist für dein ChatGPT-Abo in Radarez nicht freigegeben: ${name}`)
  }
  if (isCodexEffort(effort)) kept.effort = effort
  else if (!isMissing(effort)) refuse(`Unbekannte Denkstufe: ${textForm(effort).slice(0, 20)}`)
  return kept
}

function isMissing(value: unknown): boolean {
  return value === undefined || value === null || value === ''
}

interface SpeedChoice {
  speed?: unknown
  overrides?: unknown
  mode?: unknown
  task?: unknown
}

export function speedRoute({
  speed: chosenSpeed,
  overrides,
  step,
  mode,
  task,
}: SpeedChoice & { step: SpeedStep }): SpeedRoute {
  const speed = normalizeAiSpeed(chosenSpeed)
  const preset = SPEED_PRESETS[speed][step === 'write' && mode === 'faithful' ? 'writeFaithful' : step]
  const own = normalizeSpeedOverrides(overrides)[step]
  return {
    speed,
    step,
    model: own?.model ?? preset.model,
    // A rewrite only moves words apart; thinking longer gives nothing.
    effort: task === 'remix-rewrite' ? 'low' : (own?.effort ?? preset.effort),
    overridden: own !== undefined,
  }
}

/** Null for a task that is no step of a creation. */
export function speedRouteForTask(choice: SpeedChoice): SpeedRoute | null {
  const step = taskSteps.get(choice.task)
  return step ? speedRoute({ ...choice, step }) : null
}

/** What the settings offer. */
export function speedOptions(): JsonRecord {
  return {
    speeds,
    defaultSpeed,
    steps,
    models: CODEX_MODELS,
    efforts: CODEX_EFFORTS,
    presets: Object.fromEntries(
      speeds.map((speed) => {
        const { writeFaithful: _notOffered, ...routes } = SPEED_PRESETS[speed]
        return [speed, routes]
      }),
    ),
  }
}
