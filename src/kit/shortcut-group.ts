/** Texts are German sources; keys are shown as they stand, except named ones. */
export interface ShortcutGroup {
  title: string
  shortcuts: readonly (readonly [action: string, keys: readonly string[]])[]
}
