import { FILE_REPLACED } from '../clients/load-patiently.ts'
import { showToast } from '../kit/toast-stack.ts'

/** A phone keeps its page while the computer gets a new version. What is pressed there then would end without a word. */
export function tellOfUpdates(): void {
  window.addEventListener(FILE_REPLACED, () =>
    showToast({
      id: 'updated',
      tone: 'warn',
      message: 'Radarez wurde aktualisiert. Lade die App neu, damit du weitermachen kannst.',
      duration: Number.POSITIVE_INFINITY,
      action: { label: 'App neu laden', onClick: () => location.reload() },
    }),
  )
}
