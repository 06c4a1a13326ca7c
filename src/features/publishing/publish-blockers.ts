import { measureCaption } from '../../models/publishing/caption-length.ts'
import { CHANNEL_CAPABILITIES, platformName } from '../../models/publishing/channel-capabilities.ts'
import type { DesignAutofix, DesignBlocker, OpenSlideFix } from '../../models/publishing/design-blockers.ts'
import {
  BAIT_RULE,
  hasEngagementBait,
  isPostTitle,
  TITLE_RULE,
} from '../../models/publishing/post-text-rules.ts'
import {
  CAPTION_MIN_LENGTH,
  TITLE_MAX_LENGTH,
  TITLE_MIN_LENGTH,
} from '../../models/publishing/publication-copy.ts'
import {
  PUBLICATION_MAX_INSTAGRAM_SLIDES,
  PUBLICATION_MAX_SLIDES,
  PUBLICATION_MIN_SLIDES,
} from '../../models/publishing/publication-limits.ts'
import type { StatusState } from '../../models/status/status-types.ts'
import type { TextValues } from './channel-validation.ts'

// What still stands between a draft and its publication, in the order in which a person works through the panel.
// The panel's own gate decides; this says why.

export type PublishFix =
  | {
      kind:
        | 'focus-title'
        | 'focus-hashtags'
        | 'focus-channels'
        | 'focus-further'
        | 'focus-confirm'
        | 'reload-status'
        | 'open-music'
        | 'open-film'
        | 'edit'
        | 'leave-picture'
        | 'write-copy'
        | 'open-blocker'
    }
  | { kind: 'open-caption'; tab: 'instagram' | 'tiktok' }
  | { kind: 'connect'; channel: string }
  | { kind: 'signin'; channel: string; profileId: string }
  /** With `lasts`, for the next slideshows, too. */
  | { kind: 'deselect'; channel: string; lasts?: boolean }
  | OpenSlideFix
  | DesignAutofix

export interface ChecklistRow {
  id: string
  label: string
  values: TextValues
  tone: 'blocker' | 'waiting' | 'warning'
  fix: PublishFix | null
  /** Another way to settle it. */
  secondary?: PublishFix | null
  /** Where the usual word for it would be wrong. */
  fixLabel?: string
}

/** What the checklist shows: its own rows and the one of the design check. */
export type ChecklistItem = ChecklistRow | DesignBlocker

/** How a channel's account stands, as its row shows it. */
export interface AccountProjection {
  chip?: { state: StatusState; label: string }
  action?: 'connect' | 'signin'
  line?: string
  blocking?: boolean
  checking?: boolean
  /** Why nobody knows how the account stands. */
  problem?: string
  profileId?: string
}

export type AccountBlockerState =
  'ready' | 'checking' | 'unknown' | 'disconnected' | 'select' | 'wrong-account' | 'verify' | 'signin'

export function accountBlockerState(account: AccountProjection | null | undefined): AccountBlockerState {
  if (!account) return 'ready'
  if (account.checking) return 'checking'
  if (!account.blocking) return 'ready'
  if (account.problem) return 'unknown'
  const { chip, action } = account
  if (chip?.state === 'waiting' || chip?.label === 'Nicht verbunden') return 'disconnected'
  switch (chip?.label) {
    case 'Konto auswählen':
      return 'select'
    case 'Anderes Konto geöffnet':
      return 'wrong-account'
    case 'Prüfung nötig':
      return 'verify'
    default:
      return action === 'signin' ? 'signin' : 'disconnected'
  }
}

const accountRows = {
  disconnected: { label: '{platform} nicht verbunden', action: 'connect' },
  select: { label: '{platform}-Konto auswählen', action: 'connect' },
  signin: { label: '{platform}-Konto anmelden', action: 'signin' },
  'wrong-account': { label: '{platform}: anderes Konto geöffnet', action: 'signin' },
  verify: { label: '{platform}: Sicherheitsprüfung nötig', action: 'signin' },
} as const

