import type { MessageBoxOptions } from 'electron'
import type { EditorState } from '../../src/models/bridge/desktop-bridge.ts'
import { t } from '../ui-locale.ts'

interface Refusable {
  preventDefault(): void
}

type ShowDialog = (options: MessageBoxOptions) => Promise<number>

interface EditorGuardOptions {
  showDialog: ShowDialog
  isPublishing(): boolean
  isDiskFull?(): boolean
}

export interface EditorGuard {
  state(): EditorState
  setState(state: EditorState): EditorState
  isClean(): boolean
  /** Whether the service sends something that would end with the program. */
  isSending(): boolean
  /** The interface has crashed for good. It has nothing left to lose, and never tells when something has ended. */
  forgetPage(): void
  /** Whether the service was still sending something when that happened. */
  leavesSending(): boolean
  /** Without the service, nothing that keeps the editor busy comes to an end, so it keeps nobody any more. */
  setStranded(stranded: boolean): void
  /** Whether what the editor holds may be thrown away. */
  confirmDiscard(action?: 'close' | 'reload'): Promise<boolean>
  /** Refuses the request while there is something to lose, and repeats it once the user agrees. */
  guard(event: Refusable, repeat: () => void): void
}

/** The interface saves what was typed within a second. Nobody has to decide about words that are safe by then. */
const SAVING_MS = 1500

export function createEditorGuard({
  showDialog,
  isPublishing,
  isDiskFull = () => false,
}: EditorGuardOptions): EditorGuard {
  const clean: EditorState = { dirty: false, busy: false }
  let state = clean
  let isAsking = false
  let isStranded = false
  let isLeftSending = false
  let tellClean = () => {}

  const isBusy = () => state.busy && !isStranded
  /** The service ends with the program, and with it what it draws. A reload ends nothing. */
  const isBusyElsewhere = () => state.elsewhere === true && !isStranded
  const isSending = () => Boolean(state.sends?.length) && !isStranded
  const isClean = () => !state.dirty && !state.busy
  const losesKept = () => state.kept === true && isDiskFull()
  /** The program refuses to close for it, and says so. */
  const holdsUp = (action: 'close' | 'reload') => action === 'close' && (isPublishing() || isSending())
  const isFree = (action: 'close' | 'reload') =>
    isClean() && !(action === 'close' && (isBusyElsewhere() || losesKept()))

  function saved(): Promise<void> {
    if (!state.dirty || isStranded) return Promise.resolve()
    return new Promise((resolve) => {
      tellClean = resolve
      setTimeout(resolve, SAVING_MS)
    })
  }

  async function ask(action: 'close' | 'reload'): Promise<boolean> {
    await saved()
    if (isFree(action) || holdsUp(action)) return true
    if (isBusy()) {
      await showDialog(busyNotice())
      return false
    }
    if (action === 'close' && isBusyElsewhere()) {
      await showDialog(creationNotice())
      return false
    }
    const answer = await showDialog(unsavedWarning(action))
    // Much can have happened while the question stood there.
    if (answer !== 1 || isBusy()) return false
    if (isPublishing() || holdsUp(action)) return holdsUp(action)
    state = { ...state, ...clean, kept: undefined }
    return true
  }

  async function confirmDiscard(action: 'close' | 'reload' = 'close'): Promise<boolean> {
    if (isFree(action)) return true
    if (isAsking) return false
    isAsking = true
    try {
      return await ask(action)
    } finally {
      isAsking = false
    }
  }

  return {
    state: () => ({ ...state }),
    setState(next) {
      isLeftSending = false
      state = { ...next }
      if (isClean()) tellClean()
      return { ...next }
    },
    isClean,
    isSending,
    forgetPage() {
      isLeftSending = isSending()
      state = clean
      tellClean()
    },
    leavesSending: () => isLeftSending,
    setStranded(stranded) {
      isStranded = stranded
    },
    confirmDiscard,
    guard(event, repeat) {
      if (isPublishing() || isSending() || isFree('close')) return
      event.preventDefault()
      confirmDiscard('close').then(
        (allowed) => {
          if (allowed) repeat()
        },
        () => {
          // The question could not be shown; the next request asks again.
        },
      )
    },
  }
}

/** Keeps the program open while something is being published. */
export function createPublicationShutdownGuard({
  isActive,
  notify,
}: {
  isActive(): boolean
  notify(): Promise<unknown>
}): (event: Refusable) => void {
  let isShowing = false
  return (event) => {
    if (!isActive()) return
    event.preventDefault()
    if (isShowing) return
    isShowing = true
    notify()
      .catch(() => {})
      .finally(() => {
        isShowing = false
      })
  }
}

function busyNotice(): MessageBoxOptions {
  return {
    type: 'info',
    title: t('Bearbeitung läuft'),
    message: t('Dein Beitrag wird noch verarbeitet.'),
    detail: t(
      'Sobald Speichern, Erstellen oder Exportieren abgeschlossen ist, kannst du die App schließen oder neu laden.',
    ),
    buttons: [t('Weiterarbeiten')],
    noLink: true,
  }
}

function creationNotice(): MessageBoxOptions {
  return {
    ...busyNotice(),
    message: t('Eine Slideshow oder ein Bild entsteht noch.'),
    detail: t(
      'Sobald alles fertig ist oder du es stoppst, kannst du die App schließen. Vielleicht gehört es zu einer anderen Marke.',
    ),
  }
}

function unsavedWarning(action: 'close' | 'reload'): MessageBoxOptions {
  const closes = action === 'close'
  return {
    type: 'warning',
    title: t('Entwurf nicht gespeichert'),
    message: t('Dein Entwurf enthält ungespeicherte Änderungen.'),
    detail: closes
      ? t('Zum Entwurf zurückkehren oder ohne Speichern schließen?')
      : t('Zum Entwurf zurückkehren oder ohne Speichern neu laden?'),
    buttons: [
      t('Zurück zum Entwurf'),
      closes ? t('Ohne Speichern schließen') : t('Ohne Speichern neu laden'),
    ],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  }
}

/** `isElsewhere`: nothing that is open shows the post. */
export function publishingNotice(isElsewhere: boolean): MessageBoxOptions {
  const detail = t(
    'Radarez bleibt geöffnet, bis die Plattform-Ergebnisse sicher gespeichert sind. Danach kannst du die App schließen.',
  )
  const where = t('Sie gehört zu einer anderen Marke. Wechsle dorthin, um sie zu sehen oder abzubrechen.')
  return {
    type: 'info',
    title: t('Veröffentlichung läuft'),
    message: t('Deine Veröffentlichung läuft noch.'),
    detail: isElsewhere ? `${detail}\n\n${where}` : detail,
    buttons: [t('Weiter veröffentlichen')],
    noLink: true,
  }
}
