import './RichTextField.css'
import {
  type CSSProperties,
  type HTMLAttributes,
  type JSX,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
} from 'react'
import { flushSync } from 'react-dom'
import { tellCutOff } from '../../../kit/cut-off.ts'
import { graphemesOf } from '../../../models/core/graphemes.ts'
import { clamp } from '../../../models/core/numbers.ts'
import { withOwnLineBreaks } from '../../../models/core/text.ts'
import { wordsOfElements } from '../../../models/editor/copied-elements.ts'
import { clearRichSelection, setRichSelection } from '../../../models/slide/rich-selection.ts'
import {
  deleteRange,
  markupFromModel,
  modelFromMarkup,
  type RichText,
  rangeColor,
  replaceRange,
  setRangeColor,
  sliceModel,
} from '../../../models/slide/rich-text.ts'
import { plainText } from '../../../models/slide/text-spans.ts'
import {
  offsetOf,
  readField,
  readSelection,
  renderField,
  showSelection,
  type TextSelection,
} from './field-content.ts'
import { brokenPieces, flowingPieces } from './field-layout.ts'
import type { FieldSteps } from './field-steps.ts'

const SPANS_TYPE = 'application/x-radarez-spans'
const TYPING_PAUSE_MS = 1200
const MOST_STEPS = 100

/** Marks controls that act on the selected words: using them doesn't end the selection. */
export const KEEPS_SELECTION = 'data-keeps-rich-selection'

type ChangeKind = 'type' | 'delete' | 'edit' | 'color'

interface FieldStep {
  value: string
  selection: TextSelection
}

interface FieldMemory {
  /** Of the text that it shows. */
  steps: FieldSteps | undefined
  model: RichText
  value: string
  /** How long the text was as it came: AI and templates write longer ones than people may. */
  given: number
  undo: FieldStep[]
  redo: FieldStep[]
  last: { kind: ChangeKind; at: number } | null
  composing: boolean
  /** To be shown once the content is drawn. */
  selection: TextSelection | null
  /** Whether the page shows the latest text. */
  drawn: boolean
  /** Where its person was when the focus went elsewhere, such as to a dialog. */
  left: TextSelection | null
}

export interface RichTextFieldProps extends Omit<HTMLAttributes<HTMLDivElement>, 'onChange'> {
  /** With colour markup. */
  value: string
  onChange: (markup: string) => void
  /** Visible characters. */
  maxLength?: number
  placeholder?: string
  readOnly?: boolean
  label: string
  /** Names the field to colour controls. */
  owner?: string
  scope?: 'canvas' | 'inspector'
  /** Where the slide breaks the text; without them the field wraps by itself. */
  lines?: readonly string[]
  /** Of the editor that the text belongs to. Others stand for another text, though it may say the same. */
  steps?: FieldSteps
  /** Takes the focus when it appears, with the caret at this point of the window or at the end, or all selected. */
  focusAt?: { x: number; y: number } | 'end' | 'all' | null
  style?: CSSProperties
}

export function visibleLength(text: string): number {
  return plainText(text).length
}

