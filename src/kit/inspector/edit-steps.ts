/** How a control takes part in undo. A click becomes a step of its own, a drag one step as a whole. */
export interface EditSteps {
  /** Called right before a single change. */
  seal?: () => void
  /** Brackets a change that goes on for a while. */
  gesture?: {
    begin: () => void
    end: () => void
    /** After Escape, once the old value is back. */
    cancel?: () => void
  }
}
