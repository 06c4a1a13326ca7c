/** Names that earlier versions and menus use. */
const ALIASES: Readonly<Record<string, string>> = { tour: 'about', advanced: 'ai' }

/** The section that an address such as `#settings?section=ai` asks for; empty for none. */
export function settingsSectionFromHash(hash: string): string {
  const [, query = ''] = hash.split('?')
  const section = new URLSearchParams(query).get('section') ?? ''
  return ALIASES[section] ?? section
}
