/** The coloured-word selection that the toolbars act on. */
export interface RichSelection {
  /** The field that holds the selection. */
  owner: string
  /** Which text of the slide it is. */
  scope: string
  start: number
  end: number
  color: string | null
  /** Colours exactly this range; without a colour, takes its colour away. */
  apply(color: string | null): void
}

type Listener = () => void

// There is one selection on the whole page.
let selection: RichSelection | null = null
const listeners = new Set<Listener>()

function change(next: RichSelection | null): void {
  selection = next
  for (const listener of [...listeners]) listener()
}

export function getRichSelection(): RichSelection | null {
  return selection
}

export function setRichSelection(next: RichSelection | null): void {
  if (next === selection) return
  const isSameRange =
    next &&
    selection &&
    (['owner', 'scope', 'start', 'end', 'color'] as const).every((key) => next[key] === selection?.[key])
  // A field that only renders again brings a new operation: no reason for the toolbars to follow.
  if (isSameRange) selection!.apply = next.apply
  else change(next)
}

/** A field clears only its own selection. */
export function clearRichSelection(owner?: string): void {
  if (!selection || (owner !== undefined && selection.owner !== owner)) return
  change(null)
}

export function subscribeRichSelection(listener: Listener): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
