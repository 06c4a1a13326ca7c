/**
 * What the program's own requests to the service carry. Refusals come in German, whatever the computer speaks: they are
 * stored, and shown in the language of whoever reads them.
 */
export function serviceHeaders(origin: string, workspaceId: string): Record<string, string> {
  return { Origin: origin, 'X-Dividaro-Workspace': workspaceId, 'Accept-Language': 'de' }
}
