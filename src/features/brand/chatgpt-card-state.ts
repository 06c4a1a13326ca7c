import type { ChatGPTStatus } from '../../models/ai/chatgpt-status.ts'

export type ChatGPTCardState =
  | 'error'
  | 'loading'
  | 'unavailable'
  | 'signed-in'
  | 'waiting'
  | 'failed'
  | 'timeout'
  | 'cancelled'
  | 'signed-out'

/** What the card shows, after the last answer of the service and whether the last request failed. */
export function chatgptCardState(status: ChatGPTStatus | null, hasFailed: boolean): ChatGPTCardState {
  if (hasFailed) return 'error'
  if (!status) return 'loading'
  if (!status.available) return 'unavailable'
  if (status.signedIn) return 'signed-in'
  switch (status.login.status) {
    case 'starting':
    case 'waiting':
      return 'waiting'
    case 'failed':
    case 'timeout':
    case 'cancelled':
      return status.login.status
    default:
      return 'signed-out'
  }
}
