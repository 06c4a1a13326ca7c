/** Blanks out what could sign somebody in: tokens, keys and credentials of requests. */
export function redactSecrets(text: string): string {
  return text
    .replace(/\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]*/g, '[redacted]')
    .replace(/\bsk-[\w-]{8,}/g, '[redacted]')
    .replace(/\bbearer\s+\S+/gi, 'Bearer [redacted]')
    .replace(/((?:access|refresh|id)_token["'\s:=]+)[^\s"',}]+/gi, '$1[redacted]')
}
