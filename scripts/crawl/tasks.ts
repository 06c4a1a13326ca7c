import { TYPED_WORDS } from '../../tests/support/crawler/operate.ts'
import type { OwnContent } from '../../tests/support/crawler/own-content.ts'
import type { Control } from '../../tests/support/crawler/page/controls.ts'
import type { Start } from '../../tests/support/crawler/visit.ts'

/**
 * `en-wide`, `de-middle` and so on; `-desktop` behind one gives the page the desktop program's bridge. `enlarged` is a
 * small laptop at 200 %. A `phone` is paired and reaches no more than its door lets through.
 */
export type Screen = `${'en' | 'de'}-${WindowSize | `${WindowSize}-desktop` | 'phone'}`
export type WindowSize = 'wide' | 'middle' | 'enlarged'

/** A control, and those that lead to it from a page. */
export interface Task {
  screen: Screen
  start: Start
  path: readonly Control[]
  /** Without one, the page itself is looked at. */
  control?: Control
  /** How often it was looked for in vain, or did something doubtful. */
  tries: number
  /** Did something doubtful, which only a fresh window proves. */
  isDoubtful?: boolean
  /** The address of a page on the way, and how many of the controls come after it. */
  shortcut?: { hash: string; rest: number } | undefined
  /** Under which it waits. */
  name?: string
  /** How many ways to it were tried. */
  ways?: number
  /** All that was pressed since its page opened: what shows may hang on filters or a chosen text. */
  trail?: readonly Control[] | undefined
  /** Checks that what it opens can be left again. */
  leaves?: boolean
}

/** Nobody gets to it any more. */
export interface LostTask extends Task {
  /** What its page no longer offers: the control, or one on the way to it. */
  missing: string
  /** One of the same name that was pressed elsewhere. */
  twin: string | undefined
}

/** From a page's opening, and on the whole. */
const MOST_PRESSES = 12
const LONGEST_WAY = 20
const LONG_LIST = 8
const MOST_TRIES = 3
const MOST_WAYS = 3
/** What may take other things away waits until they have been pressed. */
const TAKES_AWAY =
  /delete|remove|trash|reset|disconnect|sign out|discard|lösch|entfern|papierkorb|zurücksetz|trenn|abmeld|verwerf/i

