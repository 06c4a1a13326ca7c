import { sortedJson } from '../models/core/sorted-json.ts'
import { activeWorkspaceId, requestId } from './workspace-scope.ts'

const unanswered = new Map<string, string>()

/** Names the wish for a new thing until it is answered: another try after a lost answer makes no second one. */
export async function madeOnce<Made>(
  wish: object,
  make: (requestId: string) => Promise<Made>,
  brand: string = activeWorkspaceId(),
): Promise<Made> {
  const key = sortedJson([brand, wish])
  const id = unanswered.get(key) ?? requestId()
  unanswered.set(key, id)
  const made = await make(id)
  unanswered.delete(key)
  return made
}