export interface CopyFields {
  channels: readonly string[]
  youtube: boolean
  title: string
  /** As published, with their hashtags. */
  captions: { readonly tiktok: string; readonly instagram: string }
}

type CopyIssue = Omit<ChecklistRow, 'tone'>

function titleIssue(title: string): CopyIssue | null {
  const { length: count } = title.trim()
  const issue = (label: string) => ({
    id: 'title',
    label,
    values: { count },
    fix: { kind: 'focus-title' } as const,
  })
  if (count === 0) return issue('Titel fehlt (min. 15 Zeichen)')
  if (count < TITLE_MIN_LENGTH) return issue('Titel zu kurz ({count}/15 Zeichen)')
  return count > TITLE_MAX_LENGTH ? issue('Titel zu lang ({count}/70 Zeichen)') : null
}

// Whole sentences, because languages join these names differently.
const captionTexts = {
  instagram: ['Instagram-Beschreibung fehlt', 'Instagram-Beschreibung zu kurz ({count}/60 Zeichen)'],
  tiktok: ['TikTok-Beschreibung fehlt', 'TikTok-Beschreibung zu kurz ({count}/60 Zeichen)'],
  youtube: ['YouTube-Beschreibung fehlt', 'YouTube-Beschreibung zu kurz ({count}/60 Zeichen)'],
  both: [
    'TikTok- & YouTube-Beschreibung fehlt',
    'TikTok- & YouTube-Beschreibung zu kurz ({count}/60 Zeichen)',
  ],
} as const

function captionIssue(
  tab: 'instagram' | 'tiktok',
  caption: string,
  [missing, short]: readonly [string, string],
): CopyIssue | null {
  const { length: count } = caption.trim()
  if (count >= CAPTION_MIN_LENGTH) return null
  return {
    id: `caption-${tab}`,
    label: count === 0 ? missing : short,
    values: count === 0 ? {} : { count },
    fix: { kind: 'open-caption', tab },
  }
}

/** What is wrong with title and descriptions. */
export function copyIssues({ channels, youtube, title, captions }: CopyFields): CopyIssue[] {
  const onTiktok = channels.includes('tiktok')
  const sharedBy = youtube ? (onTiktok ? 'both' : 'youtube') : 'tiktok'
  const needsTitle = onTiktok || youtube
  // One text for all of them is written in the field of TikTok.
  const isShared = needsTitle && captions.instagram !== '' && captions.instagram === captions.tiktok
  return [
    needsTitle && titleIssue(title),
    channels.includes('instagram') &&
      !isShared &&
      captionIssue('instagram', captions.instagram, captionTexts.instagram),
    needsTitle && captionIssue('tiktok', captions.tiktok, captionTexts[sharedBy]),
  ].filter((issue) => issue !== null && issue !== false)
}

/** What the service would refuse in texts of the right length. */
function refusedText({ channels, youtube, title, captions }: CopyFields): CopyIssue | null {
  const needsTitle = channels.includes('tiktok') || youtube
  if (needsTitle && !isPostTitle(title.trim())) {
    return { id: 'title', label: TITLE_RULE, values: {}, fix: { kind: 'focus-title' } }
  }
  const tab = (['tiktok', 'instagram'] as const).find(
    (own) => (own === 'tiktok' ? needsTitle : channels.includes(own)) && hasEngagementBait(captions[own]),
  )
  return tab
    ? { id: `caption-${tab}`, label: BAIT_RULE, values: {}, fix: { kind: 'open-caption', tab } }
    : null
}

/** What the panel has to know of the channels that the service posts to, which have a button of their own. */
export interface FurtherChoice {
  /** All that are chosen, as people call them. */
  names: string
  /** Those of them that nobody has tried to send to yet. */
  unsent: string
  /** Each of them has its post, or may have it. */
  isOver: boolean
  /** Why they can't be sent to, translated. */
  problem: string
}

export const NOTHING_FURTHER: FurtherChoice = { names: '', unsent: '', isOver: false, problem: '' }

