import type { OwnContent } from '../../tests/support/crawler/own-content.ts'
import type { Control } from '../../tests/support/crawler/page/controls.ts'
import type { Start } from '../../tests/support/crawler/visit.ts'

/**
 * `en-wide`, `de-small` and so on; `-desktop` behind one gives the page the desktop program's bridge. A `phone` is paired
 * and reaches no more than its door lets through.
 */
export type Screen =
  `${'en' | 'de'}-${'wide' | 'middle' | 'small' | `${'wide' | 'middle' | 'small'}-desktop` | 'phone'}`

/** A state of the interface, and the controls that lead there from its start. */
export interface State {
  screen: Screen
  start: Start
  path: Control[]
  /** Still to be pressed there; unknown until somebody has looked. */
  controls?: Control[]
}

const MOST_PRESSES = 5
const LONG_LIST = 14

export function nameState({ screen, start, path }: State): string {
  const brand = start.brand ? ` (${start.brand})` : ''
  const from = `${screen} #${start.route}${brand}${start.newcomer ? ' (newcomer)' : ''}`
  return [from, ...path.map(({ key, nth }) => `[${key}${nth ? ` #${nth + 1}` : ''}]`)].join(' → ')
}

/** The same name for controls that differ in whose title, number or day they hold. */
export function withoutContent(name: string, own: OwnContent): string {
  return own
    .without(name)
    .replace(/«».*/, '«»')
    .replace(/\d[\d.,:]*\s?[KMk]?/g, '#')
    .replace(/\b(Mon|Tue|Wed|Thu|Fri|Sat|Sun|Mo|Di|Mi|Do|Fr|Sa|So|\w+tag|Mittwoch|\w+day)\b/g, 'DAY')
    .replace(/\b(Jan|Feb|M[aä]r|Apr|Ma[yi]|Jun|Jul|Aug|Sep|O[ck]t|Nov|De[cz])\w*/g, 'MONTH')
}

/** Of a long list the first two, the middle and the last: its rows do the same. */
function withoutRepeats(controls: readonly Control[]): Control[] {
  const rows = Map.groupBy(controls, ({ shape, scope }) => scope + shape)
  return [...rows.values()].flatMap((row) => {
    if (row.length <= LONG_LIST || /menuitem|tab/.test(row[0]?.role ?? '')) return row
    const chosen = [0, 1, Math.floor(row.length / 2), row.length - 1]
    return row.filter((_, index) => chosen.includes(index))
  })
}

export interface StateQueue {
  /** Adds what nobody has pressed yet in this state, and returns whether there is anything. */
  add(state: State, page: string, controls: readonly Control[]): boolean
  addAgain(state: State): void
  next(): State | undefined
  /** How many controls wait. */
  waiting(): number
  found(): number
}

export function createStateQueue(starts: readonly State[], own: OwnContent): StateQueue {
  const queue = [...starts]
  const known = new Set<string>()
  let found = 0

  function isNew({ screen, start }: State, page: string, control: Control): boolean {
    const scope = withoutContent(control.scope, own)
    const isShell = scope.startsWith('shell')
    // Dialogs and menus are the same wherever they open.
    const place = isShell || /^(alert)?dialog|^menu/.test(scope) ? '' : page
    const brand = isShell ? '' : start.brand
    const name = [screen, brand, place, scope, control.role, withoutContent(control.name, own)].join('|')
    if (known.has(name)) return false
    known.add(name)
    return true
  }

  return {
    add(state, page, controls) {
      if (state.path.length >= MOST_PRESSES) return false
      const unseen = withoutRepeats(controls).filter((control) => isNew(state, page, control))
      if (unseen.length === 0) return false
      found++
      queue.push({ ...state, controls: unseen })
      return true
    },
    addAgain: (state) => queue.push(state),
    next() {
      // Every other time a page, so that an early end leaves out neither pages nor what lies behind them.
      const deep = queue.filter(({ path }) => path.length > 0)
      const page = queue.find(({ path }) => path.length === 0)
      const isDeep = deep.length > 0 && (!page || Math.random() < 0.55)
      const state = isDeep ? deep[Math.floor(Math.random() * deep.length)] : page
      if (state) queue.splice(queue.indexOf(state), 1)
      return state
    },
    waiting: () => queue.reduce((sum, { controls }) => sum + (controls?.length ?? 1), 0),
    found: () => found,
  }
}
