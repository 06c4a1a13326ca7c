import { findLayers } from './layers.ts'
import { BOXES, clean, describe, isSeen, nameOf } from './names.ts'

export interface Control {
  /** Where it lies, its role and its name. */
  key: string
  /** Which one of several with the same key. */
  nth: number
  role: string
  name: string
  scope: string
  /** The dialog or menu that it lies in, the `page`, or the `frame` around all pages. */
  place: string
  /** The elements around it: the rows of a list share them. */
  shape: string
  kind: 'press' | 'type' | 'choose' | 'slide'
  /** Chosen already, so that pressing it may change nothing. */
  isChosen: boolean
  opensMenu: boolean
  /** Lies in the dialog or menu that was opened last. */
  isOnTop: boolean
}

const CONTROLS =
  'button, a[href], summary, select, textarea, input:not([type=hidden]), [contenteditable=""], [contenteditable=true], [role=button], [role=link], [role=menuitem], [role=menuitemradio], [role=menuitemcheckbox], [role=tab], [role=switch], [role=checkbox], [role=radio], [role=option], [role=slider], [role=combobox]'
const TYPED = 'textarea, [contenteditable=""], [contenteditable=true]'
const CHOSEN =
  '[aria-checked=true], [aria-selected=true], [aria-pressed=true], [aria-current]:not([aria-current=false])'

/** A handle: a click alone does nothing, the arrow keys do. */
function isDragged(element: Element): boolean {
  const [own, around] = [element, element.parentElement!].map((one) => getComputedStyle(one).cursor)
  return own === 'grab' && around !== 'grab'
}

function kindOf(element: Element, type: string): Control['kind'] {
  if (element instanceof HTMLSelectElement) return 'choose'
  if (type === 'range' || element.getAttribute('role') === 'slider' || isDragged(element)) return 'slide'
  const isTyped = type && !/^(checkbox|radio|button|submit|file|image|reset)$/.test(type)
  return isTyped || element.matches(TYPED) ? 'type' : 'press'
}

function scopeOf(element: Element): string {
  const box = element.closest(BOXES)
  const isShell = element.closest('nav, header:not(main header)') && !element.closest('main, [role=dialog]')
  const name = box
    ? `${box.getAttribute('role') ?? box.tagName.toLowerCase()} ${nameOf(box).slice(0, 60)}`
    : ''
  return clean(`${isShell ? 'shell ' : ''}${name}`)
}

function shapeOf(element: Element): string {
  let shape = ''
  let node: Element | null = element
  for (let up = 0; node && up < 4; up++, node = node.parentElement) shape += `<${describe(node)}`
  return shape
}

const labelsOf = (element: Element) => [...((element as HTMLInputElement).labels ?? [])]

export function isReachedAt(element: Element, x: number, y: number): Element | null {
  const top = document.elementFromPoint(x, y)
  const isFree =
    !top ||
    element.contains(top) ||
    top.contains(element) ||
    labelsOf(element).some((label) => label.contains(top))
  return isFree ? null : top
}

function isCovered(element: Element): boolean {
  const rect = element.getBoundingClientRect()
  const [x, y] = [rect.x + rect.width / 2, rect.y + rect.height / 2]
  const isInView = x > 0 && y > 0 && x < innerWidth && y < innerHeight
  return isInView && isReachedAt(element, x, y) !== null
}

/** Whether the list or panel that it lies in has to be scrolled to it. */
export function isScrolledAway(element: Element): boolean {
  const { x, y, width, height } = element.getClientRects()[0] ?? element.getBoundingClientRect()
  const top = document.elementFromPoint(x + width / 2, y + height / 2)
  return top !== null && top !== element && top.contains(element)
}

function isForReadersOnly(element: Element): boolean {
  for (let node: Element | null = element; node; node = node.parentElement) {
    if (getComputedStyle(node).clipPath === 'inset(50%)') return true
  }
  return false
}

/** Whether a list or dialog around it can be scrolled back to it. */
function isScrolledPast(element: Element): boolean {
  for (let node = element.parentElement; node && node !== document.body; node = node.parentElement) {
    if (node.scrollTop > 0 || node.scrollLeft > 0) return true
  }
  return false
}

