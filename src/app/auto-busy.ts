import './auto-busy.css'
import { clamp } from '../models/core/numbers.ts'

// Every button whose click starts a request to the service shows a small spinner while the request runs,
// without its screen doing anything. Spinners lie in one layer above the page, so no layout moves.

const SHOW_AFTER_MS = 220
/** A request that starts this long after a click still belongs to it. */
const CLICK_REACH_MS = 450
const LONGEST_MS = 180_000

const BUTTONS = 'button, [role="button"], a.btn'
const LEFT_ALONE = [
  'nav',
  '[role="tablist"]',
  '[role="menu"]',
  '[role="listbox"]',
  '.rail',
  '.sidebar',
  '.mobile-tabbar',
  '[data-no-auto-busy]',
].join()
const OWN_SPINNER = '.spin, .spinner, [data-own-spinner]'
const BACKGROUND_REQUEST = /\/(events|stream|changes|poll|health)(\/|\?|$)/

/** `over`: the picture of the card that the button opens. */
type SpinnerPlace = 'icon' | 'center' | 'corner' | 'over'

interface BusyButton {
  /** Requests of this button that still run. */
  requests: number
  /** Its screen marks it busy. */
  explicit: boolean
  timer?: ReturnType<typeof setTimeout>
  spinner?: HTMLElement
  icon?: Element
  picture?: Element
  place: SpinnerPlace
  /** The busy mark is ours, not the screen's. */
  marked: boolean
  startedAt: number
}

const busyButtons = new Map<HTMLElement, BusyButton>()
let lastClick: { button: HTMLElement; until: number } | undefined
let layer: HTMLElement | undefined
let frame = 0

/** Once per page: watches clicks, requests and the busy marks that screens set. */
export function installAutoBusy(): void {
  const page = window as typeof window & { __radarezAutoBusy?: boolean }
  if (page.__radarezAutoBusy) return
  page.__radarezAutoBusy = true

  document.addEventListener('click', rememberClick, { capture: true })
  const send = window.fetch
  window.fetch = (...request) => {
    const answer = send.apply(window, request)
    // Also asked of those without a click: the next one meets their repetition.
    const isRepeated = wasAsked(request[1])
    const button = clickedButton()
    if (button && !isRepeated && countsAsWork(request[0])) {
      beginBusy(button)
      const end = () => endBusy(button)
      answer.then(end, end)
    }
    return answer
  }

  new MutationObserver((changes) => {
    for (const { target } of changes) {
      if (target instanceof HTMLElement && target.matches(BUTTONS)) followMark(target)
    }
  }).observe(document.body, { attributes: true, attributeFilter: ['aria-busy'], subtree: true })
  for (const button of document.querySelectorAll<HTMLElement>(BUTTONS)) followMark(button)
}

function rememberClick({ target }: MouseEvent): void {
  const button = target instanceof Element ? target.closest<HTMLElement>(BUTTONS) : null
  lastClick =
    button && autoBusyEligible(button) ? { button, until: performance.now() + CLICK_REACH_MS } : undefined
}

function clickedButton(): HTMLElement | undefined {
  if (!lastClick || performance.now() > lastClick.until || !lastClick.button.isConnected) return undefined
  return lastClick.button
}

const askedNames = new Set<string>()

/** What takes long is asked for again under its name every few seconds, whatever was clicked since. */
function wasAsked(options?: RequestInit): boolean {
  const name = new Headers(options?.headers).get('X-Radarez-Request')
  if (!name) return false
  const isKnown = askedNames.has(name)
  askedNames.add(name)
  return isKnown
}

function countsAsWork(input: RequestInfo | URL): boolean {
  const address = URL.parse(input instanceof Request ? input.url : String(input), location.href)
  if (!address || address.origin !== location.origin || !address.pathname.startsWith('/api/')) return false
  return !BACKGROUND_REQUEST.test(address.pathname)
}

function autoBusyEligible(button: HTMLElement): boolean {
  if (button.matches(':disabled') && !button.hasAttribute('aria-busy')) return false
  if (button.hasAttribute('aria-haspopup') || button.closest(LEFT_ALONE)) return false
  return !['tab', 'switch', 'checkbox'].includes(button.getAttribute('role') ?? '')
}

function followMark(button: HTMLElement): void {
  const record = busyButtons.get(button)
  if (record?.marked) return
  if (button.getAttribute('aria-busy') === 'true') beginBusy(button, true)
  else if (record?.explicit) endBusy(button, true)
}

