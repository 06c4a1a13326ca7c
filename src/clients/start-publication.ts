import type { DesktopBridge } from '../models/bridge/desktop-bridge.ts'
import { AppError } from '../models/core/app-error.ts'
import type { JsonRecord } from '../models/core/json.ts'
import { IS_PUBLISHING } from '../models/publishing/desktop-run.ts'
import { ANOTHER_IS_SENT } from '../models/publishing/publication-issues.ts'

type Answer = Awaited<ReturnType<DesktopBridge['publishPublication']>>
export type PublishNative = (request: JsonRecord) => Promise<Answer>

/** Hands a reviewed publication to the desktop program. Its refusal is thrown with the code that it came with. */
export async function startPublication(
  publish: PublishNative,
  request: JsonRecord,
): Promise<Exclude<Answer, { status: 'refused' }>> {
  const answer = await publish(request)
  if (answer?.status !== 'refused') return answer
  const message = answer.error === IS_PUBLISHING ? ANOTHER_IS_SENT : answer.error
  throw new AppError(message, { code: answer.code ?? undefined })
}
