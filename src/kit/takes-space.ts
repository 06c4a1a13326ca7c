import { isReachedByKeyboard } from './floating/lost-focus.ts'

const OWN_KEYS =
  'input:not([type="range"]), textarea, select, [contenteditable], [role="menu"], [role="listbox"], [role="dialog"]'
const BUTTONS = 'button, summary, a, [role="button"]'

/**
 * Whether the space bar is for what has the focus, rather than to play a film or to move the view. It presses buttons
 * that were reached by keyboard; whoever has clicked one means the film or the view.
 */
export const takesSpace = (target: EventTarget | null): boolean =>
  target instanceof Element &&
  (target.closest(OWN_KEYS) !== null || (target.matches(BUTTONS) && isReachedByKeyboard(target)))
