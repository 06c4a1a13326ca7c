import { isRecord } from '../../../src/models/core/json.ts'
import { imageTypeOf } from '../../core/image-type.ts'
import { AppServerError, isOutage } from './app-server-connection.ts'
import { appServerArgs, type CodexAppServer, type TurnReader } from './codex-app-server.ts'
import { CodexImageError } from './codex-errors.ts'
import type { CodexEffort, CodexModel } from './codex-models.ts'
import { type CodexPicture, isPictureItem } from './codex-picture.ts'
import { imageFailure } from './image-failure.ts'
import type { ImageRunWatch } from './image-run-watch.ts'
import { isUnofferedTool, USED_TOOL } from './unoffered-tool.ts'

const IMAGE_STALL_MS = 60_000
/** The longest that a timer can wait. Whoever asks for a picture sets the limit. */
const unlimitedMs = 2 ** 31 - 1

// The program tells nobody but the model why a picture failed.
const baseInstructions =
  'You make one picture with the image_gen tool. If that fails, do not try again: reply with the error message, word for word.'

interface PictureTurn {
  appServer: CodexAppServer
  watch: ImageRunWatch
  binary: string
  /** Of a run of its own. */
  args: readonly string[]
  env: NodeJS.ProcessEnv
  codexHome: string
  prompt: string
  images: readonly string[]
  route: { model: CodexModel; effort: CodexEffort }
  serviceTier: string
  signal: AbortSignal
  timeoutMs?: number
  stallMs?: number
}

/**
 * Makes a picture in a turn of the app server, which says when it begins and hands the picture over. Null when the
 * server failed before it began: then another way may work.
 */
export async function drawInTurn(options: PictureTurn): Promise<CodexPicture | null> {
  const { appServer, watch, args, codexHome, route, signal, stallMs = IMAGE_STALL_MS } = options
  const stalled = new AbortController()
  let timer: NodeJS.Timeout | undefined
  const look = () => {
    if (watch.hasBegun()) return
    const restMs = stallMs - watch.quietMs()
    if (restMs > 0) timer = setTimeout(look, restMs)
    else stalled.abort(stallError(stallMs))
  }
  if (stallMs > 0) look()
  const turn = {
    ...options,
    ...route,
    args: appServerArgs(args),
    cwd: codexHome,
    baseInstructions,
    signal: AbortSignal.any([signal, stalled.signal]),
    timeoutMs: unlimitedMs,
  }
  try {
    return await appServer.follow(turn, readPictureItem(watch))
  } catch (error) {
    signal.throwIfAborted()
    stalled.signal.throwIfAborted()
    const failure = failureOf(error)
    if (failure.code !== 'CODEX_IMAGE_FAILED' || watch.hasBegun() || isOutage(error)) throw failure
    return null
  } finally {
    clearTimeout(timer)
  }
}

function stallError(stallMs: number): CodexImageError {
  const message = `Die native Bildgenerierung hat nach ${Math.round(stallMs / 1000)} s nicht begonnen.`
  return new CodexImageError(message, 'CODEX_IMAGE_STALL')
}

function failureOf(error: unknown): CodexImageError {
  if (error instanceof CodexImageError) return error
  const { message, detail } =
    error instanceof AppServerError ? error : { message: String(error), detail: null }
  return imageFailure(JSON.stringify({ type: 'error', message, error: detail }))
}

function readPictureItem(watch: ImageRunWatch): TurnReader<CodexPicture> {
  let picture: CodexPicture | undefined
  let lastWords = ''
  return {
    onEvent(event) {
      watch.onEvent(event)
      const { type, item } = event
      if (isUnofferedTool(item, { draws: true })) throw new CodexImageError(USED_TOOL, 'CODEX_IMAGE_TOOL')
      if (type !== 'item.completed' || !isRecord(item)) return
      if (item.type === 'agentMessage') lastWords = String(item.text ?? '')
      if (!isPictureItem(item)) return
      if (isRecord(item.failure)) {
        const { resetsAt: resets_at } = item.failure
        throw imageFailure(JSON.stringify({ type: 'error', message: 'usage limit', error: { resets_at } }))
      }
      if (typeof item.result === 'string' && item.result) picture = decodePicture(item.result)
    },
    early: () => picture,
    result() {
      throw imageFailure(JSON.stringify({ type: 'error', message: lastWords }))
    },
  }
}

function decodePicture(base64: string): CodexPicture {
  const bytes = Buffer.from(base64, 'base64')
  const type = imageTypeOf(bytes)
  if (type === 'png' || type === 'jpeg') return { bytes, mime: `image/${type}` }
  throw new CodexImageError('Das native Ergebnis ist keine erlaubte PNG- oder JPEG-Datei.')
}