function beginBusy(button: HTMLElement, explicit = false): void {
  const record = busyButtons.get(button) ?? newRecord()
  busyButtons.set(button, record)
  if (explicit) record.explicit = true
  else record.requests += 1
  if (record.timer || record.spinner) return
  record.timer = setTimeout(
    () => {
      record.timer = undefined
      if (busyButtons.get(button) === record) showSpinner(button, record)
    },
    explicit ? 0 : SHOW_AFTER_MS,
  )
}

function newRecord(): BusyButton {
  return { requests: 0, explicit: false, place: 'center', marked: false, startedAt: performance.now() }
}

function endBusy(button: HTMLElement, explicit = false): void {
  const record = busyButtons.get(button)
  if (!record) return
  if (explicit) record.explicit = false
  else record.requests = Math.max(0, record.requests - 1)
  if (record.requests === 0 && !record.explicit) forget(button, record)
}

function showSpinner(button: HTMLElement, record: BusyButton): void {
  if (record.spinner || !button.isConnected || button.querySelector(OWN_SPINNER)) return
  const { width, height } = button.getBoundingClientRect()
  record.icon = ownIcon(button)
  const small = height <= 64 && width <= 420
  const { busyOver } = button.dataset
  record.picture = (busyOver && button.closest('article')?.querySelector(busyOver)) || undefined
  record.place = record.picture ? 'over' : small ? (record.icon ? 'icon' : 'center') : 'corner'
  record.spinner = document.createElement('span')
  record.spinner.className = `auto-busy-spinner is-${record.place}`
  record.spinner.dataset.keepsTime = ''
  record.spinner.style.color = getComputedStyle(button).color
  busyLayer().append(record.spinner)
  button.dataset.autoBusy = record.place
  record.icon?.setAttribute('data-auto-busy-icon', '')
  if (!button.hasAttribute('aria-busy')) {
    record.marked = true
    button.setAttribute('aria-busy', 'true')
  }
  placeSpinner(button, record)
  if (frame === 0) frame = requestAnimationFrame(followButtons)
}

function ownIcon(button: HTMLElement): Element | undefined {
  const icon = button.querySelector(':scope > svg, :scope > span > svg:only-child, :scope > i > svg')
  const width = icon?.getBoundingClientRect().width ?? 0
  return icon && width >= 8 && width <= 32 ? icon : undefined
}

function busyLayer(): HTMLElement {
  if (layer?.isConnected) return layer
  layer = document.createElement('div')
  layer.className = 'auto-busy-layer'
  layer.ariaHidden = 'true'
  // Stays visible while a dialog makes the rest of the page inert.
  layer.dataset.modalExempt = ''
  document.body.append(layer)
  return layer
}

function placeSpinner(button: HTMLElement, { spinner, icon, picture, place }: BusyButton): void {
  if (!spinner) return
  const box = (picture ?? button).getBoundingClientRect()
  const visible = box.width > 0 && box.height > 0 && box.bottom > 0 && box.top < window.innerHeight
  spinner.hidden = !visible
  if (!visible) return
  const target = place === 'icon' && icon ? icon.getBoundingClientRect() : box
  const size = {
    icon: clamp(target.width, 12, 20),
    center: clamp(box.height * 0.42, 13, 18),
    corner: 16,
    over: 24,
  }[place]
  const x = place === 'corner' ? box.right - 18 : target.left + target.width / 2
  const y = place === 'corner' ? box.top + 18 : target.top + target.height / 2
  Object.assign(spinner.style, {
    width: `${size}px`,
    height: `${size}px`,
    left: `${Math.round(x - size / 2)}px`,
    top: `${Math.round(y - size / 2)}px`,
  })
}

/** Runs only while a spinner shows. */
function followButtons(): void {
  frame = 0
  for (const [button, record] of busyButtons) {
    if (!record.spinner) continue
    const tooOld = performance.now() - record.startedAt > LONGEST_MS
    if (tooOld || !button.isConnected || button.querySelector(OWN_SPINNER)) forget(button, record)
    else placeSpinner(button, record)
  }
  if ([...busyButtons.values()].some(({ spinner }) => spinner)) frame = requestAnimationFrame(followButtons)
}

function forget(button: HTMLElement, record: BusyButton): void {
  clearTimeout(record.timer)
  record.spinner?.remove()
  record.icon?.removeAttribute('data-auto-busy-icon')
  delete button.dataset.autoBusy
  if (record.marked && button.getAttribute('aria-busy') === 'true') button.removeAttribute('aria-busy')
  busyButtons.delete(button)
}
