/** What a paired phone may ask of the desktop program. */
export const FORWARDED_METHODS = Object.freeze([
  'listAccountProfiles',
  'getAccountPreflight',
  'preflightAccounts',
  'inspectAccountProfile',
  'openAccountProfile',
  'getAccounts',
  'inspectAccount',
  'publishPublication',
  'prepareAndPublishPublication',
] as const)
export type ForwardedMethod = (typeof FORWARDED_METHODS)[number]

export function isForwardedMethod(value: unknown): value is ForwardedMethod {
  return FORWARDED_METHODS.some((method) => method === value)
}