/** Disabled, only to be read, or kept outside the page until the keyboard reaches it. */
function isOff(element: Element): boolean {
  const { right, bottom } = element.getBoundingClientRect()
  const isOutside = (right + scrollX <= 0 || bottom + scrollY <= 0) && !isScrolledPast(element)
  const isClipped = labelsOf(element).length === 0 && isForReadersOnly(element)
  return isOutside || isClipped || element.matches(':disabled, [readonly], [aria-disabled=true], [inert] *')
}

/** Everything that a person could press now, in the order of the page. */
export function findControls(): { element: Element; control: Control }[] {
  const layers = findLayers()
  const top = layers.at(-1)?.element
  const current = document.querySelector('nav [aria-current=page]')
  const currentPage = current && nameOf(current)
  const counts = new Map<string, number>()
  const found: { element: Element; control: Control }[] = []
  for (const element of document.querySelectorAll(CONTROLS)) {
    if (!isSeen(element)) continue
    const type = element instanceof HTMLInputElement ? element.type : ''
    const role = element.getAttribute('role') || (type ? `input-${type}` : element.tagName.toLowerCase())
    const scope = scopeOf(element)
    const name = nameOf(element).slice(0, 160)
    const key = `${scope} › ${role} ${name}`
    const nth = counts.get(key) ?? 0
    counts.set(key, nth + 1)
    // What lies below the edge of the dialog itself is scrolled to.
    if (isOff(element) || (top && !top.contains(element) && isCovered(element))) continue
    // Another way to the page that shows already.
    const isHere =
      (element instanceof HTMLAnchorElement && element.hash === location.hash) ||
      (scope.startsWith('shell') && name === currentPage)
    const isChosen =
      isHere ||
      element.matches(CHOSEN) ||
      (element instanceof HTMLInputElement && type === 'radio' && element.checked)
    const opensMenu = element.matches('[aria-haspopup]:not([aria-haspopup=false])')
    const layer = layers.findLast((one) => one.element.contains(element))
    const place = layer?.name ?? (element.closest('main') ? 'page' : 'frame')
    const control = {
      key,
      nth,
      role,
      name,
      scope,
      place,
      shape: shapeOf(element),
      kind: kindOf(element, type),
      isChosen,
      opensMenu,
      isOnTop: top?.contains(element) ?? false,
    }
    found.push({ element, control })
  }
  return found
}

/** Finds it again, even if a number in its name has changed since. */
export function findAgain({ key, nth }: Pick<Control, 'key' | 'nth'>): Element | undefined {
  const all = findControls()
  const plain = (text: string) => text.replace(/\d+/g, '#')
  const alike = all.filter(({ control }) => plain(control.key) === plain(key))
  const same = alike.filter(({ control }) => control.key === key)
  return (same.find(({ control }) => control.nth === nth) ?? same[0] ?? alike[nth] ?? alike[0])?.element
}

/** What lies over a control of the uppermost dialog, or of the page, wherever it is scrolled to. */
export function findUnreachable(): string[] {
  const dialogs = [...document.querySelectorAll('.modal, [aria-modal=true]')].filter(isSeen)
  const faults: string[] = []
  for (const element of (dialogs.at(-1) ?? document).querySelectorAll<HTMLInputElement>(CONTROLS)) {
    if (!isSeen(element) || isOff(element)) continue
    const isHidden = element.offsetWidth < 3 || getComputedStyle(element).opacity === '0'
    const target = (isHidden && element.labels?.[0]) || element
    target.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
    const { x, y, width, height } = target.getClientRects()[0] ?? target.getBoundingClientRect()
    if (width < 3 || height < 3) continue
    const [middle, line] = [x + width / 2, y + height / 2]
    const isOutside = middle < 0 || line < 0 || middle > innerWidth || line > innerHeight
    // A narrow edge can be taken hold of above and below what lies on its middle.
    const lines = height > 2 * width ? [line, y + height / 6, y + (height * 5) / 6] : [line]
    const tops = lines.map((at) => isReachedAt(target, middle, at))
    const top = tops.includes(null) ? null : tops[0]
    // A notice goes by itself.
    const over = top?.closest('.toast') ? null : top
    if (isOutside || over) faults.push(`${nameOf(element)} ${over ? `under ${describe(over)}` : 'outside'}`)
  }
  return faults
}
