import { HAS_SLEPT } from './asked-hours-ago.ts'
import type { ChannelRecord } from './publication-types.ts'

/** They are of an earlier computer, or were cleared away by somebody. */
export const PICTURES_GONE =
  'Die gespeicherten Bilder dieses Beitrags fehlen. Es wurde nichts gesendet. Öffne den Entwurf und veröffentliche ihn von dort.'

/** The desktop program sends one post after the other. */
export const ANOTHER_IS_SENT =
  'Gerade wird noch ein Beitrag gesendet. Bis die Plattform ihn bestätigt, kann es etwa drei Minuten dauern. Sende diesen danach.'

/** What the desktop program wrote down of its last posts can't be read. Its next start does without. */
export const OPEN_AGAIN =
  'Nichts gesendet: Die Notizen über deine letzten Beiträge sind beschädigt. Beende Radarez und öffne es wieder, dann kannst du den Beitrag senden.'

/** So the service refuses to touch Shorts until its next start, which puts that right. */
export const NOTES_UNREADABLE =
  'Die Notizen über deine YouTube-Kanäle und Shorts sind beschädigt. Beende Radarez und öffne es wieder.'

// Plain sentences for raw error texts. The first pattern that fits wins.

type Sentence = readonly [pattern: RegExp, sentence: string]

const firstFit = (sentences: readonly Sentence[], text: string): string | undefined =>
  sentences.find(([pattern]) => pattern.test(text))?.[1]

const blockReasons: readonly Sentence[] = [
  [
    /verification-required|captcha|security.?check/i,
    'Das Zielkonto konnte noch nicht bestätigt werden. Öffne den Kanal und schließe eine eventuell angezeigte Prüfung ab.',
  ],
  [
    /login-required|anmeld|not authenticated/i,
    'Bitte melde dich im gespeicherten Konto an und setze diesen Kanal danach fort.',
  ],
  [
    /mismatch|wrong.account|falsche.*konto/i,
    'Das geöffnete Konto passt nicht zum ausgewählten Kanal. Prüfe das Konto vor dem Fortsetzen.',
  ],
]

const instagramBlockReasons: readonly Sentence[] = [
  [
    /post-composer.*nicht.*verfügbar/i,
    'Das Instagram-Fenster zum Erstellen des Beitrags konnte nicht geöffnet werden. Es wurde nichts gesendet. Du kannst Instagram einzeln fortsetzen.',
  ],
  [
    /nächste.*schritt|next-step|composer|bearbeitungsschritt/i,
    'Instagram hat den nächsten Bearbeitungsschritt noch nicht freigegeben. Der Beitrag wurde nicht gesendet.',
  ],
]

/** Why a channel stopped before sending; empty for a channel in any other state. */
export function publicationBlockReason(state: ChannelRecord | null | undefined, channel: string): string {
  if (state?.status !== 'blocked') return ''
  const error = String(state.error ?? '')
  return (
    firstFit(blockReasons, error) ??
    (channel === 'instagram' ? firstFit(instagramBlockReasons, error) : undefined) ??
    'Dieser Kanal wurde vor dem Senden angehalten. Die gespeicherten Slides bleiben zum Fortsetzen bereit.'
  )
}

const knownIssues: readonly Sentence[] = [
  // What its owner has answered themselves.
  [/^von dir abgebrochen\./i, 'Von dir abgebrochen. Nichts wurde gesendet.'],
  [
    /^nicht gesendet: dieser beitrag wurde schon von hand/i,
    'Nicht gesendet: Dieser Beitrag wurde schon von Hand gepostet.',
  ],
  [/^dein mac hat inzwischen geschlafen/i, HAS_SLEPT],
  [/^gerade wird noch ein beitrag gesendet/i, ANOTHER_IS_SENT],
  [
    /ein zweiter versand wird nicht gestartet/i,
    'Gerade wird schon ein Beitrag veröffentlicht. Ein zweiter Versand wurde nicht gestartet.',
  ],
  [/^nichts gesendet: die notizen/i, OPEN_AGAIN],
  [/die notizen über deine youtube-kanäle/i, NOTES_UNREADABLE],
  [/^der lokale dienst antwortet nicht/i, 'Der lokale Dienst antwortet nicht.'],
  [
    /^öffne radarez auf deinem mac, um deine konten/i,
    'Öffne Radarez auf deinem Mac, um deine Konten zu sehen.',
  ],
  [/^öffne radarez auf deinem mac/i, 'Öffne Radarez auf deinem Mac, um den Auftrag zu starten.'],
  [
    /^radarez auf deinem mac ist gerade nicht erreichbar/i,
    'Radarez auf deinem Mac antwortet gerade nicht. Deine Arbeit ist gespeichert.',
  ],
  [/^der termin wurde nicht aufgehoben/i, 'Der Termin wurde nicht aufgehoben.'],
  [
    /tiktok hat den beitrag angenommen/i,
    'TikTok hat den Beitrag angenommen, aber die öffentliche Sichtbarkeit ist noch nicht bestätigt. Prüfe den bestehenden Beitrag über die Adresse in den Details; nicht erneut senden.',
  ],
  [
    /entwurf wurde geändert/i,
    'Der Entwurf wurde nach der Freigabe geändert. Die aktuelle Version braucht eine neue Vorschau.',
  ],
  [
    /401|unauthorized|incorrect api key|invalid.*(?:key|token)/i,
    'Die Anmeldung für diesen Schritt konnte nicht bestätigt werden. Prüfe das betroffene Konto; dein Entwurf bleibt gespeichert.',
  ],
  [
    /slide-anzahl|photo.count|vorschau.*bestätigt/i,
    'Die Plattform hat noch nicht alle Slides eindeutig bestätigt. Die gespeicherten Bilder bleiben für die Fortsetzung erhalten.',
  ],
  [
    /err_aborted|navigation|timed out|zeitüberschreitung|timeout|fetch|network/i,
    'Die Verbindung zur Plattform wurde unterbrochen. Der zuletzt gesicherte Stand bleibt erhalten.',
  ],
  [
    /login|anmeld|konto.*bestätigt|identität|captcha|sicherheitsprüfung/i,
    'Öffne das betroffene Konto und prüfe Anmeldung oder Sicherheitsabfrage. Danach kannst du den offenen Kanal fortsetzen.',
  ],
]

/** Whether there is a sentence for this very error, not only one that fits all. */
export const isKnownIssue = (message: string): boolean => firstFit(knownIssues, message) !== undefined

/** A plain sentence for a raw error text; empty for an empty one. */
export function publicationIssue(message: unknown): string {
  const text = String(message ?? '')
  if (!text) return ''
  return (
    firstFit(knownIssues, text) ??
    'Dieser Schritt konnte nicht abgeschlossen werden. Prüfe den Kanalstatus und die technischen Details.'
  )
}
