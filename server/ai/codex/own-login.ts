import { delimiter, isAbsolute, join } from 'node:path'
import { AppError } from '../../../src/models/core/app-error.ts'
import { readProgramOutput } from '../../core/outside-program.ts'
import { codexHomeOf, isProgram } from './codex-exec.ts'
import { CODEX_MODEL, CODEX_MODELS, type CodexModel } from './codex-models.ts'
import { createSignInCheck } from './sign-in-check.ts'

// The user's own Codex: the program that is installed on this computer, with its own sign-in and home.

export interface OwnLoginStatus {
  available: boolean
  authenticated: boolean
  authMode: 'chatgpt-subscription' | 'unsupported' | 'signed-out' | 'unavailable'
  model: CodexModel
  models: readonly CodexModel[]
  message: string
}

export interface OwnLogin {
  /** Looks now. */
  codexStatus(): Promise<OwnLoginStatus>
  /** A verified sign-in holds for ten minutes while its file stays as it is. */
  cachedCodexStatus(): Promise<OwnLoginStatus & { cached: boolean }>
  invalidateCodexStatus(): void
}

const CODEX_STATUS_TTL_MS = 600_000

export function createOwnLogin(env: NodeJS.ProcessEnv): OwnLogin {
  const signIn = createSignInCheck({
    authFile: join(codexHomeOf(env), 'auth.json'),
    keptMs: CODEX_STATUS_TTL_MS,
    check: () => checkOwnLogin(env),
    isKept: ({ authenticated }) => authenticated,
  })
  return {
    codexStatus: async () => (await signIn.look({ force: true })).status,
    async cachedCodexStatus() {
      const { status, cached } = await signIn.look()
      return { ...status, cached }
    },
    invalidateCodexStatus: signIn.forget,
  }
}

async function checkOwnLogin(env: NodeJS.ProcessEnv): Promise<OwnLoginStatus> {
  const status = (authMode: OwnLoginStatus['authMode'], message: string, available = true) => ({
    available,
    authenticated: authMode === 'chatgpt-subscription',
    authMode,
    model: CODEX_MODEL,
    models: CODEX_MODELS,
    message,
  })
  const notFound = () =>
    status(
      'unavailable',
      'Codex wurde auf diesem Mac nicht gefunden. Bitte die ChatGPT- oder Codex-App installieren.',
      false,
    )
  const binary = await codexBinary(env).catch(() => null)
  if (!binary) return notFound()
  const limits = { timeoutMs: 8000, maxLength: 16_000 }
  const options = { env: subscriptionEnv(env), ...limits }
  const { exitCode, startError, text } = await readProgramOutput(binary, ['login', 'status'], options)
  if (startError) return notFound()
  if (/not logged in/i.test(text)) {
    return status(
      'signed-out',
      'Deine gespeicherte Anmeldung ist nicht mehr gültig. Bitte einmal mit deinem ChatGPT-Konto bei Codex anmelden.',
    )
  }
  if (exitCode !== 0) {
    return status(
      'unavailable',
      'Die Codex-Verbindung konnte gerade nicht geprüft werden. Bitte erneut versuchen.',
    )
  }
  return /logged in using chatgpt/i.test(text)
    ? status('chatgpt-subscription', 'Codex mit ChatGPT-Anmeldung verbunden. Kein separater API-Key.')
    : status(
        'unsupported',
        'Bitte Codex mit deinem ChatGPT-Konto verbinden. API-Key-Anmeldung wird für diesen Workflow nicht verwendet.',
      )
}

const applications = [
  '/Applications/ChatGPT.app/Contents/Resources/codex-cli/CodexCLI.app/Contents/MacOS/codex',
  '/Applications/ChatGPT.app/Contents/Resources/codex',
  '/Applications/Codex.app/Contents/Resources/codex',
]

/** Looked for anew each time: it may have been installed a moment ago. */
export async function codexBinary(env: NodeJS.ProcessEnv): Promise<string> {
  if (env.CODEX_BIN) return env.CODEX_BIN
  const folders = (env.PATH ?? '').split(delimiter).filter(isAbsolute)
  for (const path of [...applications, ...folders.map((folder) => join(folder, 'codex'))]) {
    if (await isProgram(path)) return path
  }
  throw new AppError('Codex CLI nicht gefunden.', { code: 'ENOENT' })
}

/** Without the keys that would turn a run on the plan into one that is paid by use. */
export function subscriptionEnv({
  OPENAI_API_KEY: _openai,
  CODEX_API_KEY: _codex,
  ...env
}: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return env
}
