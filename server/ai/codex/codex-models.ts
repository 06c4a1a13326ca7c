export const CODEX_MODELS = ['gpt-6-astra', 'gpt-6.1-sol', 'gpt-6-luna'] as const
/** The only models that a run of the Codex program may use. */
export type CodexModel = (typeof CODEX_MODELS)[number]

export const CODEX_EFFORTS = ['low', 'medium', 'high'] as const
export type CodexEffort = (typeof CODEX_EFFORTS)[number]

/** What every run uses unless it asks for something else. */
export const CODEX_MODEL: CodexModel = 'gpt-6-astra'
export const CODEX_REASONING_EFFORT: CodexEffort = 'medium'
export const CODEX_FAST_SERVICE_TIER = 'priority'

export const CODEX_MODEL_LABELS: Readonly<Record<CodexModel, string>> = {
  'gpt-6-astra': 'GPT-6 Astra',
  'gpt-6.1-sol': 'GPT-6.1 Sol',
  'gpt-6-luna': 'GPT-6 Luna',
}

export function isCodexModel(value: unknown): value is CodexModel {
  return CODEX_MODELS.some((model) => model === value)
}

export function isCodexEffort(value: unknown): value is CodexEffort {
  return CODEX_EFFORTS.some((effort) => effort === value)
}
