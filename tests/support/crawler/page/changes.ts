import { describe } from './names.ts'

/** Everything by which a person notices that a press did something, since `watch`. */
let changes: string[] = []
let pressed: Element | null = null
let isWatching = false
let lastChange = 0

const note = (kind: string, what = ''): void => {
  if (isWatching && changes.length < 200) changes.push(`${kind} ${what}`)
}

/** These come with the pointer. */
const isTip = (node: Node): boolean =>
  Boolean((node instanceof Element ? node : node.parentElement)?.closest('.ds3-tooltip'))

/** A control looks different under the pointer by itself. */
const isOwnLook = ({ target, type, attributeName }: MutationRecord): boolean =>
  type === 'attributes' &&
  Boolean(pressed?.contains(target)) &&
  attributeName !== 'data-state' &&
  /^(class|style|data-|aria-describedby|tabindex)/.test(attributeName ?? '')

/** Code and styles of other pages are fetched ahead, which nobody sees. */
const isInHead = (node: Node): boolean => document.head.contains(node)

function take(record: MutationRecord): void {
  const nodes = [...record.addedNodes, ...record.removedNodes]
  if (isTip(record.target) || (nodes.length > 0 && nodes.every(isTip))) return
  lastChange = performance.now()
  if (!isOwnLook(record) && !isInHead(record.target))
    note(record.type, `${describe(record.target)} ${record.attributeName ?? ''}`)
}

export function followChanges(): void {
  new MutationObserver((records) => records.forEach(take)).observe(document, {
    subtree: true,
    childList: true,
    attributes: true,
    characterData: true,
  })
  for (const type of ['input', 'change', 'scroll', 'play', 'pause', 'fullscreenchange']) {
    document.addEventListener(type, ({ target }) => note(type, describe(target as Node)), true)
  }
  document.addEventListener(
    'focusin',
    ({ target }) => {
      const isOwn = target instanceof Node && (pressed?.contains(target) || target.contains(pressed))
      if (!isOwn) note('focus', describe(target as Node))
    },
    true,
  )
  const open = window.open.bind(window)
  window.open = (...given) => {
    note('open', String(given[0]))
    return open(...given)
  }
  window.print = () => note('print')
  const writeText = navigator.clipboard?.writeText.bind(navigator.clipboard)
  if (writeText) {
    navigator.clipboard.writeText = (text) => {
      note('copied', text.slice(0, 80))
      return writeText(text)
    }
  }
}

export function watch(element: Element | null): void {
  // Nothing in the page tells of a letter or a page elsewhere, which other windows show.
  changes = element?.matches('a[href^="mailto:"]') ? ['letter'] : []
  if (element?.matches('a[target=_blank]')) changes = ['open']
  pressed = element
  isWatching = true
}

export const changesSince = (): string[] => changes

export const opensWindow = (): boolean => changes.some((change) => change.split(' ')[0] === 'open')

export const stillForMs = (): number => performance.now() - lastChange

/** Waits until the page has been still for so long; false when it never was. */
export function untilStill(ms: number, atMost: number): Promise<boolean> {
  const began = performance.now()
  return new Promise((done) => {
    const look = () => {
      const now = performance.now()
      if (now - Math.max(lastChange, began - ms / 2) >= ms) done(true)
      else if (now - began > atMost) done(false)
      else setTimeout(look, 30)
    }
    look()
  })
}
