import { join } from 'node:path'
import type { ChatGPTQuickStatus, ChatGPTStatus } from '../../../src/models/ai/chatgpt-status.ts'
import { readProgramOutput } from '../../core/outside-program.ts'
import { fileFingerprint } from '../codex/codex-exec.ts'
import { createSignInCheck } from '../codex/sign-in-check.ts'
import { ChatGPTError } from './chatgpt-errors.ts'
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
  const signIn = createSignInCheck({
    authFile,
    keptMs,
    check,
    isKept: ({ available, unverified }) => available && !unverified,
  })

  async function check(): Promise<FoundStatus> {
    let program: CodexRuntime
    try {
      program = await runtime.require()
    } catch (error) {
      const code = error instanceof ChatGPTError ? error.code : unavailable.error
      // It comes with the first sign-in.
      if (code === 'CHATGPT_NOT_SIGNED_IN') return { ...unavailable, available: true, error: null }
      return { ...unavailable, error: code }
    }
    await prepareCodexHome(codexHome)
    const { binary, source, env } = program
    const limits = { timeoutMs: 15_000, maxLength: 32_000 }
    const answer = await readProgramOutput(binary, ['login', 'status', ...signInSettings], { env, ...limits })
    if (answer.startError) return unavailable

    const found: FoundStatus = { ...unavailable, available: true, source, error: null }
    if (answer.timedOut) return { ...found, error: 'CHATGPT_TIMEOUT', unverified: true }
    if (/logged in using chatgpt/i.test(answer.text)) {
      return { ...found, signedIn: true, method: 'chatgpt', ...(await readPlanAccount(authFile)) }
    }
    const usesKey = /logged in using (?:an )?api key/i.test(answer.text)
    return { ...found, method: usesKey ? 'api-key' : null }
  }

  return {
    async look(options) {
      const { status, cached } = await signIn.look(options)
      return cached ? { ...status, cached } : status
    },
    async quickStatus() {
      if ((await runtime.find()) === null) return { available: await runtime.isLoadable(), signedIn: false }
      const hasSignedIn = (await fileFingerprint(authFile)) !== 'none'
      const known = await signIn.known()
      return { available: true, signedIn: hasSignedIn && known?.signedIn !== false }
    },
    forget: signIn.forget,
  }
}
