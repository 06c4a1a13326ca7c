import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '../../src/models/core/json.ts'

const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/** For what a request makes: the id that it names, so that another try makes nothing twice, or a new one. */
export function newIdFor({ requestId }: JsonRecord): string {
  return typeof requestId === 'string' && uuid.test(requestId) ? requestId : randomUUID()
}
