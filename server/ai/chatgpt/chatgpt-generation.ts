import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { AppError } from '../../../src/models/core/app-error.ts'
import { createCodexAppServer } from '../codex/codex-app-server.ts'
import { generateNativeImage } from '../codex/codex-images.ts'
import {
  CODEX_MODEL,
  CODEX_REASONING_EFFORT,
  type CodexEffort,
  type CodexModel,
  isCodexEffort,
  isCodexModel,
} from '../codex/codex-models.ts'
import { WORK_FOLDER_PREFIX } from '../codex/ended-runs.ts'
import { MAX_PROMPT_LENGTH } from '../providers/provider-request.ts'
import { createRunSlots } from '../run-slots.ts'
import { unlessAborted } from '../unless-aborted.ts'
import { ChatGPTError, imageRunError, planCancelled, routedModelError } from './chatgpt-errors.ts'
import type { ChatGPTPlan, PlanCallOptions, PlanImageRequest, PlanTextRequest } from './chatgpt-plan.ts'
import { type CodexRuntime, runSettings } from './shipped-runtime.ts'
import { readPictureAddress, runText } from './text-run.ts'

export interface PlanProgram extends CodexRuntime {
  /** On plans that have no larger one, whatever is asked for. */
  onlyModel?: CodexModel
}

interface GenerationOptions {
  data: string
  codexHome: string
  env: NodeJS.ProcessEnv
  /** The program to run, or the reason why the plan can't be used. */
  requireSignIn(options?: { draws?: boolean }): Promise<PlanProgram>
  /** Whether ChatGPT has refused the sign-in. */
  noteAnswer(isRefused: boolean): Promise<void>
}

const textSlots = 8
const retryDelayMs = 2000
const maxImages = 12

interface PlanGeneration extends Pick<ChatGPTPlan, 'generate' | 'generateImage'> {
  /**
   * The program that is kept running knows the account of its start only; the next request starts another. What it has
   * begun is finished on that account, unless its person signs out.
   */
  forgetAccount(options?: { signsOut: boolean }): void
}