/** Text with coloured words, and an undo of its own. */
export function RichTextField({
  value,
  onChange,
  maxLength = Number.POSITIVE_INFINITY,
  placeholder,
  readOnly = false,
  label,
  owner,
  scope = 'inspector',
  lines,
  steps,
  focusAt = null,
  className,
  ...attributes
}: RichTextFieldProps): JSX.Element {
  const ownId = useId()
  const id = owner ?? ownId
  const element = useRef<HTMLDivElement>(null)
  const memory = useRef<FieldMemory>(null)
  memory.current ??= {
    steps,
    model: modelFromMarkup(value),
    value,
    given: visibleLength(value),
    undo: [],
    redo: [],
    last: null,
    composing: false,
    selection: null,
    drawn: false,
    left: null,
  }
  const field = memory.current
  // Whoever changes a word in a longer text would lose others with it.
  const most = () => Math.max(maxLength, field.given)

  const hasFocus = () => element.current?.contains(document.activeElement) === true

  const publish = useEffectEvent(() => {
    const root = element.current
    const selection = root && !readOnly ? readSelection(root) : null
    if (selection && selection.start !== selection.end) {
      const { start, end } = selection
      setRichSelection({
        ...{ owner: id, scope, start, end },
        color: rangeColor(field.model, start, end),
        apply: (color) => applyColor(start, end, color),
      })
    } else if (selection || !document.activeElement?.closest(`[${KEEPS_SELECTION}]`)) clearRichSelection(id)
  })

  const draw = useEffectEvent(() => {
    const root = element.current
    if (!root || field.composing) return
    field.drawn = true
    const shown = field.selection ?? (hasFocus() ? readSelection(root) : null)
    field.selection = null
    renderField(root, lines ? brokenPieces(field.model, lines) : flowingPieces(field.model))
    root.toggleAttribute('data-empty', field.model.text === '')
    if (shown && hasFocus()) select(root, shown)
  })

  function select(root: HTMLElement, { start, end }: TextSelection): void {
    const { length } = field.model.text
    showSelection(root, { start: clamp(start, 0, length), end: clamp(end, 0, length) })
  }

  function hold(next: RichText, selection: TextSelection | null, retraces: -1 | 0 | 1 = 0): void {
    field.model = next
    field.value = markupFromModel(next)
    field.selection = selection
    field.drawn = false
    // The slide answers with its lines, and the field is drawn with these: once, and before the next key.
    flushSync(() => {
      if (retraces === 0 || !steps?.retrace(retraces, field.value)) onChange(field.value)
    })
    if (!field.drawn) draw()
    publish()
  }

  function commit(next: RichText, selection: TextSelection | null, kind: ChangeKind): void {
    const root = element.current
    if (markupFromModel(next) === field.value && next.text === field.model.text) {
      if (root && selection) showSelection(root, selection)
      return
    }
    const now = performance.now()
    const { last } = field
    const joins =
      (kind === 'type' || kind === 'delete') && last?.kind === kind && now - last.at < TYPING_PAUSE_MS
    if (!joins) {
      const end = field.model.text.length
      const before = (root && readSelection(root)) ?? { start: end, end }
      field.undo = [...field.undo, { value: field.value, selection: before }].slice(-MOST_STEPS)
      steps?.begin()
    }
    field.redo = []
    field.last = { kind, at: now }
    hold(next, selection)
  }

  /** The browser hands over what an input method still holds once the field is left. */
  function finishWord(): void {
    if (!field.composing) return
    element.current?.blur()
    element.current?.focus({ preventScroll: true })
  }

  /** Answers whether there was a step. */
  function travel(from: 'undo' | 'redo', to: 'undo' | 'redo'): boolean {
    // It is the newest step.
    finishWord()
    const step = field[from].at(-1)
    if (!step || readOnly) return false
    const end = field.model.text.length
    const selection = (element.current && readSelection(element.current)) ?? { start: end, end }
    field[from] = field[from].slice(0, -1)
    field[to] = [...field[to], { value: field.value, selection }]
    field.last = null
    hold(modelFromMarkup(step.value), step.selection, from === 'undo' ? -1 : 1)
    return true
  }

  function applyColor(start: number, end: number, color: string | null): void {
    if (!hasFocus()) element.current?.focus({ preventScroll: true })
    commit(setRangeColor(field.model, start, end, color), { start, end }, 'color')
  }

  function insert({ start, end }: TextSelection, text: string, kind: ChangeKind, snippet?: RichText): void {
    const next = replaceRange(field.model, start, end, text, { maxLength: most(), insertModel: snippet })
    const caret = start + next.text.length - (field.model.text.length - (end - start))
    commit(next, { start: caret, end: caret }, kind)
  }

  function remove({ start, end }: TextSelection): void {
    commit(deleteRange(field.model, start, end), { start, end: start }, 'delete')
  }

  const readBack = useEffectEvent((kind: ChangeKind) => {
    const root = element.current
    if (!root) return
    const found = readField(root)
    const { length } = found.text
    const selection = readSelection(root) ?? { start: length, end: length }
    if (length <= most()) return commit(found, selection, kind)
    // What was composed last has no room.
    const cut = Math.max(0, selection.end - (length - most()))
    const start = graphemesOf(found.text).containing(cut)?.index ?? cut
    commit(deleteRange(found, start, selection.end), { start, end: start }, kind)
  })

  const composed = useEffectEvent(() => {
    field.composing = false
    readBack('type')
    if (!field.drawn) draw()
  })

  const inputWished = useEffectEvent((event: InputEvent) => {
    const root = element.current
    if (!root || event.isComposing) return
    const { inputType } = event
    // The key that ends a word may be a space or a new line at once.
    const isWordDone = field.composing
    if (isWordDone) composed()
    const [target] = isWordDone ? [] : event.getTargetRanges()
    const end = field.model.text.length
    const range: TextSelection = target
      ? {
          start: offsetOf(root, target.startContainer, target.startOffset),
          end: offsetOf(root, target.endContainer, target.endOffset),
        }
      : (readSelection(root) ?? { start: end, end })
    if (inputType === 'insertText' || inputType === 'insertReplacementText') {
      event.preventDefault()
      const text = event.data ?? event.dataTransfer?.getData('text/plain') ?? ''
      // Typing over words is one step, and begins with them.
      if (range.start !== range.end) field.last = null
      insert(range, text, inputType === 'insertText' ? 'type' : 'edit')
    } else if (inputType === 'insertParagraph' || inputType === 'insertLineBreak') {
      event.preventDefault()
      insert(range, '\n', 'edit')
    } else if (inputType === 'historyUndo' || inputType === 'historyRedo') {
      event.preventDefault()
      if (inputType === 'historyUndo') travel('undo', 'redo')
      else travel('redo', 'undo')
    } else if (inputType.startsWith('delete') && inputType !== 'deleteByDrag') {
      const wished = range.start === range.end ? neighbourOf(field.model.text, range.start, inputType) : range
      if (!wished) return
      event.preventDefault()
      remove(wished)
    } else if (!/^(insertComposition|insertFromComposition|$)/.test(inputType)) {
      // Formats, drags and the browser's own pasting. What iPhones hear has no type, and is read once it is there.
      event.preventDefault()
    }
  })
  const inputDone = useEffectEvent((event: Event) => {
    if (!field.composing && !(event as InputEvent).isComposing) readBack('edit')
  })
  const copied = useEffectEvent((event: ClipboardEvent) => {
    const selection = element.current && readSelection(element.current)
    if (!selection || selection.start === selection.end) return
    event.preventDefault()
    event.stopPropagation()
    const part = sliceModel(field.model, selection.start, selection.end)
    event.clipboardData?.setData('text/plain', part.text)
    event.clipboardData?.setData(SPANS_TYPE, markupFromModel(part))
    if (event.type === 'cut' && !readOnly) remove(selection)
  })
  const pasted = useEffectEvent((event: ClipboardEvent) => {
    event.preventDefault()
    const selection = element.current && readSelection(element.current)
    if (readOnly || !selection) return
    const found = event.clipboardData?.getData('text/plain') ?? ''
    const words = wordsOfElements(found)
    const text = words === null ? withOwnLineBreaks(found) : plainText(words)
    const markup = words ?? event.clipboardData?.getData(SPANS_TYPE) ?? ''
    const snippet = markup && plainText(markup) === text ? modelFromMarkup(markup) : undefined
    if (!text) return
    const inserted = snippet ? snippet.text : plainText(text)
    const kept = field.model.text.length - (selection.end - selection.start)
    if (kept + inserted.length > most()) tellCutOff(most())
    insert(selection, inserted, 'edit', snippet)
  })
  // The field may be gone before it is left.
  const pressed = useEffectEvent(({ target }: PointerEvent) => {
    if (!element.current?.contains(target as Node)) finishWord()
  })
  // The browser would go on at the beginning. Whoever clicks still goes where they click.
  const returned = useEffectEvent(() => {
    if (element.current && field.left) select(element.current, field.left)
  })

  useEffect(() => {
    const root = element.current!
    let ending: ReturnType<typeof setTimeout> | undefined
    // Whoever writes Korean begins the next syllable with the key that ends the last one.
    const begin = () => {
      clearTimeout(ending)
      if (!document.getSelection()?.isCollapsed) field.last = null
      field.composing = true
      field.drawn = false
      root.removeAttribute('data-empty')
    }
    // The browser has not written the result yet.
    const end = () => {
      ending = setTimeout(composed)
    }
    const left = () => {
      field.left = readSelection(root)
      if (field.composing) composed()
    }
    const refuse = (event: Event) => event.preventDefault()
    const published = () => publish()
    const listeners: [EventTarget, string, (event: never) => void][] = [
      [root, 'beforeinput', inputWished],
      [root, 'input', inputDone],
      // Not React's: it hears nothing of a dialog that gives the focus back as it goes.
      [root, 'focus', returned],
      [root, 'blur', left],
      [root, 'compositionstart', begin],
      [root, 'compositionend', end],
      [root, 'copy', copied],
      [root, 'cut', copied],
      [root, 'paste', pasted],
      [root, 'dragstart', refuse],
      [root, 'drop', refuse],
      [document, 'selectionchange', published],
    ]
    for (const [target, type, listener] of listeners) target.addEventListener(type, listener as EventListener)
    const pressedAnywhere = (event: PointerEvent) => pressed(event)
    window.addEventListener('pointerdown', pressedAnywhere, true)
    return () => {
      window.removeEventListener('pointerdown', pressedAnywhere, true)
      for (const [target, type, listener] of listeners) {
        target.removeEventListener(type, listener as EventListener)
      }
      clearRichSelection(id)
    }
  }, [field, id])

  const linesKey = lines?.join('\n')
  // biome-ignore lint/correctness/useExhaustiveDependencies: other lines are other breaks
  useLayoutEffect(() => {
    if (value !== field.value || steps !== field.steps) {
      const given = visibleLength(value)
      Object.assign(field, { model: modelFromMarkup(value), value, given, undo: [], redo: [], last: null })
    }
    if (steps !== field.steps) {
      // An undo has led to another slide: whoever types on does so behind its text.
      const { length } = field.model.text
      Object.assign(field, { steps, composing: false, left: null, selection: { start: length, end: length } })
    }
    draw()
  }, [field, value, steps, linesKey])

  useEffect(() => {
    if (readOnly) clearRichSelection(id)
  }, [readOnly, id])

  // A field that goes away loses the focus without a word.
  useEffect(() => () => steps?.end(), [steps])

  const appeared = useEffectEvent(() => {
    const root = element.current
    if (!root || !focusAt) return
    root.focus({ preventScroll: true })
    const end = field.model.text.length
    const place = typeof focusAt === 'string' ? null : document.caretPositionFromPoint(focusAt.x, focusAt.y)
    const offset =
      place && root.contains(place.offsetNode) ? offsetOf(root, place.offsetNode, place.offset) : end
    showSelection(root, { start: focusAt === 'all' ? 0 : offset, end: offset })
  })
  useLayoutEffect(() => appeared(), [])

  return (
    // biome-ignore lint/a11y/useFocusableInteractive: what can be edited can be focused
    <div
      {...attributes}
      ref={element}
      className={className ? `rich-text ${className}` : 'rich-text'}
      role="textbox"
      aria-multiline="true"
      aria-label={label}
      aria-readonly={readOnly || undefined}
      contentEditable={!readOnly}
      suppressContentEditableWarning
      data-broken={lines ? '' : undefined}
      data-rich-text=""
      data-placeholder={placeholder}
      translate="no"
      onKeyDown={(event) => {
        attributes.onKeyDown?.(event)
        if (!(event.metaKey || event.ctrlKey) || event.altKey) return
        const key = event.key.toLowerCase()
        const isRedo = key === 'y' || (key === 'z' && event.shiftKey)
        // Without a step of its own, the key is the editor's.
        const travelled = isRedo ? travel('redo', 'undo') : key === 'z' && travel('undo', 'redo')
        if (travelled) event.stopPropagation()
        if (travelled || ['b', 'i', 'u'].includes(key)) event.preventDefault()
      }}
      onBlur={(event) => {
        attributes.onBlur?.(event)
        steps?.end()
        setTimeout(publish)
      }}
    />
  )
}

/** Beside a break inside a word the browser names no character to delete. */
function neighbourOf(text: string, caret: number, inputType: string): TextSelection | null {
  if (inputType.endsWith('Backward') && caret > 0) {
    const before = graphemesOf(text).containing(caret - 1)
    return { start: before?.index ?? caret - 1, end: caret }
  }
  if (inputType.endsWith('Forward') && caret < text.length) {
    const after = graphemesOf(text).containing(caret)
    return { start: caret, end: caret + (after?.segment.length ?? 1) }
  }
  return null
}
