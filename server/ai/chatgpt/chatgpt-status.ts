import { join } from 'node:path'
import { readProgramOutput } from '../../core/outside-program.ts'
import { fileFingerprint } from '../codex/codex-exec.ts'
import { ChatGPTError } from './chatgpt-errors.ts'
import type { ChatGPTQuickStatus, ChatGPTStatus } from './chatgpt-plan.ts'
import { prepareCodexHome, readPlanAccount, unknownAccount } from './codex-home.ts'
import { type CodexRuntime, type ShippedRuntime, signInSettings } from './shipped-runtime.ts'

export type FoundStatus = Omit<ChatGPTStatus, 'home' | 'login'>

export interface PlanStatus {
  /** Looks at most once a minute while the sign-in file stays as it is; `force` looks now. */
  look(options?: { force?: boolean }): Promise<FoundStatus>
  /** What is known without starting a program. */
  quickStatus(): Promise<ChatGPTQuickStatus>
  /** What was found so far, or is being looked for, no longer counts. */
  forget(): void
}

interface Check {
  status: FoundStatus
  /** Of the sign-in file that was looked at; null when the answer isn't worth keeping. */
  fingerprint: string | null
}

const keptMs = 60_000

const unavailable: FoundStatus = {
  available: false,
  signedIn: false,
  method: null,
  ...unknownAccount,
  source: null,
  error: 'CHATGPT_BINARY_MISSING',
}

export function createPlanStatus(runtime: ShippedRuntime, codexHome: string): PlanStatus {
  const authFile = join(codexHome, 'auth.json')
  let known: (Check & { at: number }) | undefined
  let checking: Promise<Check> | undefined

  async function check(): Promise<Check> {
    let program: CodexRuntime
    try {
      program = await runtime.require()
    } catch (error) {
      const reason = error instanceof ChatGPTError ? error.code : unavailable.error
      return { status: { ...unavailable, error: reason }, fingerprint: null }
    }
    await prepareCodexHome(codexHome)
    const fingerprint = await fileFingerprint(authFile)
    const { binary, source, env } = program
    const limits = { timeoutMs: 15_000, maxLength: 32_000 }
    const answer = await readProgramOutput(binary, ['login', 'status', ...signInSettings], { env, ...limits })
    if (answer.startError) return { status: unavailable, fingerprint: null }

    const found: FoundStatus = { ...unavailable, available: true, source, error: null }
    if (answer.timedOut) {
      return { status: { ...found, error: 'CHATGPT_TIMEOUT', unverified: true }, fingerprint: null }
    }
    if (/logged in using chatgpt/i.test(answer.text)) {
      const account = await readPlanAccount(authFile)
      return { status: { ...found, signedIn: true, method: 'chatgpt', ...account }, fingerprint }
    }
    const usesKey = /logged in using (?:an )?api key/i.test(answer.text)
    return { status: { ...found, method: usesKey ? 'api-key' : null }, fingerprint }
  }

  return {
    async look({ force = false } = {}) {
      const isFresh = known && Date.now() - known.at < keptMs
      if (!force && known && isFresh && known.fingerprint === (await fileFingerprint(authFile))) {
        return { ...known.status, cached: true }
      }
      checking ??= check()
      const current = checking
      try {
        const result = await current
        if (checking === current) known = result.fingerprint ? { ...result, at: Date.now() } : undefined
        return result.status
      } finally {
        if (checking === current) checking = undefined
      }
    },

    async quickStatus() {
      const available = (await runtime.find()) !== null
      const fingerprint = await fileFingerprint(authFile)
      const isKnownSignedOut = known?.fingerprint === fingerprint && !known.status.signedIn
      return { available, signedIn: available && fingerprint !== 'none' && !isKnownSignedOut }
    },

    forget() {
      known = undefined
      checking = undefined
    },
  }
}
