import { AppError } from '../models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../models/core/json.ts'
import { sortedJson } from '../models/core/sorted-json.ts'
import { apiRequest, type JsonRequestOptions } from './json-request.ts'
import { untilAnswered } from './until-answered.ts'
import { activeWorkspaceId, lastingFetch, requestId } from './workspace-scope.ts'

export interface AskOnceOptions<Answer> extends Omit<JsonRequestOptions, 'headers'> {
  /** What makes it the same wish, where its body also says what changes by itself, such as the time. */
  wish?: unknown
  mostTries?: number
  /** Only what was wished for before, also by the page before this one: nothing new is begun. */
  takesUp?: boolean
  /** Whether its person has gone on with what an earlier try has made. Then the same wish means another one. */
  isUsed?: (made: Answer) => Promise<boolean>
}

/** A minute, in which a phone finds its network again: for what is paid for by then. */
export const PATIENT_TRIES = 30
const KEY = 'radarez:unanswered-wishes'
/** The texts of 35 slides. Photos and the like are wished for anew after a reload: they would fill the storage. */
const LONGEST_KEPT = 30_000
const MOST_KEPT = 20
/**
 * A browser opens six connections to the service for all its windows. Were each to be held until an AI is done, five
 * such wishes would keep everything else waiting, saving included.
 */
const TURN_MS = 10_000
/** Photos and the like are not sent again for it. */
const LONGEST_TURNS = 50_000

const kept = keptWishes()
/** The names of wishes whose answers never came, also to the page before this one was loaded. */
const unanswered = new Map([...kept.unanswered, ...kept.asked])
/** Those on their way. A page that is loaded anew, as phones do by themselves, no longer hears of them. */
const asked = new Map<string, string>()
/** Those that were on their way when it was, until somebody waits for them again. */
const leftAlone = new Set(kept.asked.keys())

const wasRefused = (error: unknown) => error instanceof AppError && error.status !== undefined
/** The service ended meanwhile, and nobody knows what it had cost by then. */
const wasCutOff = (error: unknown) => error instanceof AppError && error.code === 'cut-off'

function keptWishes() {
  const namesIn = (wishes: unknown) =>
    new Map(Object.entries(recordOf(wishes)).map(([wish, name]) => [wish, String(name)]))
  let kept: JsonRecord = {}
  try {
    kept = recordOf(JSON.parse(sessionStorage.getItem(KEY) ?? '{}'))
  } catch {
    // Then only this page knows them.
  }
  return { unanswered: namesIn(kept.unanswered), asked: namesIn(kept.asked) }
}

function keepWishes(): void {
  const short = (wishes: Map<string, string>) =>
    Object.fromEntries([...wishes].filter(([wish]) => wish.length <= LONGEST_KEPT).slice(-MOST_KEPT))
  const waiting = new Map([...unanswered].filter(([wish]) => leftAlone.has(wish)))
  const wishes = { unanswered: short(unanswered), asked: short(new Map([...waiting, ...asked])) }
  try {
    sessionStorage.setItem(KEY, JSON.stringify(wishes))
  } catch {
    // Then only this page knows them.
  }
}

/** What the active brand was having made under a path when the page was loaded anew. */
export function wishesLeftAlone<Body = JsonRecord>(path: string): Body[] {
  const wishes = [...leftAlone].map((wish) => listOf(JSON.parse(wish)))
  return wishes
    .filter(([brand, its]) => brand === activeWorkspaceId() && its === path)
    .map(([, , body]) => body as Body)
}

/** Nobody waits for it any more. Whoever wishes for the same again still gets what was made. */
export function leaveWish(path: string, body: JsonRecord): void {
  leftAlone.delete(sortedJson([activeWorkspaceId(), path, body]))
  keepWishes()
}

/**
 * As `apiRequest`, for whatever costs money or makes something new. It names itself, so the service does it once: a lost
 * answer is asked for again, by itself and with the next try of its person.
 */
export async function askOnce<Answer = JsonRecord>(
  path: string,
  body: unknown,
  {
    wish: same = body,
    mostTries,
    takesUp,
    isUsed = async () => false,
    timeoutMs,
    signal: stopped,
    workspaceId = activeWorkspaceId(),
    ...options
  }: AskOnceOptions<Answer> = {},
): Promise<Answer> {
  const wish = sortedJson([workspaceId, path, same])
  const isLong = body instanceof Blob || wish.length > LONGEST_TURNS

  async function ask(name: string): Promise<Answer> {
    asked.set(wish, name)
    keepWishes()
    const headers = { 'X-Radarez-Request': name }
    try {
      const send = (signal: AbortSignal) =>
        apiRequest<Answer>(path, body, { ...options, signal, workspaceId, headers })
      return await untilAnswered(() => {
        const late = timeoutMs === undefined ? null : AbortSignal.timeout(timeoutMs)
        const ending = AbortSignal.any([stopped, late].filter((signal) => !!signal))
        return isLong ? send(ending) : inTurns(send, ending)
      }, mostTries)
    } catch (error) {
      if (error instanceof DOMException && error.name === 'AbortError') {
        const stop = { workspaceId, headers, fetchImpl: lastingFetch, keepalive: true }
        void apiRequest('requests/stop', {}, stop).catch(() => {})
      } else if (!wasRefused(error)) unanswered.set(wish, name)
      throw error
    } finally {
      if (asked.get(wish) === name) asked.delete(wish)
      keepWishes()
    }
  }

  const earlier = unanswered.get(wish)
  // Whoever wishes for the same twice at a time gets two.
  unanswered.delete(wish)
  leftAlone.delete(wish)
  if (earlier) {
    try {
      const made = await ask(earlier)
      if (!(await isUsed(made).catch(() => false))) return made
    } catch (error) {
      // That try has failed in the meantime; this is a new one. What may be paid for already is its person's to decide.
      if (takesUp || !wasRefused(error) || wasCutOff(error)) throw error
    }
  }
  if (takesUp) throw new AppError('Anfrage fehlgeschlagen.')
  return ask(requestId())
}

/** Lets go of the connection now and then, and lines up for the answer again. The service works on meanwhile. */
async function inTurns<Answer>(
  send: (signal: AbortSignal) => Promise<Answer>,
  ending: AbortSignal,
): Promise<Answer> {
  for (;;) {
    const turn = new AbortController()
    const timer = setTimeout(() => turn.abort(), TURN_MS)
    try {
      return await send(AbortSignal.any([ending, turn.signal]))
    } catch (error) {
      const isOver = error instanceof DOMException && turn.signal.aborted && !ending.aborted
      if (!isOver) throw error
    } finally {
      clearTimeout(timer)
    }
  }
}