export interface PublishBlockersInput extends CopyFields {
  historyReady: boolean
  historyError: boolean
  /** An earlier publication that must be settled first. */
  queueBlockerMessage: string
  /** The desktop program, or its substitute on a phone, is there. */
  native: boolean
  nativePublishingAvailable: boolean
  slideCount: number
  /** A new picture of a slide, which may never come. */
  awaitsPicture: boolean
  /** Where others have a photo, the places of the slides without one. */
  photoless: readonly number[]
  brand?: string
  copyGenerating: boolean
  copyPending: boolean
  copyTypedEarlier: boolean
  accounts: readonly { channel: string; state: AccountBlockerState; problem?: string; profileId?: string }[]
  youtubeAccount: { channelId: string; connected: boolean }
  further: FurtherChoice
  /** Channels that have these very slides, or may have them. */
  withSlides: readonly string[]
  /** Those of them whose post lies in the trash, where nobody can say that it is gone from its channel. */
  inTrash: readonly string[]
  /** Those of them where nobody knows whether their post has arrived. */
  unclear: readonly string[]
  /** By channel, the name under which the same login has posted them. */
  earlierNames: Readonly<Record<string, string>>
  videoRequired: boolean
  /** Phones have none. */
  hasVideoStudio: boolean
  videoProblem: string
  /** Why there is none; the video is made without. */
  musicMissing: string
  musicReady: boolean
  /** The draft's own video shows the slides in another order than the slideshow. */
  isFilmReordered: boolean
  confirmed: boolean
  accountsConfirmed: boolean
  retryReady: boolean
  /** Why the panel holds the send; shown when nothing else explains it. */
  gateMessage: string
}

const POSTED_IN_TRASH =
  '{platform} hat diese Slides schon. Hast du den Beitrag dort gelöscht, dann hol ihn im Versandverlauf aus dem Papierkorb und drücke „Dort gelöscht“.'

const MAY_BE_POSTED =
  '{platform} hat diese Slides vielleicht schon. Fehlen sie dort, wähle bei diesem Beitrag „Erneut senden / auf weiterem Kanal“.'

/** What a Short's description holds besides the text: its mark, and the credit for its music. */
const SHORT_DESCRIPTION_EXTRAS = 400

/** YouTube counts bytes, of which an emoji or a letter of another script takes several. */
function losesItsEnd(description: string): boolean {
  const { caption } = CHANNEL_CAPABILITIES.youtube
  return measureCaption(description, caption).bytes > caption.max - SHORT_DESCRIPTION_EXTRAS
}

