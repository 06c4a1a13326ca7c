import { LONGEST_WAIT_MS, takingEarly } from './early-answers.ts'
import { type BrandState, createStateReader, type StateReader } from './state-reader.ts'
import { workspaceFetch } from './workspace-scope.ts'

export interface FirstState {
  workspaceId: string
  state: BrandState
  /** Goes on from that state. */
  read: StateReader
}

let first: FirstState | undefined

/** Reads the state of the brand that will open, so that its page is drawn once and whole. */
export async function readFirstState(workspaceId: string): Promise<void> {
  const read = createStateReader(takingEarly((input, options) => workspaceFetch(input, options, workspaceId)))
  const { state } = await read({ signal: AbortSignal.timeout(LONGEST_WAIT_MS) })
  first = { workspaceId, state, read }
}

/** Only the brand that opens first can take it: later it would be old. */
export function takeFirstState(workspaceId: string): FirstState | undefined {
  const taken = first
  first = undefined
  return taken?.workspaceId === workspaceId ? taken : undefined
}
