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

const capabilities = CHANNEL_CAPABILITIES.instagram
const postUrl = postUrlValidator(capabilities)

const errors: readonly ErrorEntry[] = [
  ...neverSent,
  signInAfterSend,
  {
    code: 'not-confirmed',
    kind: 'unknown',
    match:
      /Keine eindeutige neue Plattform-Bestätigung|Veröffentlichungs-Button ist nicht eindeutig verfügbar|Nicht erneut senden|nicht erneut posten/i,
    message:
      'Instagram hat den Beitrag vielleicht angenommen, aber nicht bestätigt. Sieh in deinem Profil nach; nicht erneut senden.',
  },
  {
    code: 'security-check',
    kind: 'reconnect',
    match: SECURITY_CHECK,
    message:
      'Instagram möchte eine neue Anmeldung oder eine Sicherheitsprüfung. Verbinde das Konto neu und setze Instagram dann einzeln fort.',
  },
  {
    code: 'wrong-account',
    kind: 'reconnect',
    match: WRONG_ACCOUNT,
    message: 'Im Instagram-Fenster ist nicht das gewählte Konto angemeldet. Verbinde das richtige Konto neu.',
  },
  pageDiffers,
  {
    code: 'caption-too-long',
    kind: 'fix-content',
    match: /Beschreibung mit Musiknachweis ist zu lang|nur \d+ Zeichen|Beschreibung muss/i,
    message: 'Die Beschreibung ist für Instagram zu lang. Kürze sie und bereite den Beitrag neu vor.',
  },
  {
    code: 'too-many-hashtags',
    kind: 'fix-content',
    match: /Höchstens \d+ Hashtags/,
    message:
      'Instagram nimmt höchstens 5 Hashtags. Es wurde nichts gesendet. Öffne den Entwurf, streiche einige und veröffentliche ihn dort neu auf Instagram.',
  },
  {
    code: 'no-music',
    kind: 'fix-content',
    match: /Instagram-Musik|Musikauswahl|Musiktitel/i,
    message: 'Instagram hat keine passende Musik angeboten. Wähle einen Titel oder poste ohne Musik.',
  },
  {
    code: 'ai-switch',
    kind: 'fix-content',
    match: /KI-Schalter/i,
    message:
      'Instagram zeigt für dieses Konto keinen KI-Schalter. Es wurde nichts gesendet. Exportiere die Slides und poste sie in der Instagram-App.',
  },
  {
    code: 'facebook',
    kind: 'retry-safe',
    match: /Facebook-Zusatzkanal/i,
    message:
      'Instagram hat nicht gezeigt, ob der Beitrag auch auf Facebook erscheint. Es wurde nichts gesendet. Exportiere die Slides und poste sie in der Instagram-App.',
  },
  {
    code: 'format',
    kind: 'retry-safe',
    match: /Hochformat 4:5|quadratischem Zuschnitt|Format und Bildinhalt|Originalausrichtung|4:5-Bilder/i,
    message:
      'Instagram hat das 4:5-Format nicht sicher angeboten. Es wurde nichts gesendet. Du kannst Instagram einzeln fortsetzen.',
  },
  {
    // Its website takes fewer than its app.
    code: 'slides-left-out',
    kind: 'retry-safe',
    match: /Nicht alle Instagram-Slides/i,
    message:
      'Instagram hat nicht alle Slides angenommen; im Browser sind es oft höchstens 10. Es wurde nichts gesendet. Exportiere die Slides und poste sie in der Instagram-App, oder kürze die Slideshow.',
  },
  {
    code: 'slides',
    kind: 'retry-safe',
    match: /mehr Slides als freigegeben|nicht exakt die freigegebenen Bilder/i,
    message: 'Instagram hat nicht genau die freigegebenen Slides übernommen. Es wurde nichts gesendet.',
  },
  {
    code: 'reel-not-ready',
    kind: 'retry-safe',
    match: /Reel benötigt|Reel wurde innerhalb|Reel-Vorschau/i,
    message:
      'Das Reel-Video war nicht bereit. Es wurde nichts gesendet. Du kannst Instagram einzeln fortsetzen.',
  },
  {
    code: 'not-opened',
    kind: 'retry-safe',
    match: /Composer lässt sich nicht eindeutig öffnen|Post-Composer/i,
    message:
      'Instagram hat kein Fenster für neue Beiträge gezeigt. Es wurde nichts gesendet. Stelle Instagram auf Deutsch oder Englisch, falls es eine andere Sprache zeigt, und setze Instagram dann einzeln fort.',
  },
  {
    code: 'composer',
    kind: 'retry-safe',
    match: /Composer hat den Beschreibungsschritt|nächste Instagram-Schritt|next-step|Bearbeitungsschritt/i,
    message:
      'Instagram hat den nächsten Schritt nicht freigegeben. Es wurde nichts gesendet. Du kannst Instagram einzeln fortsetzen.',
  },
  {
    code: 'caption-entry',
    kind: 'retry-safe',
    match: /Beschriftung stimmt nach/i,
    message:
      'Die Beschreibung ließ sich nicht sicher einfügen. Es wurde nichts gesendet. Du kannst Instagram einzeln fortsetzen.',
  },
  {
    code: 'page-load',
    kind: 'retry-safe',
    match: PAGE_NOT_LOADED,
    message:
      'Instagram ließ sich nicht laden. Es wurde nichts gesendet. Prüfe dein Internet und setze Instagram einzeln fort.',
  },
]

export const instagram = defineChannel({
  id: 'instagram',
  label: capabilities.label,
  transport: capabilities.transport,
  capabilities,
  ...accountBrowserOperations('instagram'),
  identity: identityFor(capabilities),
  validate: (input) => validateSlideshow(capabilities, { format: 'carousel', ...input }),
  postUrl,
  pastedUrl: pastedUrlNormalizer(capabilities, postUrl),
  interpretDesktopEvent,
  errors,
})
