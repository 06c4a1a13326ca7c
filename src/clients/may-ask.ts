import { isAllowedForPhones } from '../models/mobile/phone-rights.ts'
import { runsOnPhone } from './desktop-bridge.ts'

/** Whether the service would take a POST to `/api/<path>` from this page. What it wouldn't take isn't offered. */
export function mayAsk(path: string): boolean {
  return !runsOnPhone() || isAllowedForPhones('POST', `/api/${path}`)
}
