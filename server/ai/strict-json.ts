import { isRecord } from '../../src/models/core/json.ts'

/** For strict readers: they refuse everything when a single emoji in it was cut in two. */
export function strictJson(value: unknown): string {
  return JSON.stringify(value, (_key, part) => (typeof part === 'string' ? part.toWellFormed() : part))
}

/** Models write half an emoji now and then. Platforms change it, and a post whose text they change isn't sent. */
export function withoutHalfCharacters(answer: unknown): unknown {
  if (typeof answer === 'string') return answer.replace(/\p{Surrogate}/gu, '')
  if (Array.isArray(answer)) return answer.map(withoutHalfCharacters)
  if (!isRecord(answer)) return answer
  return Object.fromEntries(Object.entries(answer).map(([key, part]) => [key, withoutHalfCharacters(part)]))
}