export function publishBlockers(input: PublishBlockersInput): ChecklistRow[] {
  const { channels, native, slideCount, confirmed, accountsConfirmed, retryReady, further } = input
  const youtube = native && input.youtube
  const rows: ChecklistRow[] = []
  const add = (id: string, label: string, row: Partial<ChecklistRow> = {}) =>
    rows.push({ id, label, values: {}, tone: 'blocker', fix: null, ...row })

  if (!input.historyReady) add('status', 'Status wird geladen …', { tone: 'waiting' })
  else if (input.historyError)
    add('connection', 'Verbindung unterbrochen – wird erneut geprüft', { fix: { kind: 'reload-status' } })
  if (input.queueBlockerMessage) add('queue', input.queueBlockerMessage, { fix: { kind: 'open-blocker' } })
  const isFurtherAlone = channels.length === 0 && !youtube
  if (isFurtherAlone && !further.names)
    add('channel', 'Wähle mindestens einen Kanal', { fix: { kind: 'focus-channels' } })

  if (slideCount < PUBLICATION_MIN_SLIDES)
    add('slides-min', 'Mindestens 2 Slides nötig', { fix: { kind: 'edit' } })
  else if (channels.includes('instagram') && slideCount > PUBLICATION_MAX_INSTAGRAM_SLIDES)
    add('slides-instagram', 'Instagram: höchstens 20 Slides ({count} im Entwurf)', {
      values: { count: slideCount },
      fix: { kind: 'deselect', channel: 'instagram' },
    })
  else if (slideCount > PUBLICATION_MAX_SLIDES)
    add('slides-max', 'Höchstens 35 Slides pro Beitrag', { fix: { kind: 'edit' } })
  if (input.awaitsPicture)
    add('picture', 'Bilder werden noch erstellt …', { tone: 'waiting', fix: { kind: 'leave-picture' } })
  const [photoless] = input.photoless
  if (photoless !== undefined)
    add('photos', input.photoless.length === 1 ? '1 Slide hat kein Foto' : '{count} Slides haben kein Foto', {
      values: { count: input.photoless.length },
      tone: 'warning',
      fix: { kind: 'open-slide', slideIndex: photoless, target: null },
    })
  for (const channel of input.withSlides) {
    if (!(channel === 'youtube' ? youtube : channels.includes(channel))) continue
    // Of a Short, YouTube itself is asked.
    const isInTrash = channel !== 'youtube' && input.inTrash.includes(channel)
    const isUnclear = input.unclear.includes(channel)
    const label = isUnclear ? MAY_BE_POSTED : '{platform} hat diese Slides schon'
    add(`posted-${channel}`, isInTrash ? POSTED_IN_TRASH : label, {
      values: { platform: platformName(channel) },
      fix: { kind: 'deselect', channel },
    })
  }
  for (const [channel, handle] of Object.entries(input.earlierNames)) {
    if (!channels.includes(channel)) continue
    add(`renamed-${channel}`, '{platform} hat diese Slides schon von @{handle}', {
      values: { platform: platformName(channel), handle },
      tone: 'warning',
      fix: { kind: 'deselect', channel },
    })
  }
  if (input.brand !== undefined && !input.brand.trim())
    add('brand', 'Marke fehlt – in den Einstellungen ergänzen')

  const issues = copyIssues({ ...input, youtube })
  const issue = issues[0] ?? refusedText({ ...input, youtube })
  if (input.copyGenerating) add('copy', 'Texte werden geschrieben …', { tone: 'waiting' })
  else if (input.copyPending) add('copy', 'Texte werden automatisch erstellt …', { tone: 'waiting' })
  // What is there, but too short, isn't missing: it says so, one text after the other.
  else if (issues.length > 1 && issues.some(({ values }) => !values?.count))
    add('copy', 'Beitragstexte fehlen ({count})', {
      values: { count: issues.length },
      fix: { kind: 'write-copy' },
    })
  else if (issue) rows.push({ ...issue, tone: 'blocker' })
  else if (input.copyTypedEarlier)
    add('copy', 'Deine Texte sind älter als diese Slides', { tone: 'warning', fix: { kind: 'write-copy' } })

  if (youtube && losesItsEnd(input.captions.tiktok)) {
    add('youtube-description', 'Lange Beschreibung: auf YouTube kann ihr Ende fehlen', {
      tone: 'warning',
      fix: { kind: 'open-caption', tab: 'tiktok' },
      fixLabel: 'Anpassen',
    })
  }

  if (native && !input.nativePublishingAvailable) add('restart', 'Radarez neu starten, um direkt zu posten')
  const unknown = input.accounts.find(
    ({ channel, state }) => state === 'unknown' && channels.includes(channel),
  )
  if (unknown) add('accounts', unknown.problem ?? '')
  const isReady = ({ channel, state }: (typeof input.accounts)[number]) =>
    state === 'ready' && channels.includes(channel)
  const hasReady = input.accounts.some(isReady) || (youtube && input.youtubeAccount.connected)
  for (const { channel, state, profileId } of input.accounts) {
    if (state === 'ready' || state === 'unknown' || !channels.includes(channel)) continue
    const id = `account-${channel}`
    const values = { platform: platformName(channel) }
    if (state === 'checking') {
      add(id, '{platform}-Konto wird geprüft …', { values, tone: 'waiting' })
      continue
    }
    const { label, action } = accountRows[state]
    const fix: PublishFix =
      action === 'signin' && profileId ? { kind: 'signin', channel, profileId } : { kind: 'connect', channel }
    // Whoever posts on one channel only would think that they need the others.
    const isSpare = state === 'disconnected' && hasReady
    add(id, label, { values, fix, secondary: isSpare ? { kind: 'deselect', channel, lasts: true } : null })
  }
  if (youtube && !(input.youtubeAccount.channelId && input.youtubeAccount.connected))
    add(
      'account-youtube',
      input.youtubeAccount.channelId ? 'YouTube erneut verbinden' : 'YouTube nicht verbunden',
      {
        fix: { kind: 'connect', channel: 'youtube' },
      },
    )
  if (input.videoRequired) {
    const openFilm = input.hasVideoStudio ? { fix: { kind: 'open-film' } as const } : {}
    if (input.videoProblem) add('video', input.videoProblem, openFilm)
    if (input.isFilmReordered) {
      add('film-order', 'Dein Video zeigt die Slides in anderer Reihenfolge', {
        tone: 'warning',
        ...openFilm,
      })
    }
    if (input.musicMissing) {
      add('music', 'Statt deiner Musik spielt ein ruhiges Ersatzstück', {
        tone: 'warning',
        fix: { kind: 'open-music' },
      })
    } else if (!input.musicReady) add('music', 'Musik wird geladen …', { tone: 'waiting' })
  }
  if (!confirmed && !retryReady)
    add('confirm', 'Rechte an den Inhalten bestätigen', { fix: { kind: 'focus-confirm' } })
  if (!native && !accountsConfirmed && !retryReady && confirmed)
    add('accounts-confirm', 'Angemeldete Konten bestätigen', { fix: { kind: 'focus-confirm' } })
  // The panel closes with the post, and would leave them out without a word.
  const fix = { fix: { kind: 'focus-further' }, fixLabel: 'Ansehen' } as const
  if (further.problem) add('further', further.problem, fix)
  else if (further.unsent && !isFurtherAlone)
    add('further', 'Zuerst an {names} senden oder abwählen', { values: { names: further.unsent }, ...fix })
  const gate = input.gateMessage.trim()
  if (gate && rows.every(({ tone }) => tone === 'warning')) add('gate', gate)
  return rows
}

