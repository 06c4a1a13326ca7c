import type { ChatGPTLogin } from '../../../src/models/ai/chatgpt-status.ts'
import { recordOf } from '../../../src/models/core/json.ts'
import type { OutsideProgram } from '../../core/outside-program.ts'
import type { DownloadProgress } from './runtime-download.ts'

type SignInMode = NonNullable<ChatGPTLogin['mode']>

interface SignInOptions {
  /** Whether the program must be loaded first. */
  isLoadable(): Promise<boolean>
  load(progress: DownloadProgress): Promise<void>
  /** Starts the program that signs in. Refuses when there is none. */
  start(mode: SignInMode): Promise<OutsideProgram>
  /** Looks whether the sign-in holds, and tells the service so. */
  confirm(): Promise<boolean>
  timeoutMs: number
}

export interface ChatGPTSignIn {
  state(): ChatGPTLogin
  /** Gives the sign-in under way when there is one. */
  start(mode: SignInMode): Promise<ChatGPTLogin>
  cancel(): Promise<ChatGPTLogin>
  /** Cancels and waits until nothing of it runs. */
  reset(): Promise<void>
}

const idle: ChatGPTLogin = {
  status: 'idle',
  url: null,
  code: null,
  mode: null,
  startedAt: null,
  expiresAt: null,
  progress: null,
  error: null,
}

/** The one sign-in that can be under way. It lives in memory: a restart of the service forgets it. */
export function createChatGPTSignIn({
  isLoadable,
  load,
  start,
  confirm,
  timeoutMs,
}: SignInOptions): ChatGPTSignIn {
  let state = idle
  let starting: Promise<ChatGPTLogin> | undefined
  /** The program or its download, until its end has been dealt with. */
  let running: { stop(): void; done: Promise<void> } | undefined

  const isUnderWay = () => state.status === 'starting' || state.status === 'waiting'
  const end = (status: ChatGPTLogin['status'], error: ChatGPTLogin['error'] = null) => {
    state = { ...state, status, error, url: null, code: null, progress: null }
  }

  async function begin(mode: SignInMode): Promise<ChatGPTLogin> {
    if (running) {
      if (isUnderWay()) return state
      // One that was cancelled or has run out may still be ending, or have worked after all.
      await running.done
      if (state.status === 'signed-in') return state
    }
    if (await isLoadable()) {
      const stopped = new AbortController()
      state = startingState(mode, timeoutMs)
      running = { stop: () => stopped.abort(), done: loadAndStart(mode, stopped.signal) }
    } else watch(mode, await start(mode))
    return state
  }

  function watch(mode: SignInMode, program: OutsideProgram): Promise<void> {
    state = startingState(mode, timeoutMs)
    const done = follow(program)
    running = { stop: program.stop, done }
    return done
  }

  async function loadAndStart(mode: SignInMode, signal: AbortSignal): Promise<void> {
    try {
      await load({
        signal,
        onProgress(progress) {
          if (isUnderWay()) state = { ...state, progress }
        },
      })
      // The account may have outlived an earlier version of the program.
      if (!signal.aborted && (await confirm().catch(() => false))) end('signed-in')
      else if (!signal.aborted) {
        const program = await start(mode)
        if (!signal.aborted) return await watch(mode, program)
        program.stop()
        await program.ended
      }
    } catch (error) {
      if (!signal.aborted) {
        console.error('[chatgpt] The program could not be loaded:', String(error))
        const isFull = ['ENOSPC', 'EDQUOT'].includes(String(recordOf(error).code))
        end('failed', isFull ? 'CHATGPT_DISK_FULL' : 'CHATGPT_DOWNLOAD_FAILED')
      }
    }
    if (state.status === 'cancelled') state = idle
    running = undefined
  }

  async function follow(program: OutsideProgram): Promise<void> {
    const timer = setTimeout(() => {
      end('timeout', 'CHATGPT_LOGIN_TIMEOUT')
      program.stop()
    }, timeoutMs)
    let output = ''
    for (const stream of [program.process.stdout, program.process.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        if (output.length < 64_000) output += text
        if (!isUnderWay()) return
        const { url, code } = readSignInPage(output)
        if (url || code) state = { ...state, status: 'waiting', url, code }
      })
    }
    program.process.stdin.end()
    const { exitCode, startError } = await program.ended
    clearTimeout(timer)
    // A cancel may come a moment after the sign-in. One that fails or runs out may do so beside an earlier one that holds.
    const mayHold = state.status === 'cancelled' || (isUnderWay() && exitCode === 0)
    if (mayHold && (await confirm().catch(() => false))) end('signed-in')
    else if (isUnderWay()) end('failed', startError ? 'CHATGPT_BINARY_MISSING' : 'CHATGPT_LOGIN_FAILED')
    if (state.status === 'cancelled') state = idle
    running = undefined
  }

  async function cancel(): Promise<ChatGPTLogin> {
    await starting?.catch(() => {})
    if (running && isUnderWay()) {
      end('cancelled')
      running.stop()
    }
    return state
  }

  return {
    state: () => state,
    start(mode) {
      starting ??= begin(mode).finally(() => {
        starting = undefined
      })
      return starting
    },
    cancel,
    async reset() {
      await cancel()
      await running?.done
      state = idle
    },
  }
}

function startingState(mode: SignInMode, timeoutMs: number): ChatGPTLogin {
  const now = Date.now()
  return {
    ...idle,
    status: 'starting',
    mode,
    startedAt: new Date(now).toISOString(),
    expiresAt: new Date(now + timeoutMs).toISOString(),
  }
}

const signInHosts = ['auth.openai.com', 'chatgpt.com']
const address = /https:\/\/[^\s"'<>]+/g

/** Finds the page to open and the code to type there in what the program has said so far. */
export function readSignInPage(output: string): Pick<ChatGPTLogin, 'url' | 'code'> {
  const text = output.replace(/\u001b\[[\d;]*m/g, '')
  const addresses = Array.from(text.matchAll(address), ([found]) => found.replace(/[).,]+$/, ''))
  const [code = null] = /(?<![\w-])[A-Z\d]{4}-[A-Z\d]{4,6}(?![\w-])/.exec(text.replace(address, ' ')) ?? []
  return { url: addresses.find((url) => signInHosts.includes(hostOf(url))) ?? null, code }
}

function hostOf(url: string): string {
  return URL.canParse(url) ? new URL(url).hostname : ''
}