/** Checked answers and pictures on the user's ChatGPT plan. */
export function createPlanGeneration({
  data,
  codexHome,
  env,
  requireSignIn,
  noteAnswer,
}: GenerationOptions): PlanGeneration {
  const slots = createRunSlots(() => textSlots, planCancelled)
  const isWarm = env.RADAREZ_CODEX_WARM !== '0'
  const network = { socketsFail: false }
  const appServer = isWarm ? createCodexAppServer({ network }) : null
  // One of its own: with the settings for pictures the one for texts would start anew each time.
  const pictureServer = isWarm ? createCodexAppServer({ network, draws: true }) : null
  const appServerSees = env.RADAREZ_CODEX_WARM_VISION !== '0'

  /** Changes with the account, and when it is refused: whoever asked before that knows nothing of it. */
  let era = 0

  function forgetAccount({ signsOut } = { signsOut: false }): void {
    era++
    for (const server of [appServer, pictureServer]) {
      if (signsOut) server?.stop()
      else server?.retire()
    }
  }

  /** Runs the program, and remembers when the plan refuses the sign-in. */
  async function onPlan<T>(
    signal: AbortSignal | undefined,
    work: (program: PlanProgram) => Promise<T>,
    options?: { draws: boolean },
  ): Promise<T> {
    const program = await unlessAborted(requireSignIn(options), signal, planCancelled)
    const asked = era
    try {
      const answer = await work(program)
      if (era === asked) await noteAnswer(false)
      return answer
    } catch (cause) {
      const error = cause instanceof AppError ? cause : new ChatGPTError('CHATGPT_FAILED', { cause })
      if (error.code === 'CHATGPT_NOT_SIGNED_IN' && era === asked) {
        forgetAccount()
        await noteAnswer(true)
      }
      // Whoever signed out meanwhile has ended the program.
      if (error.code === 'CHATGPT_FAILED') await requireSignIn(options)
      throw error
    }
  }

  async function answer(request: PlanTextRequest, { signal, timeoutMs }: PlanCallOptions): Promise<unknown> {
    const { prompt, responseSchema: schema, images = [] } = request
    const run = {
      ...{ codexHome, prompt, images, schema, signal, ...routeOf(request) },
      timeoutMs: timeoutMs ?? Math.min(480_000, 180_000 + 30_000 * images.length),
      confirmSignIn: requireSignIn,
    }
    const warm = images.length === 0 || appServerSees ? appServer : null
    const release = await slots.acquire(signal)
    try {
      return await onPlan(signal, (program) => {
        const { onlyModel: model = run.model } = program
        return inWorkFolder(WORK_FOLDER_PREFIX, (workFolder) =>
          runText({ ...run, model, program, workFolder }, warm),
        )
      })
    } finally {
      release()
    }
  }

  return {
    forgetAccount,

    async generate(request, options = {}) {
      const { prompt, images = [] } = request
      if (!prompt.trim() || prompt.length > MAX_PROMPT_LENGTH) {
        throw new AppError('Prompt fehlt oder ist zu groß.')
      }
      if (images.length > maxImages) throw new AppError('Zu viele Bilder für eine Anfrage.')
      try {
        return await answer(request, options)
      } catch (error) {
        const code = error instanceof ChatGPTError && error.code
        // Subscriptions end, and ChatGPT takes models back. Nobody chose this one, so no setting could name another.
        if (code === 'CHATGPT_MODEL_UNAVAILABLE' && !request.routed && !request.agentFast) {
          return answer({ ...request, agentFast: true }, options)
        }
        if (code !== 'CHATGPT_RATE_LIMIT') throw error
      }
      await wait(retryDelayMs, undefined, { signal: options.signal }).catch(() => {
        throw planCancelled()
      })
      return answer(request, options)
    },

    async generateImage(request, { signal, timeoutMs } = {}) {
      const { prompt, referenceImage, background, orchestrator } = request
      if (!prompt.trim()) throw new AppError('Ein Bildbrief fehlt.')
      const reference = referenceImage ? readPictureAddress(referenceImage) : undefined
      if (reference === null) throw new AppError('Ungültiges Referenzbild.')

      const draw = ({ binary, env, onlyModel }: PlanProgram) =>
        inWorkFolder(`${WORK_FOLDER_PREFIX}ref-`, async (workFolder) => {
          const referencePath = reference && join(workFolder, `reference.${reference.extension}`)
          if (referencePath) await writeFile(referencePath, reference.bytes)
          return generateNativeImage({
            prompt: `${prompt}\nCanvas: ${canvasOf(request)}.`,
            referencePath,
            purpose: background === 'transparent' ? 'sticker' : 'background',
            ...{ data, binary, env, codexHome, signal, timeoutMs, appServer: pictureServer },
            confirmSignIn: requireSignIn,
            extraArgs: runSettings,
            orchestratorModel: onlyModel ?? orchestrator?.model,
            orchestratorEffort: orchestrator?.effort,
          })
        }).catch((error) => {
          const failure = imageRunError(error, signal)
          throw orchestrator ? routedModelError(failure, orchestrator.model) : failure
        })
      const { bytes, mime, timing } = await onPlan(signal, draw, { draws: true })
      return { bytes, mime, provider: 'chatgpt', model: 'chatgpt-image', timing }
    },
  }
}

function routeOf({ agentFast, routed, model, effort }: PlanTextRequest): {
  model: CodexModel
  effort: CodexEffort
} {
  if (agentFast) return { model: 'gpt-6-luna', effort: 'low' }
  const wanted = (routed && model) || CODEX_MODEL
  if (!isCodexModel(wanted)) throw new ChatGPTError('CHATGPT_MODEL_UNAVAILABLE', { model: wanted })
  if (routed && isCodexEffort(effort)) return { model: wanted, effort }
  return { model: wanted, effort: effort === 'low' ? effort : CODEX_REASONING_EFFORT }
}

function canvasOf({ size = '1024x1536' }: PlanImageRequest): string {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(size) ?? []
  if (!width || !height) return 'portrait'
  const difference = Number(width) - Number(height)
  return `${difference === 0 ? 'square' : difference > 0 ? 'landscape' : 'portrait'} ${size}`
}

/** Work that leaves files behind gets a folder of its own, which goes whatever happens. */
async function inWorkFolder<T>(prefix: string, work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), prefix))
  try {
    return await work(folder)
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}
