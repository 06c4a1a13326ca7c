import { CHANNEL_CAPABILITIES } from '../../../src/models/publishing/channel-capabilities.ts'
import {
  accountBrowserOperations,
  identityFor,
  interpretDesktopEvent,
  neverSent,
  PAGE_NOT_LOADED,
  pageDiffers,
  pastedUrlNormalizer,
  postUrlValidator,
  SECURITY_CHECK,
  signInAfterSend,
  validateSlideshow,
  WRONG_ACCOUNT,
} from './account-browser.ts'
import { defineChannel, type ErrorEntry } from './contract.ts'

const capabilities = CHANNEL_CAPABILITIES.tiktok
const postUrl = postUrlValidator(capabilities)

const errors: readonly ErrorEntry[] = [
  ...neverSent,
  signInAfterSend,
  {
    code: 'hidden-post',
    kind: 'unknown',
    match: /angenommen; Sichtbarkeit: /i,
    message:
      'TikTok hat den Beitrag, zeigt ihn aber nicht allen. Ändere dort, wer ihn sehen darf, und verknüpfe ihn dann. Nicht erneut senden.',
  },
  {
    code: 'not-confirmed',
    kind: 'unknown',
    match:
      /keinen Abschluss gemeldet|Keine eindeutige neue Plattform-Bestätigung|Upload-Seite nach dem Senden verlassen|Upload-Seite wurde während der manuellen Soundauswahl verlassen|hat den Beitrag angenommen|Nicht erneut senden/i,
    message:
      'TikTok hat den Beitrag vielleicht angenommen, aber nicht bestätigt. Sieh in deinem Profil nach; nicht erneut senden.',
  },
  {
    code: 'security-check',
    kind: 'reconnect',
    match: SECURITY_CHECK,
    message:
      'TikTok möchte eine neue Anmeldung oder eine Sicherheitsprüfung. Verbinde das Konto neu und starte TikTok dann einzeln.',
  },
  {
    code: 'wrong-account',
    kind: 'reconnect',
    match: WRONG_ACCOUNT,
    message: 'Im TikTok-Fenster ist nicht das gewählte Konto angemeldet. Verbinde das richtige Konto neu.',
  },
  pageDiffers,
  {
    code: 'no-sound',
    kind: 'fix-content',
    match: /Sound|Musiktitel|Originalmusik|Musikauswahl/i,
    // Its window has a place for the sound only while the post is being prepared there.
    message:
      'TikTok hat keinen passenden Sound angeboten. Setze TikTok einzeln fort und wähle den Sound dann im TikTok-Fenster.',
  },
  {
    code: 'ai-switch',
    kind: 'fix-content',
    match: /KI-Schalter/i,
    message:
      'TikTok zeigt für dieses Konto keinen KI-Schalter. Es wurde nichts gesendet. Exportiere die Slides und poste sie in der TikTok-App.',
  },
  {
    // Its website takes photos since July 2026, from one account after another.
    code: 'no-photo-upload',
    kind: 'retry-safe',
    match: /keine eindeutige Foto-Dateiauswahl/i,
    message:
      'TikTok hat keinen Foto-Upload gezeigt; im Browser haben ihn noch nicht alle Konten. Es wurde nichts gesendet. Exportiere die Slides und poste sie in der TikTok-App.',
  },
  {
    code: 'caption-too-long',
    kind: 'fix-content',
    match: /nur \d+ Zeichen|Beschreibung muss/i,
    message: 'Die Beschreibung ist für TikTok zu lang. Kürze sie und bereite den Beitrag neu vor.',
  },
  {
    code: 'old-success',
    kind: 'retry-safe',
    match: /alte Erfolgsanzeige|alter Beitragslink/i,
    message:
      'Im TikTok-Fenster war noch eine alte Erfolgsmeldung offen. Es wurde nichts gesendet. Du kannst TikTok einzeln fortsetzen.',
  },
  {
    code: 'photos-not-taken',
    kind: 'retry-safe',
    match: /Mehrfachauswahl|nicht exakt die freigegebenen Bilder|Fotoauswahl|Slide-Anzahl|photo.count/i,
    message:
      'TikTok hat nicht alle Slides übernommen. Es wurde nichts gesendet. Du kannst TikTok einzeln fortsetzen.',
  },
  {
    code: 'caption-entry',
    kind: 'retry-safe',
    match: /Beschriftung stimmt nach/i,
    message:
      'Die Beschreibung ließ sich nicht sicher einfügen. Es wurde nichts gesendet. Du kannst TikTok einzeln fortsetzen.',
  },
  {
    code: 'page-load',
    kind: 'retry-safe',
    match: PAGE_NOT_LOADED,
    message:
      'TikTok ließ sich nicht laden. Es wurde nichts gesendet. Prüfe dein Internet und setze TikTok einzeln fort.',
  },
]

export const tiktok = defineChannel({
  id: 'tiktok',
  label: capabilities.label,
  transport: capabilities.transport,
  capabilities,
  ...accountBrowserOperations('tiktok'),
  identity: identityFor(capabilities),
  validate: (input) => validateSlideshow(capabilities, { format: 'photo', ...input }),
  postUrl,
  pastedUrl: pastedUrlNormalizer(capabilities, postUrl),
  interpretDesktopEvent,
  errors,
})
