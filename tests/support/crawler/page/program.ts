import { changesSince, followChanges, opensWindow, stillForMs, untilStill, watch } from './changes.ts'
import {
  type Control,
  findAgain,
  findControls,
  findUnreachable,
  isReachedAt,
  isScrolledAway,
} from './controls.ts'
import { openLayers, topLayer } from './layers.ts'
import { clean, describe, isSeen } from './names.ts'
import { visibleTexts } from './texts.ts'

export interface Where {
  page: string
  hash: string
  heading: string
  /** How many steps back there are. */
  step: number
  layers: string[]
  tooWidePx: number
  /** The language and the open brand. */
  setting: string
}

interface Point {
  x: number
  y: number
}

/** Where to click a control, and where its section begins. */
interface Aim extends Point {
  section: Point
  /** What lies over it there. */
  cover: string
  isTouched: boolean
}

/** What has come of a press so far. */
export interface Signs {
  isNoticed: boolean
  isLoading: boolean
  /** A window of its own, which the browser tells of a moment later. */
  opensWindow: boolean
  stillForMs: number
}

/** What React keeps of a component. */
interface Fiber {
  child?: Fiber
  stateNode?: { current?: Fiber }
  memoizedProps?: { value?: { setLocale?(locale: string): void } }
}

let target: HTMLElement | undefined
let lastPress: Point = { x: 0, y: 0 }
let textsBefore = new Set<string>()

const isLoading = (): boolean =>
  [...document.querySelectorAll('[role=status] .skeleton, [aria-busy=true]')].some(isSeen)
/** Whether it shows what it opens; the pointer alone may have done that. */
const isOpen = (): boolean => target?.matches('[data-open], [aria-expanded=true]') ?? false

/** The heading of work in progress changes by itself; its section keeps its name. */
function headingOf(title: Element | null): string {
  const section = title?.closest('section[aria-label]')?.getAttribute('aria-label')
  return clean(section ?? title?.textContent)
}

function settingOf(): string {
  const brands = JSON.parse(localStorage.getItem('dividaro:open-workspaces') ?? '{}') as { activeId?: string }
  return `${document.documentElement.lang} ${brands.activeId ?? 'main'}`
}

/** What the crawler asks of the page. */
const program = {
  where(): Where {
    const [route, query = ''] = location.hash.slice(1).split('?')
    const section = new URLSearchParams(query).get('section')
    return {
      page: section ? `${route}?${section}` : (route ?? ''),
      hash: location.hash,
      heading: headingOf(document.querySelector('h1')),
      step: navigation.currentEntry?.index ?? 0,
      layers: openLayers(),
      tooWidePx: document.documentElement.scrollWidth - innerWidth,
      setting: settingOf(),
    }
  },
  controls: (): Control[] => findControls().map(({ control }) => control),
  unreachable: findUnreachable,
  texts: visibleTexts,
  /** Switches the language where React keeps it: no menu closes over that, and a phone hides its button. */
  async speak(locale: 'en' | 'de'): Promise<void> {
    const container = document.getElementById('root')!
    const key = Object.keys(container).find((name) => name.startsWith('__reactContainer$'))
    let fiber = (container as unknown as Record<string, Fiber>)[key!]?.stateNode?.current
    while (fiber && !fiber.memoizedProps?.value?.setLocale) fiber = fiber.child
    fiber?.memoizedProps?.value?.setLocale?.(locale)
    // English may have to be loaded first, which takes a busy computer many seconds.
    for (let tries = 0; tries < 1000 && document.documentElement.lang !== locale; tries++) {
      await new Promise((done) => setTimeout(done, 20))
    }
  },
  untilStill,
  signs: (): Signs => ({
    isNoticed: changesSince().length > 0 || isOpen(),
    isLoading: isLoading(),
    opensWindow: opensWindow(),
    stillForMs: stillForMs(),
  }),
  /** Whether a failure still stands there, as it does after the second try. */
  isTold: (): boolean => [...(topLayer() ?? document).querySelectorAll('[role=alert]')].some(isSeen),
  /** Whether anything says that something takes its time. */
  isWorking: (): boolean =>
    [...document.querySelectorAll('.spinner, [role=progressbar], [aria-busy=true]')].some(isSeen),
  /** Chooses the control that the next calls are about. */
  choose(control: Pick<Control, 'key' | 'nth'>): boolean {
    document.querySelector('[data-chosen-control]')?.removeAttribute('data-chosen-control')
    const element = findAgain(control) as HTMLInputElement | undefined
    if (!element) return false
    const { width, height } = element.getBoundingClientRect()
    const isHidden = width < 3 || height < 3 || getComputedStyle(element).opacity === '0'
    target = (isHidden && element.labels?.[0]) || element
    target.setAttribute('data-chosen-control', '')
    return true
  },
  /** Notes what there is before the chosen control is pressed. */
  watch(): void {
    textsBefore = new Set(visibleTexts())
    watch(target ?? null)
  },
  /** Texts that weren't there before the press. */
  freshTexts: (): string[] => visibleTexts().filter((text) => !textsBefore.has(text)),
  /** Another control than the chosen one that lies where the last press was. */
  cameUp(): Point & { control: string | undefined; isTouched: boolean } {
    const over = document.elementFromPoint(lastPress.x, lastPress.y)
    const found = findControls().findLast(({ element }) => element.contains(over))
    const control = found && !target?.contains(found.element) ? found.control.key : undefined
    return { ...lastPress, control, isTouched: matchMedia('(hover: none)').matches }
  },
  aim(scroll = false): Aim {
    const isTouched = matchMedia('(hover: none)').matches
    if (!target) return { x: 0, y: 0, section: { x: 0, y: 0 }, cover: 'gone', isTouched }
    const { left, top, right, bottom } = target.getBoundingClientRect()
    const isInside = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight
    if (scroll || !isInside || isScrolledAway(target)) {
      target.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
    }
    // A link over two lines has nothing in the middle of both.
    const rect = target.getClientRects()[0] ?? target.getBoundingClientRect()
    const x = Math.min(innerWidth - 1, Math.max(0, rect.x + rect.width / 2))
    const y = Math.min(innerHeight - 1, Math.max(0, rect.y + rect.height / 2))
    const over = isReachedAt(target, x, y)
    const cover = over ? `${describe(over)} “${clean(over.textContent).slice(0, 40)}”` : ''
    const section = (target.closest('section') ?? target).getBoundingClientRect()
    return { x, y, section: { x: section.x + 12, y: section.y + 12 }, cover, isTouched }
  },
}

export type PageProgram = typeof program

declare global {
  interface Window {
    crawler?: PageProgram
  }
}

if (!window.crawler) {
  window.crawler = program
  addEventListener('pointerdown', ({ clientX: x, clientY: y }) => (lastPress = { x, y }), true)
  followChanges()
}