export function nameTask({ screen, start, path, control }: Task): string {
  const brand = start.brand ? ` (${start.brand})` : ''
  const from = `${screen} #${start.route}${brand}${start.newcomer ? ' (newcomer)' : ''}`
  const way = control ? [...path, control] : path
  return [from, ...way.map(({ key, nth }) => `[${key}${nth ? ` #${nth + 1}` : ''}]`)].join(' → ')
}

/** Not every word that begins like one, such as "Deckkraft". */
const MONTHS =
  /\b(Jan(uary?)?|Feb(ruary?)?|M[aä]r(ch|z)?|Apr(il)?|Ma[yi]|Jun[ei]?|Jul[yi]?|Aug(ust)?|Sept?(ember)?|O[ck]t(ober)?|Nov(ember)?|De[cz](ember)?)\b/g

const plainNames = new Map<string, string>()

/** The same name for controls that differ in whose title, number or day they hold. */
export function withoutContent(name: string, own: OwnContent): string {
  const known = plainNames.get(name)
  if (known !== undefined) return known
  const plain = own
    .without(name)
    .replaceAll(TYPED_WORDS, '«»')
    .replace(/^(Undo|Redo|Rückgängig|Wiederholen): .*/, '$1')
    // What is chosen behind a button.
    .replace(/^(Adjust|Anpassen) .*/, '$1')
    // Such as what was searched for.
    .replace(/“[^”]*”|„[^“]*“/g, '«»')
    .replace(/«».*/, '«»')
    .replace(/#[\da-f]{6}\b/gi, '#')
    .replace(/\d[\d.,:]*\s?([KMk]\b)?/g, '#')
    .replace(/\b(Mon|Tue|Wed|Thu|Fri|Sat|Sun|Mo|Di|Mi|Do|Fr|Sa|So|\w+tag|Mittwoch|\w+day)\b/g, 'DAY')
    .replace(MONTHS, 'MONTH')
  plainNames.set(name, plain)
  return plain
}

/** Of a long list the first two and the last: its rows do the same, as "Insert Heart" and "Insert Moon" in any section. */
function withoutRepeats(controls: readonly Control[]): Control[] {
  const ofRows = (all: readonly Control[], listOf: (control: Control) => string) =>
    [...Map.groupBy(all, listOf).values()].flatMap((row) => {
      if (row.length <= LONG_LIST || /menuitem|tab/.test(row[0]?.role ?? '')) return row
      return row.filter((_, index) => index < 2 || index === row.length - 1)
    })
  const short = ofRows(controls, ({ shape, scope }) => scope + shape)
  const alike = ofRows(short, ({ shape, name }) => `${shape} ${name.split(' ').at(0)}`)
  return ofRows(alike, ({ shape, name }) => `${shape} ${name.split(' ').at(-1)}`)
}

/** Where a control was seen. */
export interface Place {
  page: string
  brand: string | undefined
}

/** Everything that is to be pressed on one screen, shared by all who press there. */
export interface Tasks {
  /** Takes in the controls that nobody has seen yet, and returns them. `hash` is the address of a page that has just opened. */
  notice(
    from: Task,
    place: Place,
    controls: readonly Control[],
    way?: { hash: string | undefined; trail: readonly Control[] },
  ): Control[]
  /** What to press next among the controls that show already. */
  takeHere(place: Place, controls: readonly Control[]): Task | undefined
  /** What to go to next, best without leaving this page. */
  take(route?: string): Task | undefined
  /** Lets it be tried again later, in a fresh window; false after the last time. */
  again(task: Task, isDoubtful?: boolean): boolean
  /** How many kinds were pressed. */
  pressed(): number
  /** Notes what was pressed, so that its copies are known. */
  done(task: Task): void
  /** Gives it up until it shows on another way. */
  lose(task: Task, missing: string): void
  /** How many kinds of controls were seen: others in their place, rows of a list and copies elsewhere are one. */
  seen(): number
  /** Those that were seen only after more presses than the way to them may have. */
  tooFar(): string[]
  /** Those that couldn't be reached. */
  lost(): LostTask[]
  waiting(): number
  /** What the next run needs to go on from here. */
  keep(): KeptTasks
}

export interface KeptTasks {
  /** Pages that were looked at, or wait for it. */
  begun?: string[]
  waiting: [string, Task & { batch: number }][]
  seen: string[]
  far?: string[]
  lost: [string, LostTask][]
  twins: [string, string][]
}

const twinName = ({ role, name }: Control, own: OwnContent) => `${role}|${withoutContent(name, own)}`

export function createTasks(starts: readonly Task[], own: OwnContent, kept?: KeptTasks): Tasks {
  const begun = new Set<string>(kept?.begun)
  const fresh = starts.filter((start) => !begun.has(nameTask(start)))
  const waiting = new Map<string, Task & { batch: number }>([
    ...fresh.map((start) => [nameTask(start), { ...start, batch: 0 }] as const),
    ...(kept?.waiting ?? []),
  ])
  for (const start of fresh) begun.add(nameTask(start))
  const seen = new Set<string>(kept?.seen)
  const lost = new Map<string, LostTask>(kept?.lost)
  const twins = new Map<string, string>(kept?.twins)
  const far = new Set<string>(kept?.far)
  let batch = Math.max(0, ...[...waiting.values()].map((task) => task.batch))

  function nameOf({ page, brand }: Place, control: Control): string {
    const isOnPage = control.place === 'page'
    // Dialogs, menus and the frame are the same wherever they show, and the editor is for every brand.
    const isOfBrand = isOnPage && !page.startsWith('studio')
    // The sections of the settings name their own controls, and share their tabs.
    const where = isOnPage ? page.split('?')[0] : withoutContent(control.place, own)
    const parts = [control.scope, control.role, control.name].map((part) => withoutContent(part, own))
    return [isOfBrand ? brand : '', where, ...parts].join('|')
  }

  /** Was one of the same name pressed elsewhere? What nobody has pressed yet comes first. */
  const hasTwin = (control?: Control) => control !== undefined && twins.has(twinName(control, own))

  /** What was given up may turn up by the way. */
  function shownAgain(name: string): (Task & { batch: number }) | undefined {
    const task = lost.get(name)
    const ways = (task?.ways ?? 0) + 1
    return task && ways <= MOST_WAYS ? { ...task, ways, tries: 0, batch: 0 } : undefined
  }

  /** Pages are looked at, and some controls are pressed again; neither is a kind of its own. */
  const countSeen = (names: Iterable<string>) => [...names].filter((name) => seen.has(name)).length

  return {
    pressed: () => seen.size - countSeen(waiting.keys()) - countSeen(lost.keys()),
    notice(from, place, controls, { hash, trail } = { hash: undefined, trail: [] }) {
      const path = from.control ? [...from.path, from.control] : from.path
      const known = from.shortcut && { ...from.shortcut, rest: from.shortcut.rest + 1 }
      const shortcut = hash === undefined ? known : { hash, rest: 0 }
      if ((shortcut?.rest ?? path.length) >= MOST_PRESSES || path.length >= LONGEST_WAY) {
        for (const control of controls) far.add(nameOf(place, control))
        return []
      }
      batch++
      return withoutRepeats(controls).filter((control) => {
        const name = nameOf(place, control)
        const isNew = !seen.has(name)
        // It was looked for in vain: this may be the better way.
        const missed = waiting.get(name) ?? lost.get(name)
        const isMissed = missed && !missed.isDoubtful && missed.tries > 0 && missed.ways !== MOST_WAYS
        if (!isNew && !isMissed) return false
        seen.add(name)
        lost.delete(name)
        waiting.set(name, {
          screen: from.screen,
          start: from.start,
          path,
          control,
          shortcut,
          tries: 0,
          ways: (missed?.ways ?? 0) + 1,
          trail,
          batch,
        })
        return isNew
      })
    },
    takeHere(place, controls) {
      // All pages are looked at first, which shows the shortest ways.
      if ([...waiting.values()].some(({ control, tries }) => !control && tries === 0)) return undefined
      let best: { name: string; rank: number; task: Task } | undefined
      for (const control of controls) {
        const name = nameOf(place, control)
        const task = waiting.get(name) ?? shownAgain(name)
        if (!task || task.isDoubtful) continue
        // What has just appeared may soon be gone.
        const rank = task.batch - (hasTwin(control) ? 1e4 : 0) - (TAKES_AWAY.test(control.name) ? 1e6 : 0)
        if (!best || rank > best.rank) best = { name, rank, task: { ...task, control, name } }
      }
      if (best) {
        waiting.delete(best.name)
        lost.delete(best.name)
      }
      return best?.task
    },
    take(route) {
      let best: { name: string; rank: number } | undefined
      for (const [name, task] of waiting) {
        const isFar = task.start.route !== route
        // A doubt is settled while the data are much as they were.
        const rank =
          (task.isDoubtful ? -1e7 : task.tries * 1e6) +
          (task.control ? 0 : -1e3) +
          (hasTwin(task.control) ? 50 : 0) +
          (isFar ? 100 : 0) +
          (task.shortcut?.rest ?? task.path.length)
        if (!best || rank < best.rank) best = { name, rank }
      }
      if (!best) return undefined
      const task = waiting.get(best.name)!
      waiting.delete(best.name)
      return { ...task, name: best.name }
    },
    again(task, isDoubtful = task.isDoubtful ?? false) {
      const isNewDoubt = isDoubtful && !task.isDoubtful
      const tries = isNewDoubt ? 1 : task.tries + 1
      if (tries >= MOST_TRIES) return false
      const name = task.name ?? `again ${nameTask(task)}`
      waiting.set(name, { ...task, tries, isDoubtful, batch: 0 })
      return true
    },
    done(task) {
      if (task.control) twins.set(twinName(task.control, own), nameTask(task))
    },
    lose(task, missing) {
      lost.set(task.name ?? nameTask(task), { ...task, missing, twin: undefined })
    },
    seen: () => seen.size,
    tooFar: () => [...far].filter((name) => !seen.has(name)),
    lost: () =>
      [...lost.values()].map((task) => ({
        ...task,
        twin: task.control && twins.get(twinName(task.control, own)),
      })),
    waiting: () => waiting.size,
    keep: () => ({
      begun: [...begun],
      waiting: [...waiting],
      seen: [...seen],
      lost: [...lost],
      twins: [...twins],
      far: [...far],
    }),
  }
}
