import { setTimeout as wait } from 'node:timers/promises'
import { AppError } from '../../../src/models/core/app-error.ts'
import { codexHomeOf } from './codex-exec.ts'
import { generateNativeImage, type ImageRunOptions, type NativeImage } from './codex-images.ts'
import { codexBinary, type OwnLogin, type OwnLoginStatus, subscriptionEnv } from './own-login.ts'

interface OwnLoginImagesOptions {
  data: string
  env: NodeJS.ProcessEnv
  login: OwnLogin
}

type OwnLoginPicture = Omit<ImageRunOptions, 'data' | 'binary' | 'env' | 'codexHome'>

/** Pictures on the user's own Codex sign-in. */
export function createOwnLoginImages({ data, env, login }: OwnLoginImagesOptions) {
  return async (picture: OwnLoginPicture): Promise<NativeImage> => {
    await requireImageSubscription(login.cachedCodexStatus, picture.signal)
    const program = { binary: await codexBinary(env), env: subscriptionEnv(env), codexHome: codexHomeOf(env) }
    return generateNativeImage({ ...picture, ...program, data })
  }
}

/** A check that gave no answer in time is tried again before it counts. */
export async function requireImageSubscription(
  look: () => Promise<Pick<OwnLoginStatus, 'available' | 'authMode'>>,
  signal?: AbortSignal,
): Promise<void> {
  const gaveNoAnswer = ({ available, authMode }: Pick<OwnLoginStatus, 'available' | 'authMode'>) =>
    available && authMode === 'unavailable'
  let status = await look()
  for (const pauseMs of [250, 500]) {
    if (!gaveNoAnswer(status)) break
    await wait(pauseMs)
    if (signal?.aborted) throw new AppError('Native Bildgenerierung abgebrochen.')
    status = await look()
  }
  if (status.authMode === 'chatgpt-subscription') return
  if (gaveNoAnswer(status)) {
    throw new AppError(
      'Die bestehende Codex-Anmeldung konnte gerade nicht geprüft werden. Die Verbindung hat nicht rechtzeitig geantwortet; gespeicherte Arbeit bleibt erhalten.',
      { code: 'CODEX_STATUS_UNAVAILABLE' },
    )
  }
  throw new AppError(
    'Für native Bilder ist die bestehende ChatGPT-Anmeldung erforderlich; kein API-Fallback.',
    { code: 'CODEX_SUBSCRIPTION_REQUIRED' },
  )
}
