import {
  ancestors,
  CONTROLS,
  centerOf,
  collapse,
  hasLabel,
  innermost,
  isEnabled,
  isOnTop,
  isVisible,
  textOf,
  visibleAll,
} from './elements.ts'
import type { PageCommands, SoundCandidate, SoundReference, SoundState } from './page-commands.ts'

// Finds the sound picker of TikTok's composer, its rows and what they can be used with.

const useLabels = ['Use', 'Verwenden', 'Use sound', 'Sound verwenden']
/** These mean something else where they can't be seen. */
const visibleUseLabels = ['Auswählen', 'Select']
const addLabels = ['Add sound', 'Sound hinzufügen', 'Musik hinzufügen', 'Add music']
const replaceLabels = [
  'Replace',
  'Ersetzen',
  'Change sound',
  'Sound ändern',
  'Edit sound',
  'Sound bearbeiten',
]
const unavailable =
  /not available|unavailable|nicht verfügbar|nicht verfuegbar|not commercially|nicht kommerziell/i
const useTail = /\s+(?:Use sound|Sound verwenden|Use|Verwenden|Auswählen|Select)$/i
const durationCell = /^(\d{1,2}):(\d{2})(?:\s*[·•|–-]\s*(\S.*))?$/
const searchFields = [
  ...['placeholder', 'aria-label'].flatMap((name) =>
    ['sound', 'music', 'musik'].map((word) => `input[${name}*="${word}" i]`),
  ),
  '[role="dialog"] input[placeholder*="search" i]',
  '[role="dialog"] input[placeholder*="suche" i]',
  '[role="dialog"] input[type="search"]',
].join(', ')

interface Row {
  row: HTMLElement
  /** None until the pointer is over the row. */
  control: HTMLElement | undefined
}

const soundSearchFields = () => visibleAll(searchFields) as HTMLInputElement[]

function soundUses(scope: ParentNode, includeHidden = false): HTMLElement[] {
  const controls = [...scope.querySelectorAll<HTMLElement>('button, [role="button"], a')]
  return innermost(
    controls.filter(
      (control) =>
        (hasLabel(control, useLabels) && (includeHidden || isVisible(control))) ||
        (hasLabel(control, visibleUseLabels) && isVisible(control)),
    ),
  )
}

function soundRow(element: Element): HTMLElement | null {
  let row = element.parentElement
  for (let level = 0; level < 4; level++) {
    const wider = row?.parentElement
    if (!wider || wider.getBoundingClientRect().height > 160 || textOf(wider).length > 350) break
    row = wider
  }
  return row
}

function durationLeaves(scope: ParentNode): HTMLElement[] {
  return [...scope.querySelectorAll<HTMLElement>('span, div, p, time')].filter((element) => {
    if (element.childElementCount > 0) return false
    const text = textOf(element)
    return text.length <= 160 && durationCell.test(text) && isVisible(element)
  })
}

function soundPicker(): HTMLElement | undefined {
  const holdsSounds = (element: HTMLElement) =>
    soundUses(element, true).some((use) => {
      const row = soundRow(use)
      return row !== null && isVisible(row)
    }) || durationLeaves(element).length >= 2
  const [field, ...others] = soundSearchFields()
  if (field && others.length === 0) {
    const picker = ancestors(field, 12).find(
      (ancestor) => ancestor.getAttribute('role') === 'dialog' || holdsSounds(ancestor),
    )
    if (picker) return picker
  }
  const dialogs = new Set(
    soundUses(document).flatMap((use) => use.closest<HTMLElement>('[role="dialog"]') ?? []),
  )
  return dialogs.size === 1 ? [...dialogs][0] : undefined
}

function soundRows(picker = soundPicker()): Row[] {
  const withControl = soundUses(picker ?? document, picker !== undefined).flatMap((control) => {
    const row = soundRow(control)
    return row && isVisible(row) ? [{ row, control }] : []
  })
  const rows: Row[] = [...withControl]
  for (const cell of picker ? durationLeaves(picker) : []) {
    const row = soundRow(cell)
    const isListed = rows.some((known) => row && (known.row.contains(row) || row.contains(known.row)))
    if (row && isVisible(row) && !isListed) rows.push({ row, control: undefined })
  }
  if (rows.length === withControl.length) return rows
  const isBefore = (a: Row, b: Row) =>
    a.row.compareDocumentPosition(b.row) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1
  return rows.sort(isBefore)
}

