import { getCurrentLocale } from '../locales/translate.ts'

const SERVICE_ORIGIN = 'http://127.0.0.1:4318'

/** A request that tells the local service the interface language, without naming a brand. */
export async function localeFetch(
  input: string | URL | Request,
  options: RequestInit = {},
): Promise<Response> {
  const origin = typeof location === 'undefined' ? SERVICE_ORIGIN : location.origin
  const address = new URL(input instanceof Request ? input.url : input, origin)
  if (address.origin !== origin || !address.pathname.startsWith('/api/')) return fetch(input, options)
  const headers = new Headers(options.headers ?? (input instanceof Request ? input.headers : undefined))
  headers.set('X-Radarez-Locale', getCurrentLocale())
  return fetch(input, { ...options, headers })
}
