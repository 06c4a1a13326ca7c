import { AppError, messageOf } from '../core/app-error.ts'
import { recordOf } from '../core/json.ts'
import { storageProblem } from '../core/storage-problem.ts'

const recoveries = [
  'signin',
  'key',
  'connect',
  'settings',
  'template',
  'wait',
  'retry',
  'topic',
  'unlock',
  'update',
] as const

/**
 * What helps after a failure: signing in again, another key, connecting an AI that can do it, another choice in the AI
 * settings, loading the template in the browser, waiting, another try, another topic, unlocking the keychain, or an update
 * of the app. Errors carry it in their details.
 */
export type Recovery = (typeof recoveries)[number]

export const SIGN_IN_LOST = 'Deine Anmeldung bei ChatGPT gilt nicht mehr. Melde dich erneut an.'

/** What the way out is called. German. */
export const RECOVERY_LABELS: Readonly<Record<Recovery, string>> = {
  signin: 'Mit ChatGPT anmelden',
  key: 'Key prüfen',
  connect: 'KI-Einrichtung öffnen',
  settings: 'KI-Einrichtung öffnen',
  template: 'Vorlage im Browser öffnen',
  wait: 'Erneut versuchen',
  retry: 'Erneut versuchen',
  topic: 'Erneut versuchen',
  unlock: 'Erneut versuchen',
  update: 'Nach Updates suchen',
}

/** What a stored piece of work, an error's details or a reply says; null for anything that isn't known. */
export function recoveryIn(source: unknown): Recovery | null {
  const { recovery } = recordOf(source)
  return recoveries.find((known) => known === recovery) ?? null
}

export function recoveryOf(error: unknown): Recovery | null {
  return error instanceof AppError ? recoveryIn(error.details) : null
}

/**
 * Answers that can't be used, that came too late, or that the disk refuses, which has no code. Each further one is paid
 * for, too.
 */
const UNUSABLE_CODES: readonly unknown[] = [
  'CHATGPT_BAD_RESPONSE',
  'AI_PROVIDER_RESPONSE',
  'AI_TIMEOUT',
  'AI_NO_JSON',
  null,
  undefined,
]

/** Credit, rights and plans are given on the provider's own pages, and nobody tells us. */
const GIVEN_ELSEWHERE: readonly (Recovery | null)[] = ['wait', 'settings']

/** Whether an AI that refused may answer later, with nothing changed here, and has taken nothing for it. */
export const comesBack = (recovery: Recovery | null, code: unknown): boolean =>
  GIVEN_ELSEWHERE.includes(recovery) || (recovery === 'retry' && !UNUSABLE_CODES.includes(code))

/** Errors of an AI speak to whoever waits for a slideshow in the making. Nothing else is kept, or can be continued. */
export function withoutContinuing(message: string): string {
  const end =
    / (?:Bitte die Erstellung fortsetzen|Setze die Erstellung fort|Dein Auftrag bleibt gespeichert)\.$/
  return message
    .replace(end, ' Versuche es noch einmal.')
    .replace(/ Bitte kurz warten und fortsetzen\.$/, ' Versuche es gleich noch einmal.')
}

interface Failure {
  errorDetail: string
  recovery: Recovery | null
}

/** What is stored of work that failed: why, in German, and what helps. */
export function failureFields(error: unknown): Failure {
  return { errorDetail: withoutContinuing(messageOf(error)), recovery: recoveryOf(error) }
}

/** The same of a slideshow in the making, also where the disk has refused what was made. */
export function creationFailure(cause: unknown): Failure & { failureCode: string | null } {
  const error = storageProblem(cause) ?? cause
  const failureCode = (error instanceof AppError && error.code) || null
  return { errorDetail: messageOf(error), recovery: recoveryOf(error), failureCode }
}