function soundRowDetails(
  row: HTMLElement,
): Pick<SoundCandidate, 'title' | 'artist' | 'durationText' | 'durationSeconds'> {
  const [cell] = durationLeaves(row)
  const [, minutes, seconds, artist = null] = durationCell.exec(textOf(cell)) ?? []
  const cover = collapse(row.querySelector('img[alt]')?.getAttribute('alt'))
  const isTitle =
    cover.length >= 2 && cover.length <= 120 && textOf(row).toLowerCase().includes(cover.toLowerCase())
  const leaves = visibleAll('span, div, p, h1, h2, h3, h4, strong', row).filter(
    (element) =>
      element.childElementCount === 0 &&
      element !== cell &&
      (!cell || (element.compareDocumentPosition(cell) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0),
  )
  const texts = leaves
    .map(textOf)
    .filter((text) => text && ![...useLabels, ...visibleUseLabels].includes(text))
  return {
    title: isTitle ? cover : (texts.at(-1) ?? null),
    artist,
    durationText: minutes && seconds ? `${minutes}:${seconds}` : null,
    durationSeconds: minutes && seconds ? Number(minutes) * 60 + Number(seconds) : null,
  }
}

function isSelectable({ row, control }: Row): boolean {
  return (!control || isEnabled(control)) && !unavailable.test(textOf(row))
}

const soundKey = (text: unknown) => collapse(collapse(text).replace(useTail, ''))

function findSoundRow({ label, index = -1, title = '', artist = '' }: SoundReference): Row | undefined {
  const rows = soundRows()
  const key = soundKey(label)
  const at = rows[index]
  if (key && at && soundKey(textOf(at.row)) === key) return at
  const same = rows.find(({ row }) => soundKey(textOf(row)) === key)
  if (same || !title) return same
  const isSame = (a: string | null, b: string) => (a ?? '').toLowerCase() === b.toLowerCase()
  const named = rows.filter(({ row }) => {
    const details = soundRowDetails(row)
    return isSame(details.title, title) && (!artist || isSame(details.artist, artist))
  })
  return named.length === 1 ? named[0] : undefined
}

function soundState(picker = soundPicker()): SoundState {
  const pickerOpen = picker !== undefined && isVisible(picker)
  const controls = visibleAll(CONTROLS).filter((control) => !(pickerOpen && picker?.contains(control)))
  const replacing = innermost(controls.filter((control) => hasLabel(control, replaceLabels)))
  return {
    pickerOpen,
    addSoundVisible: controls.some((control) => hasLabel(control, addLabels)),
    replaceVisible: replacing.length > 0,
    chip: replacing.length === 1 ? chipBeside(replacing[0] as HTMLElement) : null,
  }
}

function chipBeside(control: HTMLElement): string | null {
  const own = textOf(control)
  for (const ancestor of ancestors(control, 3)) {
    const whole = textOf(ancestor)
    // A control that is only a picture has no text to leave out.
    const text = own ? collapse(whole.replaceAll(own, ' ')) : whole
    if (text.length > 200) return null
    if (text.length >= 2) return text
  }
  return null
}

interface SoundWatch {
  listener: (event: MouseEvent) => void
  state: { installedAt: number; choices: { label: string; at: number }[] }
}
const soundWatchHolder = globalThis as { __dividaroSoundWatch?: SoundWatch | undefined }

function endSoundWatch(): void {
  const watch = soundWatchHolder.__dividaroSoundWatch
  if (watch) document.removeEventListener('click', watch.listener, true)
  soundWatchHolder.__dividaroSoundWatch = undefined
}

export const soundCommands = {
  'sound-candidates': ({ trackId }) =>
    soundRows().map((found, index) => ({
      label: textOf(found.row),
      index,
      ...soundRowDetails(found.row),
      hasSourceLink:
        Boolean(trackId) &&
        [...found.row.querySelectorAll('a')].some(({ href }) => href.includes(String(trackId))),
      selectable: isSelectable(found),
      hidden: !found.control || !isVisible(found.control),
      needsHover: !found.control,
    })),

  'sound-suggestion'({ query, click = false }) {
    const [field] = soundSearchFields()
    const wanted = collapse(query).toLowerCase()
    const scope = soundPicker() ?? document
    const limit = field ? field.getBoundingClientRect().bottom - 2 : Number.NEGATIVE_INFINITY
    const topOf = (element: Element) => element.getBoundingClientRect().top
    const found = innermost(
      visibleAll('li, [role="option"], div, span, p, a', scope).filter(
        (element) =>
          wanted !== '' &&
          !element.contains(field ?? null) &&
          textOf(element).toLowerCase() === wanted &&
          topOf(element) >= limit,
      ),
    ).sort((a, b) => topOf(a) - topOf(b))
    const counts = {
      suggestions: found.length,
      uses: soundUses(scope).length,
      inputValue: field ? field.value.slice(0, 60) : null,
    }
    const [suggestion] = found
    if (!suggestion) return { found: false, ...counts }
    const target = suggestion.closest<HTMLElement>('li, [role="option"], button, a') ?? suggestion
    if (click) {
      target.scrollIntoView({ block: 'nearest' })
      target.click()
      return { found: true, clicked: true, ...counts }
    }
    const point = centerOf(target)
    const top = document.elementFromPoint(point.x, point.y)
    return { found: true, ...point, hit: isOnTop(target, point) || top?.contains(target) === true, ...counts }
  },

  'select-sound'(reference) {
    const found = findSoundRow(reference)
    if (!found?.control || !isSelectable(found)) return false
    found.control.scrollIntoView({ block: 'center' })
    found.control.click()
    return true
  },

  'sound-row-point'(reference) {
    const found = findSoundRow(reference)
    return found ? centerOf(found.row) : null
  },

  'sound-use-point'(reference) {
    const found = findSoundRow(reference)
    if (!found?.control || !isVisible(found.control) || !isSelectable(found)) return null
    const point = centerOf(found.control)
    return { ...point, hit: isOnTop(found.control, point) }
  },

  'sound-probe'() {
    const picker = soundPicker()
    const rows = soundRows(picker)
    const fields = soundSearchFields()
    const tabs = picker ? visibleAll('[role="tab"], button', picker).map(textOf) : []
    return {
      searchInputs: fields.length,
      searchPlaceholder: (fields[0]?.placeholder ?? '').slice(0, 40),
      picker: picker ? (picker.getAttribute('role') ?? picker.tagName.toLowerCase()) : null,
      rows: rows.length,
      hoverRows: rows.filter(({ control }) => !control).length,
      hiddenUse: rows.filter(({ control }) => control && !isVisible(control)).length,
      durationCells: picker ? durationLeaves(picker).length : 0,
      tabs: tabs.filter((text) => text && text.length <= 30).slice(0, 8),
      dialogs: visibleAll('[role="dialog"]').length,
      visibility: document.visibilityState,
    }
  },

  'sound-state': () => soundState(),

  'sound-applied'({ title, exclude = [] }) {
    const picker = soundPicker()
    const state = soundState(picker)
    const clean = (text: unknown) => collapse(text).toLowerCase()
    const keys = [clean(title), clean(collapse(title).split(/ [-–·|] /)[0])].filter((key) => key.length >= 3)
    const excluded = exclude
      .map(clean)
      .filter((text) => text.length >= 8)
      .map((text) => text.slice(0, 24))
    const apart = [
      ...soundRows(picker).map(({ row }) => row),
      ...document.querySelectorAll('[contenteditable="true"], input, textarea'),
    ]
    const shown = visibleAll('span, div, p, a, button, [role="button"], h1, h2, h3, h4, h5, h6').find(
      (element) => {
        if (keys.length === 0 || (state.pickerOpen && picker?.contains(element))) return false
        const text = clean(textOf(element))
        if (!text || text.length > 200 || excluded.some((other) => text.includes(other))) return false
        if (!keys.some((key) => text.includes(key))) return false
        return !apart.some((other) => other.contains(element) || element.contains(other))
      },
    )
    return { ...state, applied: shown !== undefined, chipText: shown ? textOf(shown).slice(0, 120) : null }
  },

  'install-sound-watch'() {
    endSoundWatch()
    const state: SoundWatch['state'] = { installedAt: Date.now(), choices: [] }
    const listener = (event: MouseEvent) => {
      // What this program clicks itself is no choice of the person.
      if (!event.isTrusted || !(event.target instanceof Element)) return
      const control = event.target.closest('button, [role="button"], a')
      if (!control || !hasLabel(control, [...useLabels, ...visibleUseLabels])) return
      const label = textOf(soundRow(control)).slice(0, 300)
      if (label) state.choices.push({ label, at: Date.now() })
    }
    document.addEventListener('click', listener, true)
    soundWatchHolder.__dividaroSoundWatch = { listener, state }
    return { installed: true }
  },

  'sound-watch'() {
    const state = soundWatchHolder.__dividaroSoundWatch?.state
    return state ? { installedAt: state.installedAt, choices: state.choices.slice(-5) } : null
  },

  'cleanup-sound-watch'() {
    endSoundWatch()
    return true
  },
} satisfies Partial<PageCommands>
