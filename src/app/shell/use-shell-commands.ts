import { useEffect, useEffectEvent } from 'react'
import { desktopBridge, runsInDesktop } from '../../clients/desktop-bridge.ts'
import { finishTyping } from '../../kit/finish-typing.ts'
import { isModalOpen } from '../../kit/modal-stack.ts'
import { isPageId } from '../../models/navigation/app-pages.ts'
import type { AppController } from '../controller/app-types.ts'
import { isEditable, takeStep } from '../navigation/take-step.ts'
import { keyCommand } from './key-command.ts'

interface ShellActions {
  toggleRail: () => void
  openSearch: () => void
  /** Escape. */
  dismiss: () => void
  editor: boolean
}

/** One road for the keyboard and for the commands of the desktop program's menu. */
export function useShellCommands(app: AppController, actions: ShellActions): void {
  const runCommand = useEffectEvent((command: string) => {
    if (command === 'history-back' || command === 'history-forward') {
      if (!isEditable(document.activeElement)) takeStep(command === 'history-back' ? 'back' : 'forward')
      return
    }
    if (isModalOpen()) return
    switch (command) {
      case 'toggle-rail':
        return actions.toggleRail()
      case 'quick-open':
        return actions.openSearch()
      case 'settings':
        return app.commands.openSettings()
      case 'about':
      case 'privacy':
      case 'terms':
      case 'help':
        return app.commands.openSettings(command)
      default:
        if (!isPageId(command) && command !== 'automations') return
        // Whoever calls a page by keyboard goes on there, from the assistant's field, too.
        finishTyping()
        app.commands.changePage(command)
    }
  })
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'Escape') return actions.dismiss()
    const command = keyCommand(event)
    if (!command || isModalOpen()) return
    event.preventDefault()
    runCommand(command)
  })
  const isEditor = useEffectEvent(() => actions.editor)

  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKey(event)
    window.addEventListener('keydown', listener)
    const endCommands = desktopBridge()?.onAppCommand?.((command) => runCommand(command))
    // A browser steps through its history by itself, and the desktop menu owns the keys.
    let endInput: (() => void) | undefined
    let isOver = false
    if (runsInDesktop()) {
      import('../navigation/history-input.ts').then(
        ({ installHistoryInput }) => {
          if (!isOver) endInput = installHistoryInput({ keys: false, swipeBlocked: () => isEditor() })
        },
        () => {
          // The menu and the page's own buttons still lead back.
        },
      )
    }
    return () => {
      window.removeEventListener('keydown', listener)
      endCommands?.()
      isOver = true
      endInput?.()
    }
  }, [])
}
