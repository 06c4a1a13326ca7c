import type { DesktopBridge } from '../models/bridge/desktop-bridge.ts'
import { AppError } from '../models/core/app-error.ts'
import type { JsonRecord } from '../models/core/json.ts'
import { IS_PUBLISHING, NOTES_DAMAGED } from '../models/publishing/desktop-run.ts'
import { ANOTHER_IS_SENT, OPEN_AGAIN } from '../models/publishing/publication-issues.ts'

type Answer = Awaited<ReturnType<DesktopBridge['publishPublication']>>
export type PublishNative = (request: JsonRecord) => Promise<Answer>

/** Hands a reviewed publication to the desktop program. Its refusal is thrown with the code that it came with. */
export async function startPublication(
  publish: PublishNative,
  request: JsonRecord,
): Promise<Exclude<Answer, { status: 'refused' }>> {
  const answer = await publish(request)
  if (answer?.status !== 'refused') return answer
  const { code, error } = answer
  const isDamaged = code === NOTES_DAMAGED
  const message = isDamaged ? OPEN_AGAIN : error === IS_PUBLISHING ? ANOTHER_IS_SENT : error
  throw new AppError(message, { code: code ?? undefined })
}
