import { join } from 'node:path'
import { type ChatGPTLogin, type ChatGPTStatus, planDraws } from '../../../src/models/ai/chatgpt-status.ts'
import { readProgramOutput, startProgram } from '../../core/outside-program.ts'
import { ChatGPTError } from './chatgpt-errors.ts'
import { createPlanGeneration, type PlanProgram } from './chatgpt-generation.ts'
import type { ChatGPTPlan } from './chatgpt-plan.ts'
import { createChatGPTSignIn } from './chatgpt-sign-in.ts'
import { createPlanStatus, type PlanStatus, type RefusedSignIn } from './chatgpt-status.ts'
import { prepareCodexHome } from './codex-home.ts'
import { createShippedRuntime, signInSettings } from './shipped-runtime.ts'

interface ChatGPTOptions {
  /** The data directory. */
  data: string
  /** The application's folder. */
  root: string
  env?: NodeJS.ProcessEnv
  /** Of the program's package, by system. */
  digests?: Readonly<Record<string, string>>
  loginTimeoutMs?: number
  /** For the question whether it is signed in. */
  statusTimeoutMs?: number
  /** Follow a sign-in and a sign-out; their failure changes neither. */
  onSignedIn?(): unknown
  onSignedOut?(): unknown
  refusedSignIn?: RefusedSignIn
}

/** The user's own ChatGPT plan, through the Codex program that belongs to this app. */
export interface ChatGPTCodex extends ChatGPTPlan, Pick<PlanStatus, 'keepsSignIn'> {
  /** Signs in with a code, or in the browser. A sign-in that is under way goes on. */
  startLogin(mode: 'device' | 'browser'): Promise<ChatGPTLogin>
  cancelLogin(): Promise<ChatGPTLogin>
  logout(): Promise<ChatGPTStatus>
}

export function createChatGPTCodex({
  data,
  root,
  env = process.env,
  digests,
  loginTimeoutMs = 600_000,
  statusTimeoutMs,
  onSignedIn,
  onSignedOut,
  refusedSignIn = inMemory(),
}: ChatGPTOptions): ChatGPTCodex {
  const codexHome = join(data, 'ai/codex-home')
  const runtime = createShippedRuntime({ env, data, codexHome, digests, resources: join(root, 'resources') })
  const found = createPlanStatus(runtime, codexHome, refusedSignIn, statusTimeoutMs)
  const signIn = createChatGPTSignIn({
    isLoadable: runtime.isLoadable,
    load: runtime.load,
    timeoutMs: loginTimeoutMs,
    async start(mode) {
      const { binary, env } = await runtime.require()
      await prepareCodexHome(codexHome)
      const flow = mode === 'device' ? ['--device-auth'] : []
      return startProgram(binary, ['login', ...signInSettings, ...flow], { cwd: codexHome, env })
    },
    async confirm() {
      found.forget()
      forgetAccount()
      const { signedIn } = await found.look({ force: true })
      if (signedIn) await tell(onSignedIn)
      return signedIn
    },
  })

  async function status(options?: { force?: boolean }): Promise<ChatGPTStatus> {
    return { ...(await found.look(options)), home: 'app', login: signIn.state() }
  }

  /** The program to run, once it is known to be the right one and signed in. */
  async function requireSignIn({ draws = false } = {}): Promise<PlanProgram> {
    // Not from what is known: the app may have been updated a moment ago.
    const program = await runtime.require().catch(async (error) => {
      await found.noteMissing()
      throw error
    })
    const { available, plan } = await found.look()
    if (!available) throw new ChatGPTError('CHATGPT_BINARY_MISSING')
    // A refused one is tried again: nobody but ChatGPT knows whether it counts once more.
    if (!(await found.hasSignIn())) throw new ChatGPTError('CHATGPT_NOT_SIGNED_IN')
    if (draws && !planDraws(plan)) throw new ChatGPTError('CHATGPT_PLAN_WITHOUT_PICTURES')
    // ChatGPT keeps its larger models for Plus and above.
    return plan === 'free' || plan === 'go' ? { ...program, onlyModel: 'gpt-6-luna' } : program
  }

  const { forgetAccount, ...plan } = createPlanGeneration({
    data,
    codexHome,
    env,
    requireSignIn,
    noteAnswer: found.noteAnswer,
  })

  return {
    status,
    quickStatus: found.quickStatus,
    keepsSignIn: found.keepsSignIn,
    startLogin: signIn.start,
    cancelLogin: signIn.cancel,
    async logout() {
      await signIn.reset()
      // Any version of the program can sign out.
      const program = await runtime.find()
      if (!program) throw new ChatGPTError('CHATGPT_BINARY_MISSING')
      const { binary, env } = program
      const limits = { timeoutMs: 15_000, maxLength: 16_000 }
      await readProgramOutput(binary, ['logout', ...signInSettings], { env, ...limits })
      found.forget()
      forgetAccount({ signsOut: true })
      if (await found.hasSignIn()) throw new ChatGPTError('CHATGPT_LOGOUT_FAILED')
      await tell(onSignedOut)
      return status({ force: true })
    },
    ...plan,
  }
}

function inMemory(): RefusedSignIn {
  let refused: string | null = null
  return {
    get: () => refused,
    set(fingerprint) {
      refused = fingerprint
    },
  }
}

async function tell(hook: (() => unknown) | undefined): Promise<void> {
  try {
    await hook?.()
  } catch (error) {
    console.error('[chatgpt] The AI preferences could not follow the sign-in:', String(error))
  }
}
