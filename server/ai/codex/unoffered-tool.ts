import { isRecord } from '../../../src/models/core/json.ts'
import { isPictureItem } from './codex-picture.ts'

export const USED_TOOL = 'Codex wollte ein Werkzeug nutzen.'

/** What the program says without a tool, written as in its events. */
const talk = new Set([
  'usermessage',
  'agentmessage',
  'reasoning',
  'plan',
  'todolist',
  'hookprompt',
  'contextcompaction',
  'error',
])

/**
 * Whether an item is the work of a tool that the run wasn't given. A new version of the program may have tools that
 * nobody here has heard of, so everything counts that isn't plain talk.
 */
export function isUnofferedTool(item: unknown, { draws = false } = {}): boolean {
  if (!isRecord(item) || (draws && isPictureItem(item))) return false
  return !talk.has(String(item.type).replaceAll('_', '').toLowerCase())
}
