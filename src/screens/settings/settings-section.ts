import { recordPage, replaceHash, stepHistory } from '../../clients/page-history.ts'
import { recordOf } from '../../models/core/json.ts'

/** Names that earlier versions and menus use. */
const ALIASES: Readonly<Record<string, string>> = { tour: 'about', advanced: 'ai' }

/** The section that an address such as `#settings?section=ai` asks for; empty for none. */
export function settingsSectionFromHash(hash: string): string {
  const [, query = ''] = hash.split('?')
  const section = new URLSearchParams(query).get('section') ?? ''
  return ALIASES[section] ?? section
}

const addressOf = (section: string) => (section ? `settings?section=${section}` : 'settings')

/** Names the section that shows, so that a reload and the way back lead to it. */
export const nameSection = (section: string): void => replaceHash(addressOf(section))

/** Opens a section or text from a place in the settings, to which "Back" then leads again. */
export function openWithin(from: string, section: string): void {
  nameSection(from)
  recordPage('settings', { hash: `#${addressOf(section)}` })
  history.replaceState({ ...history.state, openedWithin: true }, '')
  window.dispatchEvent(new HashChangeEvent('hashchange'))
}

/** The way out that the page shows: the same as "Back", unless one came here from elsewhere. */
export function leaveFor(section: string): void {
  if (recordOf(history.state).openedWithin) stepHistory('back')
  else nameSection(section)
}
