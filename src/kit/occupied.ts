import { pageWorks } from '../clients/page-work.ts'
import { isModalOpen } from './modal-stack.ts'
import { isTextEntry, isWritingToAssistant } from './text-entry.ts'

const PAUSE_MS = 2000

const isWritingElsewhere = () => isTextEntry(document.activeElement) && !isWritingToAssistant()

/**
 * Whoever has opened a dialog, or writes anywhere but to the assistant, is not called away by what is finished
 * meanwhile: the next letters would land in what opens.
 */
export const isOccupied = (): boolean => isModalOpen() || isWritingElsewhere()

/** What somebody asked for opens all the same, as soon as they pause. */
export function pauseInWriting(): Promise<void> {
  if (!isWritingElsewhere()) return Promise.resolve()
  return new Promise((resolve) => {
    const end = () => {
      window.removeEventListener('keydown', typed, true)
      resolve()
    }
    let pause = setTimeout(end, PAUSE_MS)
    const typed = () => {
      clearTimeout(pause)
      pause = setTimeout(end, PAUSE_MS)
    }
    window.addEventListener('keydown', typed, true)
  })
}

/**
 * Whether what somebody asked for earlier may lead elsewhere, once they pause. A dialog that is sending would stop for a
 * question that nobody expects.
 */
export async function mayLeadOn(): Promise<boolean> {
  await pauseInWriting()
  return !(isModalOpen() && pageWorks())
}
