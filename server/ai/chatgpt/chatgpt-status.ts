import { join } from 'node:path'
import type { ChatGPTQuickStatus, ChatGPTStatus } from '../../../src/models/ai/chatgpt-status.ts'
import { readProgramOutput } from '../../core/outside-program.ts'
import { fileFingerprint } from '../codex/codex-exec.ts'
import { createSignInCheck } from '../codex/sign-in-check.ts'
import { ChatGPTError } from './chatgpt-errors.ts'
import { prepareCodexHome, readPlanAccount, unknownAccount } from './codex-home.ts'
import { type CodexRuntime, type ShippedRuntime, signInSettings } from './shipped-runtime.ts'

export type FoundStatus = Omit<ChatGPTStatus, 'home' | 'login'>

/** Outlives the service: the program itself goes on calling a refused sign-in one. */
export interface RefusedSignIn {
  /** The state of the sign-in file that was refused. */
  get(): string | null
  set(fingerprint: string | null): void
}

export interface PlanStatus {
  /** Looks at most once a minute while the sign-in file stays as it is; `force` looks now. */
  look(options?: { force?: boolean }): Promise<FoundStatus>
  /** Whether the program has a sign-in, be it refused or not. */
  hasSignIn(): Promise<boolean>
  /** Whether somebody signed in and never out, though the program may be gone since. */
  keepsSignIn(): Promise<boolean>
  /** ChatGPT has refused the sign-in, or accepted it again. */
  noteAnswer(isRefused: boolean): Promise<void>
  /** The program that was there is gone, or another one than this app needs. */
  noteMissing(): Promise<void>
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

export function createPlanStatus(
  runtime: ShippedRuntime,
  codexHome: string,
  refused: RefusedSignIn,
  timeoutMs = 15_000,
): PlanStatus {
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
      if (code === 'CHATGPT_TIMEOUT')
        return { ...unavailable, available: true, error: code, unverified: true }
      return { ...unavailable, error: code }
    }
    await prepareCodexHome(codexHome)
    const { binary, source, env } = program
    const limits = { timeoutMs, maxLength: 32_000 }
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

  /** A new sign-in, or one that the program has renewed, is another file. */
  const isRefused = async () => {
    const fingerprint = refused.get()
    return fingerprint !== null && fingerprint === (await fileFingerprint(authFile))
  }

  const keepsSignIn = async () => (await fileFingerprint(authFile)) !== 'none'

  return {
    keepsSignIn,
    async look(options) {
      const { status, cached } = await signIn.look(options)
      const isLost = status.signedIn && (await isRefused())
      return { ...status, ...(cached && { cached }), ...(isLost && { signedIn: false, lost: true }) }
    },
    async hasSignIn() {
      const { signedIn, unverified } = (await signIn.look()).status
      // A busy computer didn't answer in time: whether the sign-in counts shows when it is used.
      return signedIn || (unverified === true && (await keepsSignIn()))
    },
    async noteAnswer(wasRefused) {
      if (wasRefused) {
        signIn.forget()
        refused.set(await fileFingerprint(authFile))
      } else if (refused.get() !== null) refused.set(null)
    },
    async noteMissing() {
      if (!(await signIn.known())?.signedIn) return
      signIn.forget()
      // As it is, so that everybody looks again.
      refused.set(refused.get())
    },
    async quickStatus() {
      if ((await runtime.find()) === null) return { available: await runtime.isLoadable(), signedIn: false }
      const known = await signIn.known()
      const signedIn = (await keepsSignIn()) && known?.signedIn !== false
      if (signedIn && (await isRefused())) return { available: true, signedIn: false, lost: true }
      if (!signedIn) return { available: true, signedIn }
      const { plan } = await readPlanAccount(authFile)
      return { available: true, signedIn, plan }
    },
    forget: signIn.forget,
  }
}
