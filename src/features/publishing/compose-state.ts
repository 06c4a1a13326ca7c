import { recordOf } from '../../models/core/json.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import {
  composeCaption,
  type PublishCopyView,
  parseHashtags,
  TITLE_MAX_LENGTH,
  TITLE_MIN_LENGTH,
} from '../../models/publishing/publication-copy.ts'
import type { PublishVideo } from './use-publish-video.ts'

// What a person is about to publish, and the rules by which its parts follow from each other.

export const COPY_FIELDS = ['title', 'instagram', 'tiktok', 'hashtags'] as const
export type CopyField = (typeof COPY_FIELDS)[number]
/** Descriptions without the shared hashtags; hashtags as typed. */
export type CopyValues = Readonly<Record<CopyField, string>>

export const NO_COPY: CopyValues = Object.freeze({ title: '', instagram: '', tiktok: '', hashtags: '' })

function incomingValue(copy: NonNullable<PublishCopyView['publishCopy']>, field: CopyField): string {
  return field === 'hashtags' ? (copy.hashtags ?? []).join(' ') : (copy[field] ?? '')
}

/**
 * Takes over texts from the service, but never what the user typed, and nothing for something only where a person has
 * emptied it. `replace` takes nothing, too: the user asked for new texts.
 */
export function applyCopyView(
  values: CopyValues,
  view: PublishCopyView | null | undefined,
  { edited, replace = false }: { edited: ReadonlySet<CopyField>; replace?: boolean },
): CopyValues {
  const copy = view?.publishCopy
  if (!copy) return values
  const changes = COPY_FIELDS.map((field) => [field, incomingValue(copy, field)] as const).filter(
    ([field, value]) =>
      value !== values[field] && !edited.has(field) && (replace || value !== '' || copy.edited?.[field]),
  )
  return changes.length > 0 ? { ...values, ...Object.fromEntries(changes) } : values
}

/** Whether any text of the view was written by the program. */
export function isWrittenForUser(view: PublishCopyView): boolean {
  const copy = view.publishCopy
  return (
    copy !== null &&
    COPY_FIELDS.some((field) => !copy.edited?.[field] && incomingValue(copy, field).trim() !== '')
  )
}

/** The template's music, under whichever name it was noted. */
export function musicPreferenceName(value: unknown): string {
  if (typeof value === 'string') return value.trim()
  const { label, title, name, value: inner } = recordOf(value)
  const known = [label, title, name, inner].find((text) => typeof text === 'string' && text.trim() !== '')
  return typeof known === 'string' ? known.trim() : ''
}

/** The captions as they will stand under the post. */
export function publishedCaptions({ instagram, tiktok, hashtags }: CopyValues) {
  const list = parseHashtags(hashtags)
  return { instagram: composeCaption(instagram, list), tiktok: composeCaption(tiktok, list) }
}

export interface CaptionLayout {
  /** Whose description stands in the main field. */
  main: 'tiktok' | 'instagram'
  needsTitle: boolean
  /** Instagram may have a description of its own. */
  instagramOverride: boolean
  youtube: boolean
}

export function captionLayout({
  channels,
  youtubeEnabled,
  hasTiktok,
  posts,
}: {
  channels: readonly string[]
  youtubeEnabled: boolean
  hasTiktok: boolean
  /** Of this slideshow. */
  posts: readonly Pick<ListedPublication, 'channels' | 'youtubeEnabled'>[]
}): CaptionLayout {
  const needsTitle = channels.includes('tiktok') || youtubeEnabled
  // Further channels keep the text that went out before, as when they are sent to alone after a refusal.
  const isUsual =
    posts.length > 0 ? posts.some((post) => post.channels?.tiktok || post.youtubeEnabled) : hasTiktok
  const isMain = needsTitle || (channels.length === 0 && isUsual)
  return {
    main: isMain ? 'tiktok' : 'instagram',
    needsTitle,
    instagramOverride: needsTitle && channels.includes('instagram'),
    youtube: youtubeEnabled,
  }
}

export interface GateInput {
  pendingImages: boolean
  historyReady: boolean
  historyError: boolean
  queueMessage: string
  copyBusy: boolean
  channels: readonly string[]
  /** Nothing but channels that the service posts to is chosen. */
  isFurtherAlone: boolean
  values: CopyValues
  native: boolean
  video: Pick<PublishVideo, 'youtube' | 'isRequired' | 'problem' | 'channel' | 'isMusicReady'>
  nativePublishingAvailable: boolean
  rightsGiven: boolean
  contentGiven: boolean
  accountsConfirmed: boolean
  retryReady: boolean
}

/** Why nothing may be sent yet; empty when it may. */
export function gateMessage(gate: GateInput): string {
  const { channels, values, native, video, retryReady } = gate
  const title = values.title.trim().length
  // A Short takes title and description of TikTok.
  const onTiktok = channels.includes('tiktok') || video.youtube
  const reasons: [unknown, string][] = [
    [gate.pendingImages, 'Bilder werden noch erstellt …'],
    [!gate.historyReady, 'Veröffentlichungsstatus wird geladen …'],
    [gate.historyError, 'Verbindung unterbrochen. Der Status wird neu geprüft – sende nicht noch einmal.'],
    [gate.queueMessage, gate.queueMessage],
    [gate.copyBusy, 'Passende Texte und Hashtags werden erstellt …'],
    [
      onTiktok && (title < TITLE_MIN_LENGTH || title > TITLE_MAX_LENGTH),
      'Ergänze unter „Beschreibung & Titel“ einen Titel mit 15–70 Zeichen.',
    ],
    [
      channels.includes('instagram') && !values.instagram.trim(),
      'Ergänze unter „Beschreibung & Titel“ die Instagram-Beschreibung.',
    ],
    [
      onTiktok && !values.tiktok.trim(),
      'Ergänze unter „Beschreibung & Titel“ die Beschreibung für TikTok und YouTube.',
    ],
    [channels.length === 0 && !video.youtube && !gate.isFurtherAlone, 'Wähle mindestens einen Kanal.'],
    [
      native && !gate.nativePublishingAvailable,
      'Starte Radarez nach dem Update neu. Diese Version kann Beiträge nur vorbereiten.',
    ],
    [video.isRequired && video.problem, video.problem],
    [video.youtube && !video.channel.channelId, 'Wähle einen YouTube-Kanal für diesen Short.'],
    [video.isRequired && !video.isMusicReady, 'Passende Musik wird geladen …'],
    [
      video.youtube && !video.channel.connected,
      'Der gewählte YouTube-Kanal braucht eine bestätigte OAuth-Verbindung. Es wird noch nichts gesendet.',
    ],
    [!gate.rightsGiven && !retryReady, 'Bestätige, dass du die Rechte an deinen Inhalten hast.'],
    [!gate.contentGiven && !retryReady, 'Bestätige, dass deine Slides und Beschreibungen fertig sind.'],
    [
      !gate.accountsConfirmed && !retryReady && !gate.isFurtherAlone,
      native
        ? 'Prüfe die ausgewählten Konten erneut, um sie zu bestätigen.'
        : 'Bestätige die angemeldeten Konten.',
    ],
  ]
  return reasons.find(([applies]) => applies)?.[1] ?? ''
}
