import type { ApiChannel } from '../../clients/api-channels-client.ts'

interface ApiChannelTexts {
  name: string
  /** What the user brings along. */
  needs: string
  portal: string
  /** Those that name the redirect address show it. */
  steps: readonly string[]
  note: string
  /** Names of the two keys of a developer app. */
  keys?: readonly [id: string, secret: string]
}

export const API_CHANNELS: Readonly<Record<ApiChannel, ApiChannelTexts>> = {
  bluesky: {
    name: 'Bluesky',
    needs: 'Handle und App-Passwort',
    portal: 'App-Passwörter öffnen',
    steps: [
      'Öffne in Bluesky „Einstellungen › Datenschutz und Sicherheit › App-Passwörter“ und lege ein neues App-Passwort an.',
      'Gib hier deinen Handle und das App-Passwort ein. Dein normales Passwort brauchst du nicht.',
    ],
    note: 'Das App-Passwort liegt nur im macOS-Schlüsselbund. Du kannst es in Bluesky jederzeit widerrufen.',
  },
  pinterest: {
    name: 'Pinterest',
    needs: 'Eigene Entwickler-App',
    portal: 'Pinterest-Apps öffnen',
    steps: [
      'Lege bei Pinterest eine eigene Entwickler-App an.',
      'Trage bei der App genau diese Redirect-URI ein:',
      'Kopiere App-ID und App-Secret hierher und klicke auf „Verbinden“. Dann meldest du dich bei Pinterest an und erlaubst den Zugriff.',
    ],
    note: 'Mit dem Trial-Zugang sieht nur du die Pins. Für öffentliche Pins braucht deine App den Standard-Zugang von Pinterest.',
    keys: ['App-ID', 'App-Secret'],
  },
  linkedin: {
    name: 'LinkedIn',
    needs: 'Eigene Entwickler-App',
    portal: 'LinkedIn-Apps öffnen',
    steps: [
      'Lege bei LinkedIn eine eigene App an. LinkedIn verlangt dafür eine Unternehmensseite.',
      'Füge unter „Products“ „Share on LinkedIn“ und „Sign In with LinkedIn using OpenID Connect“ hinzu.',
      'Trage unter „Auth“ genau diese Redirect-URL ein:',
      'Kopiere Client-ID und Client-Secret hierher und klicke auf „Verbinden“.',
    ],
    note: 'Die LinkedIn-Anmeldung hält 60 Tage. Danach verbindest du LinkedIn neu.',
    keys: ['Client-ID', 'Client-Secret'],
  },
}

export const SCOPE_LABELS: Readonly<Record<string, string>> = {
  'boards:read': 'Boards sehen',
  'boards:write': 'Pins auf Boards legen',
  'pins:read': 'Pins sehen',
  'pins:write': 'Pins erstellen',
  'user_accounts:read': 'Konto prüfen',
  openid: 'Konto prüfen',
  profile: 'Name und Bild',
  w_member_social: 'Beiträge erstellen',
}
