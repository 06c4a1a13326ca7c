import type { AccountPlatform } from '../../../src/models/bridge/account-types.ts'
import { ACCOUNT_ORIGINS } from '../../accounts/account-platforms.ts'
import type { UploadKind } from '../publisher-settings.ts'

// Addresses, elements and labels of the platforms' composers. The pages belong to others and change without notice:
// whatever has to follow them stands in this folder.

/** Where a post begins. */
export const URLS: Readonly<Record<AccountPlatform, string>> = {
  tiktok: `${ACCOUNT_ORIGINS.tiktok}/tiktokstudio/upload?lang=en&tab=photo`,
  instagram: `${ACCOUNT_ORIGINS.instagram}/`,
}

/** Caption fields. */
export const FIELD: Readonly<Record<AccountPlatform, string>> = {
  tiktok: [
    '[data-e2e="caption_container"] [contenteditable="true"]',
    '[contenteditable="true"]',
    'textarea[placeholder*="caption" i]',
  ].join(', '),
  instagram: [
    '[role="dialog"] [contenteditable="true"][role="textbox"]',
    '[role="dialog"] textarea[aria-label*="caption" i]',
    '[role="dialog"] textarea[placeholder*="Beschriftung" i]',
  ].join(', '),
}

/** TikTok's title field. */
export const TITLE = [
  '[data-e2e="caption_container"] input[type="text"]',
  'input[placeholder*="title" i]',
  'input[placeholder*="Titel"]',
].join(', ')

const accepting = (...kinds: string[]) =>
  kinds.map((kind) => `input[type="file"][accept*="${kind}" i]`).join(', ')

/** Takes the files of a post. Instagram's start page has others, as for a story, so its dialog's comes first. */
export function pickerFor(platform: AccountPlatform, kind: UploadKind): string {
  const pickers = kind === 'video' ? accepting('video', '.mp4') : accepting('image', '.png', '.jpg', '.jpeg')
  if (platform !== 'instagram') return pickers
  const own = `[role="dialog"] :is(${pickers})`
  return `${own}, body:not(:has(${own})) :is(${pickers})`
}

export const SOUND_SEARCH = [
  ...['placeholder', 'aria-label'].flatMap((name) =>
    ['sound', 'music', 'musik'].map((word) => `input[${name}*="${word}" i]`),
  ),
  '[role="dialog"] input[placeholder*="search" i]',
  '[role="dialog"] input[placeholder*="suche" i]',
  '[role="dialog"] input[type="search"]',
].join(', ')

/** A control matches when its text or accessible label is exactly one of these. */
export const LABELS = {
  newPost: ['Post', 'Beitrag'],
  next: ['Next', 'Weiter'],
  shareSection: [
    ...['Share to', 'Also share to', 'Also post to'],
    ...['auf', 'in'].flatMap((place) => [`Teilen ${place}`, `Auch teilen ${place}`, `Auch posten ${place}`]),
  ],
  submit: { tiktok: ['Post', 'Posten', 'Veröffentlichen'], instagram: ['Share', 'Teilen'] },
  seen: ['Got it', 'Verstanden'],
  addSound: ['Add sound', 'Sound hinzufügen', 'Musik hinzufügen', 'Add music'],
  replaceSound: ['Replace', 'Ersetzen'],
} as const

/** The sound picker's own lists. */
export const RECOMMENDED_TABS = [
  'For You',
  'For you',
  'Für dich',
  'Recommended',
  'Empfohlen',
  'Commercial sounds',
  'Kommerzielle Sounds',
  'Commercial music',
  'Trending',
  'Beliebt',
]

/** The lists that the account itself has made. */
export const OWN_TABS = [
  ['recent', ['Recent', 'Zuletzt verwendet', 'Kürzlich', 'Zuletzt']],
  ['favorites', ['Favorites', 'Favoriten']],
] as const
