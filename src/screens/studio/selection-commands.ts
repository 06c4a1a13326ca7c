/*
 * Changes which elements of the open slide are selected or edited, by writing selectedId, multi
 * and editingId through the host. What is written to multi is either empty or holds at least two
 * ids, so a lone element lives in selectedId only. Toggling ends in selectMany, and stepping goes
 * through focusElement to select. The boolean answers tell whether there was anything to act on.
 */
import { cycleSelection, groupMembers, selectableIds } from '../../models/editor/slide-elements.ts'
import { type EditorCommands, PHONE_EDITOR } from './editor-state.ts'
import type { EditorHost, OpenDeck } from './open-deck.ts'

type SelectionCommands = Pick<
  EditorCommands,
  'select' | 'selectMany' | 'toggleSelect' | 'focusElement' | 'showTools' | 'startEditing' | 'stopEditing'
> & {
  selectAll(): boolean
  selectNext(step: 1 | -1): boolean
  deselect(): boolean
}

/** The element on the slide that takes the keyboard. */
export function elementOnSlide(id: string): HTMLElement | null {
  // Escaping keeps a quote or backslash in an id from breaking the selector.
  return document.querySelector(`[data-sel-id="${CSS.escape(id)}"]`)
}

export function createSelectionCommands(host: EditorHost, deck: OpenDeck): SelectionCommands {
  const commands: SelectionCommands = {
    select(id) {
      const { multi, editingId } = host.state()
      const members = groupMembers(deck.slide(), id)
      // Picking an element inside a multiple selection keeps the others selected; elsewhere its
      // group replaces them.
      const keepsMulti = id !== null && multi.length > 1 && multi.includes(id)
      host.update({
        selectedId: id,
        multi: keepsMulti ? multi : members.length > 1 ? members : [],
        editingId: editingId === id ? editingId : null,
        ...(id !== null && { tab: 'text' }),
      })
    },
    selectMany(ids) {
      const all = [...new Set(ids.flatMap((id) => groupMembers(deck.slide(), id)))]
      host.update({ selectedId: all.at(-1) ?? null, multi: all.length > 1 ? all : [], editingId: null })
    },
    toggleSelect(id) {
      const single = deck.selectedId()
      const multi = deck.multi()
      const before = multi.length > 0 ? multi : single ? [single] : []
      const group = groupMembers(deck.slide(), id)
      // A whole group joins or leaves: with a, b and c selected and b grouped with c, toggling b
      // passes on only a.
      commands.selectMany(
        before.includes(id)
          ? before.filter((other) => !group.includes(other))
          : [...before, ...group.filter((other) => !before.includes(other))],
      )
    },
    focusElement(id) {
      commands.select(id)
      commands.showTools()
      // Waits a frame so that the changed selection can be rendered before its element is looked
      // up.
      requestAnimationFrame(() => elementOnSlide(id)?.focus({ preventScroll: true }))
    },
    showTools() {
      if (matchMedia(PHONE_EDITOR).matches) host.update({ sheetOpen: true })
    },
    startEditing: (id, caretAt) =>
      host.update({ selectedId: id, multi: [], editingId: id, caretAt: caretAt ?? null, tab: 'text' }),
    stopEditing: () => host.update({ editingId: null }),

    selectAll() {
      const ids = selectableIds(deck.slide())
      if (ids.length > 0) host.update({ selectedId: ids.at(-1)!, multi: ids.length > 1 ? ids : [] })
      return ids.length > 0
    },
    selectNext(step) {
      const id = cycleSelection(selectableIds(deck.slide()), deck.selectedId(), step)
      if (!id) return false
      // Must come before focusElement, as select would keep a multi that holds the next id.
      host.update({ multi: [] })
      commands.focusElement(id)
      return true
    },
    deselect() {
      if (!deck.selectedId() && deck.multi().length === 0) return false
      host.update({ selectedId: null, multi: [], editingId: null })
      const focused = document.activeElement
      // Focus outside the slide's elements, as in a text field of the tools, stays where it is.
      if (focused instanceof HTMLElement && focused.closest('[data-sel-id]')) focused.blur()
      return true
    },
  }
  return commands
}
