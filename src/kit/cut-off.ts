import { showToast } from './toast-stack.ts'

/** For whoever pastes more than a text takes. */
export function tellCutOff(most: number): void {
  showToast({
    id: 'cut-off-paste',
    tone: 'warn',
    message: 'Hier passen nur {count} Zeichen hinein. Das Ende deines Texts fehlt.',
    values: { count: most },
  })
}
