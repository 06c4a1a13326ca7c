import type { MenuItemConstructorOptions } from 'electron'
import type { AppCommand } from '../../src/models/bridge/desktop-bridge.ts'
import { RAIL_PAGES } from '../../src/models/navigation/app-pages.ts'
import { t } from '../ui-locale.ts'
import type { AppCommands } from './app-commands.ts'

interface MenuActions extends AppCommands {
  checkForUpdates(): void
}

const separator: MenuItemConstructorOptions = { type: 'separator' }

/** The keys of a page are the same as on the interface's own keyboard: its place on the rail. */
function pageKey(command: AppCommand): string | undefined {
  const place = RAIL_PAGES.findIndex(({ page }) => page === command) + 1
  return place > 0 ? `Cmd+${place}` : undefined
}

/** The menu bar, in the program's language. */
export function menuTemplate(actions: MenuActions): MenuItemConstructorOptions[] {
  const command = (label: string, name: AppCommand, accelerator?: string): MenuItemConstructorOptions => ({
    label: t(label),
    accelerator,
    click: () => actions.send(name),
  })
  const page = (label: string, name: AppCommand) => command(label, name, pageKey(name))
  const system = (
    label: string,
    role: NonNullable<MenuItemConstructorOptions['role']>,
  ): MenuItemConstructorOptions => ({ label: t(label), role })
  const action = (label: string, click: () => void, accelerator?: string): MenuItemConstructorOptions => ({
    label: t(label),
    accelerator,
    click: () => click(),
  })

  return [
    {
      label: 'Radarez',
      submenu: [
        system('Über Radarez', 'about'),
        separator,
        action('Nach Updates suchen …', actions.checkForUpdates),
        command('Einstellungen …', 'settings', 'Cmd+,'),
        separator,
        system('Radarez ausblenden', 'hide'),
        system('Andere ausblenden', 'hideOthers'),
        system('Alle einblenden', 'unhide'),
        separator,
        system('Radarez beenden', 'quit'),
      ],
    },
    {
      label: 'Navigation',
      submenu: [
        command('Zurück', 'history-back', 'Cmd+['),
        command('Vorwärts', 'history-forward', 'Cmd+]'),
        separator,
        command('Schnell öffnen …', 'quick-open', 'Cmd+K'),
        separator,
        page('Start', 'workspace'),
        page('Vorlagen', 'discover'),
        page('Meine Beiträge', 'library'),
        page('Gestalten', 'studio'),
      ],
    },
    {
      label: 'Browser',
      submenu: [
        action('Zurück', actions.goBack),
        action('Vorwärts', actions.goForward),
        action('Neu laden', actions.reload, 'Cmd+R'),
        separator,
        action('Browser schließen', actions.closeBrowser),
      ],
    },
    {
      label: t('Bearbeiten'),
      submenu: [
        action('Rückgängig', actions.undo, 'Cmd+Z'),
        action('Wiederholen', actions.redo, 'Cmd+Shift+Z'),
        system('Ausschneiden', 'cut'),
        system('Kopieren', 'copy'),
        system('Einfügen', 'paste'),
        system('Alles auswählen', 'selectAll'),
      ],
    },
    {
      label: t('Ansicht'),
      submenu: [
        system('Vergrößern', 'zoomIn'),
        system('Verkleinern', 'zoomOut'),
        system('Originalgröße', 'resetZoom'),
      ],
    },
    {
      label: t('Hilfe'),
      submenu: [
        command('Datenschutz', 'privacy'),
        command('Nutzungsbedingungen', 'terms'),
        command('Hilfe öffnen', 'help'),
      ],
    },
    {
      label: t('Fenster'),
      submenu: [
        system('Minimieren', 'minimize'),
        system('Zoomen', 'zoom'),
        system('Alle nach vorne bringen', 'front'),
        system('Vollbild umschalten', 'togglefullscreen'),
      ],
    },
  ]
}