export interface PublishButtonInput {
  busy: boolean
  blocked: boolean
  items: readonly ChecklistItem[]
  historyReady: boolean
  historyError: boolean
  queueBlocked: boolean
  channelNames: readonly string[]
}

export interface PublishButtonState {
  label: string
  values: TextValues
  disabled: boolean
  tone: 'busy' | 'waiting' | 'blocked' | 'ready'
}

export function publishButtonState({
  busy,
  blocked,
  items,
  historyReady,
  historyError,
  queueBlocked,
  channelNames,
}: PublishButtonInput): PublishButtonState {
  const held = (tone: PublishButtonState['tone'], label: string, values: TextValues = {}) => ({
    label,
    values,
    disabled: true,
    tone,
  })
  if (busy) return held('busy', 'Wird vorbereitet …')
  if (!historyReady) return held('waiting', 'Status wird geprüft …')
  if (historyError) return held('waiting', 'Verbindung wird geprüft …')
  if (queueBlocked) return held('blocked', 'Erst offenen Beitrag prüfen')
  const count = items.filter(({ tone }) => tone === 'blocker').length
  if (count > 1) return held('blocked', 'Noch {count} Punkte offen', { count })
  if (count === 1) return held('blocked', 'Noch 1 Punkt offen')
  const waiting = items.find(({ tone }) => tone === 'waiting')
  if (waiting) return held('waiting', waiting.label, waiting.values)
  if (blocked) return held('blocked', 'Noch 1 Punkt offen')
  const [platform = ''] = channelNames
  if (channelNames.length === 1)
    return { label: 'Auf {platform} posten', values: { platform }, disabled: false, tone: 'ready' }
  return {
    label: 'Auf {count} Kanälen posten',
    values: { count: channelNames.length },
    disabled: channelNames.length === 0,
    tone: 'ready',
  }
}
