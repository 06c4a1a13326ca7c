import { recordPage, replaceHash, stepHistory } from '../../clients/page-history.ts'
import { listOf, recordOf } from '../../models/core/json.ts'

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

/** The places in the settings from which the section that shows was opened, one within the other. */
const waysIn = (): unknown[] => listOf(recordOf(history.state).openedWithin)

/** Opens a section or text from a place in the settings, to which "Back" then leads again. */
export function openWithin(from: string, section: string): void {
  nameSection(from)
  const openedWithin = [...waysIn(), from]
  recordPage('settings', { hash: `#${addressOf(section)}` })
  history.replaceState({ ...history.state, openedWithin }, '')
  window.dispatchEvent(new HashChangeEvent('hashchange'))
}

/** The way out that the page shows: back to that place, unless one came here from elsewhere. */
export function leaveFor(section: string): void {
  const ways = waysIn()
  const steps = ways.length - ways.lastIndexOf(section)
  if (steps > ways.length) nameSection(section)
  else {
    stepHistory('back', () => {
      if (steps > 1) history.go(-steps)
      return steps > 1
    })
  }
}
