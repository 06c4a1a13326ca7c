import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { saveJson } from './files/saved-json.ts'

export type UiLocale = 'de' | 'en'

/** English of what the program itself says: its menu, its dialogs and some of its errors. */
export const SHELL_ENGLISH: Readonly<Record<string, string>> = {
  'Über Radarez': 'About Radarez',
  'Nach Updates suchen …': 'Check for updates…',
  'Einstellungen …': 'Settings…',
  'Radarez ausblenden': 'Hide Radarez',
  'Andere ausblenden': 'Hide others',
  'Alle einblenden': 'Show all',
  'Radarez beenden': 'Quit Radarez',
  Zurück: 'Back',
  Vorwärts: 'Forward',
  'Schnell öffnen …': 'Quick open…',
  Start: 'Home',
  Vorlagen: 'Templates',
  'Meine Beiträge': 'My posts',
  Gestalten: 'Create',
  'Neu laden': 'Reload',
  'Browser schließen': 'Close browser',
  Bearbeiten: 'Edit',
  Rückgängig: 'Undo',
  Wiederholen: 'Redo',
  Ausschneiden: 'Cut',
  Kopieren: 'Copy',
  Einfügen: 'Paste',
  'Alles auswählen': 'Select all',
  Ansicht: 'View',
  Vergrößern: 'Zoom in',
  Verkleinern: 'Zoom out',
  Originalgröße: 'Actual size',
  Hilfe: 'Help',
  Datenschutz: 'Privacy',
  Nutzungsbedingungen: 'Terms of use',
  'Hilfe öffnen': 'Open help',
  Fenster: 'Window',
  Minimieren: 'Minimize',
  Zoomen: 'Zoom',
  'Alle nach vorne bringen': 'Bring all to front',
  'Vollbild umschalten': 'Toggle full screen',

  'Bearbeitung läuft': 'Processing your post',
  'Dein Beitrag wird noch verarbeitet.': 'Your post is still processing.',
  'Eine Slideshow oder ein Bild entsteht noch.': 'A slideshow or an image is still being made.',
  'Sobald alles fertig ist oder du es stoppst, kannst du die App schließen. Vielleicht gehört es zu einer anderen Marke.':
    'Once it is done or you stop it, you can close the app. It may belong to another brand.',
  'Sobald Speichern, Erstellen oder Exportieren abgeschlossen ist, kannst du die App schließen oder neu laden.':
    'You can close or reload the app once saving, creating, or exporting has finished.',
  Weiterarbeiten: 'Continue working',
  'Entwurf nicht gespeichert': 'Unsaved draft',
  'Dein Entwurf enthält ungespeicherte Änderungen.': 'Your draft has unsaved changes.',
  'Zum Entwurf zurückkehren oder ohne Speichern schließen?': 'Return to the draft or close without saving?',
  'Zum Entwurf zurückkehren oder ohne Speichern neu laden?': 'Return to the draft or reload without saving?',
  'Zurück zum Entwurf': 'Return to draft',
  'Ohne Speichern schließen': 'Close without saving',
  'Ohne Speichern neu laden': 'Reload without saving',
  'Veröffentlichung läuft': 'Publishing in progress',
  'Deine Veröffentlichung läuft noch.': 'Your post is still being published.',
  'Sie gehört zu einer anderen Marke. Wechsle dorthin, um sie zu sehen oder abzubrechen.':
    'It belongs to another brand. Switch to that brand to see or cancel it.',
  'Radarez bleibt geöffnet, bis die Plattform-Ergebnisse sicher gespeichert sind. Danach kannst du die App schließen.':
    'Radarez stays open until the platform results are saved. Then you can close the app.',
  'Weiter veröffentlichen': 'Continue publishing',

  'Nach Updates suchen': 'Check for updates',
  'Ein Update ist verfügbar.': 'An update is available.',
  'Radarez ist aktuell.': 'Radarez is up to date.',
  'Update-Status nicht verfügbar': 'Update status unavailable',
  'Version {version} ist verfügbar.': 'Version {version} is available.',
  'Du verwendest bereits die neueste konfigurierte Version ({version}).':
    'You’re on the latest version ({version}).',
  'Die erste öffentliche Version wird vorbereitet.': 'The first public release is coming soon.',
  'Für diese Installation ist noch kein Release-Manifest konfiguriert.':
    'No update manifest is configured for this installation.',
  'Die Update-Informationen konnten nicht sicher gelesen werden.': 'Couldn’t verify the update information.',
  'Release öffnen': 'Open release',
  Schließen: 'Close',

  'KI-Slideshow-Studio · Entdecken. Gestalten. Veröffentlichen.':
    'AI slideshow studio · Explore. Create. Publish.',
  '„{name}“ wurde nicht gespeichert.': '“{name}” wasn’t saved.',
  'Prüfe, ob dort genug Platz frei ist, und exportiere noch einmal.':
    'Check whether there is enough free space, and export once more.',
  'Start fehlgeschlagen': 'Couldn’t start',
  'Radarez kann in seinem Ordner nichts speichern: {path}':
    'Radarez can’t save anything in its folder: {path}',
  'Auf diesem Computer ist kein Speicherplatz mehr frei. Schaffe Platz und öffne Radarez dann wieder.':
    'This computer has no free space left. Make some room, then open Radarez again.',
  'Der Datenordner von Radarez ist nicht mehr an seinem Platz: {path}':
    'The data folder of Radarez is no longer in its place: {path}',
  'Ein anderes Programm benutzt den Port {port}, den Radarez braucht.':
    'Another program uses port {port}, which Radarez needs.',
  'Radarez ist auf diesem Computer schon geöffnet, vielleicht in einem anderen Benutzerkonto. Beende es dort.':
    'Radarez is already open on this computer, perhaps in another user account. Quit it there.',
  'Radarez speichern': 'Save Radarez',
  Sichern: 'Save',
  'Radarez startet noch. Versuche es gleich noch einmal.':
    'Radarez is still starting. Try again in a moment.',
  'Kontofenster ist keinem Profil zugeordnet.': 'The account window isn’t linked to a profile.',
  'Während einer Veröffentlichung kann das Kontofenster nicht geöffnet werden.':
    'The account window can’t be opened while a post is being published.',
  'Während einer Veröffentlichung kann das Postfach nicht geöffnet werden.':
    'The mailbox can’t be opened while a post is being published.',
  'Seite {path}': 'page {path}',
  'Plattform verarbeitet noch': 'platform still processing',
  'Hinweis „{text}“': 'notice “{text}”',
  'Anzeige „{text}“': 'shown “{text}”',
  'bestätigt: {list}': 'confirmed: {list}',
  ' Letzter Stand: {parts}.': ' Last state: {parts}.',
  'Dieser Beitrag kann nicht verknüpft werden.': "This post can't be linked.",
  'Gerade läuft eine Veröffentlichung oder Suche. Versuche es gleich noch einmal.':
    'A post or search is running right now. Try again in a moment.',
  'Dieser Kanal wartet nicht auf einen Nachweis.': "This channel isn't waiting for proof.",
  'Für diesen Kanal ist kein Konto gespeichert.': 'No account is saved for this channel.',
  'Schon von Hand gepostet?': 'Already posted by hand?',
  'Dieser Beitrag war im Kontofenster schon ausgefüllt.':
    'This post was already filled in, in the account’s window.',
  'Hast du ihn auf der Plattform schon gepostet? Dann sendet Radarez ihn nicht noch einmal.':
    'Have you posted it on the platform already? Then Radarez won’t send it again.',
  'Ja, schon gepostet': 'Yes, already posted',
  'Nein, jetzt senden': 'No, send it now',
  Abbrechen: 'Cancel',
}

let current: UiLocale = 'en'

function isUiLocale(value: unknown): value is UiLocale {
  return value === 'de' || value === 'en'
}

export function getLocale(): UiLocale {
  return current
}

export function setLocale(value: unknown): UiLocale {
  if (!isUiLocale(value)) throw new Error('Unsupported UI language.')
  current = value
  return current
}

/** The German text in the program's language, with its placeholders filled in. */
export function t(german: string, values: Readonly<Record<string, unknown>> = {}): string {
  const english = current === 'en' && Object.hasOwn(SHELL_ENGLISH, german) && SHELL_ENGLISH[german]
  const text = english || german
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : placeholder,
  )
}

const localeFile = (dataDir: string) => join(dataDir, 'ui-language.json')

/** What the user chose last, else the language of this installation. */
export function readSavedLocale(dataDir: string, installed: unknown): UiLocale {
  try {
    const { locale } = JSON.parse(readFileSync(localeFile(dataDir), 'utf8'))
    if (isUiLocale(locale)) return locale
  } catch {
    // Nothing was chosen yet.
  }
  return installed === 'de' ? 'de' : 'en'
}

export async function saveLocale(dataDir: string, locale: UiLocale): Promise<void> {
  await saveJson(localeFile(dataDir), { locale })
}
