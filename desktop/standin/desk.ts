import type { MenuItem } from './menu.ts'

export interface DialogAnswer {
  response: number
  checkboxChecked?: boolean
}

interface ShownDialog {
  type?: string
  message: string
  detail?: string
  buttons: string[]
}

/** What a page asks with `alert`, `confirm` or `prompt`. It waits for the answer. */
interface ShownPageDialog {
  type: 'alert' | 'confirm' | 'prompt'
  message: string
  /** Address of the page. */
  page: string
  answer(accept: boolean, text?: string): void
}

/** The person at the desk: answers dialogs, clicks menu items, chooses where downloads go. For tests only. */
export const desk = {
  dialogs: [] as ShownDialog[],
  answers: [] as DialogAnswer[],
  pageDialogs: [] as ShownPageDialog[],
  /** Addresses that were opened in the default browser. */
  openedAddresses: [] as string[],
  menu: null as { items: MenuItem[] } | null,
  aboutPanel: {} as Record<string, unknown>,
  /** Where the next download goes; `null` cancels the save dialog. */
  savePath: null as string | null,
  powerSaveBlocks: new Map<number, 'prevent-app-suspension' | 'prevent-display-sleep'>(),
  /** Turns to another program: no window has the keyboard until one is focused again. */
  leave: () => {},
  /** Opens the computer again after it slept. */
  wakeUp: () => {},
  /** The program's own end. */
  quit: () => {},

  /** Clicks a menu item by its labels, from the menu bar down. */
  clickMenu(...labels: string[]): void {
    let items = desk.menu?.items ?? []
    let found: MenuItem | undefined
    for (const label of labels) {
      found = items.find((item) => item.label === label)
      if (!found)
        throw new Error(`No menu item "${label}"; there are: ${items.map((item) => item.label).join(', ')}`)
      items = found.submenu?.items ?? []
    }
    if (found?.enabled === false) throw new Error(`The menu item "${found.label}" is disabled.`)
    found?.click()
  },

  showDialog(shown: ShownDialog, defaultAnswer: number): DialogAnswer {
    desk.dialogs.push(shown)
    return desk.answers.shift() ?? { response: defaultAnswer }
  },
}
