import './ComposeView.css'
import { type JSX, type RefObject, useRef, useState } from 'react'
import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { wishFor } from '../../clients/page-wishes.ts'
import { TipBeside } from '../../kit/Fold.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { getFormattingLocale } from '../../locales/translate.ts'
import { drawnContentHash } from '../../models/drafts/drawn-content.ts'
import { hasPendingImages } from '../../models/editor/slide-operations.ts'
import { slotTime } from '../../models/planning/slot-time.ts'
import { accountHandle } from '../../models/publishing/account-handle.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import {
  DESIGN_AUTOFIX_EVENT,
  type DesignAutofix,
  type DesignAutofixDetail,
} from '../../models/publishing/design-blockers.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { uniqueCaptionHashtags } from '../../models/publishing/publication-copy.ts'
import { accountHandleLabel } from '../channels/account-status.ts'
import { YouTubeMusicPicker } from '../music/YouTubeMusicPicker.tsx'
import { ApiChannelSection } from './ApiChannelSection.tsx'
import { accountProjection } from './account-projection.ts'
import { FilmMusic } from './FilmMusic.tsx'
import { PublishChannelPreview } from './PublishChannelPreview.tsx'
import type { PublishingPanelProps } from './PublishingPanel.tsx'
import type { AccountProjection, PublishFix } from './publish-blockers.ts'
import { renderChannelImages } from './publish-flow.ts'
import { saveAsSeen } from './save-as-seen.ts'
import type { Compose, ComposeAccount } from './use-compose.ts'
import type { Operations } from './use-operations.ts'
import type { Question } from './use-question.ts'
import { CaptionEditor } from './views/CaptionEditor.tsx'
import { ChannelPicker, type ChannelPickerRow } from './views/ChannelPicker.tsx'
import { PublishChecklist } from './views/PublishChecklist.tsx'

interface ComposeViewProps {
  panel: PublishingPanelProps
  compose: Compose
  operations: Operations
  /** The box that confirms rights, in the dialog's foot. */
  consent: RefObject<HTMLElement | null>
  /** Sends to the further channels that are chosen. */
  sendFurther: RefObject<() => void>
  /** Something leaves for them. Whatever took this view's place now would keep the rest from leaving. */
  onFurther: () => void
  question: Question
  /** The earlier posts of this slideshow that go to the channel, even if this one does not. */
  plannedFor: (channel: string) => readonly ListedPublication[]
  onCheckAccount: (channel: string, profileId: string) => void
  onReload: () => void
  onClose: () => void
}

const ADJUSTING = { text: 'Slides werden angepasst …' }
const ADJUSTING_MS = 2500
const RING_MS = 2500

function bringIntoView(element: HTMLElement | null | undefined): void {
  element?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  element?.focus({ preventScroll: true })
  // After a press with the mouse, browsers show the focus in text fields alone: elsewhere nothing would seem to happen.
  if (!element || element.matches(':focus-visible')) return
  const ring = { outline: '2px solid var(--accent-text)', outlineOffset: '4px' }
  ;(element.closest('label') ?? element).animate([ring, ring], RING_MS)
}

/** Asks the open editor to repair findings; false when it can't. */
function askForRepair({ issueIds, slideIndexes }: Omit<DesignAutofixDetail, 'handled'>): boolean {
  const detail: DesignAutofixDetail = { issueIds, slideIndexes, handled: false }
  const event = new CustomEvent(DESIGN_AUTOFIX_EVENT, { detail, cancelable: true })
  return !window.dispatchEvent(event) || detail.handled
}

/** What to decide at the left, how it will look at the right. */
export function ComposeView({
  panel,
  compose,
  operations,
  consent,
  sendFurther,
  onFurther,
  question,
  plannedFor,
  onCheckAccount,
  onReload,
  onClose,
}: ComposeViewProps): JSX.Element {
  const { t } = useLocale()
  const { copy, channels, captions, layout, video } = compose
  const { main, needsTitle, instagramOverride } = layout
  const { busy } = operations
  const channelList = useRef<HTMLUListElement>(null)
  const fields = {
    title: useRef<HTMLInputElement>(null),
    main: useRef<HTMLTextAreaElement>(null),
    instagram: useRef<HTMLTextAreaElement>(null),
    hashtags: useRef<HTMLInputElement>(null),
  }
  const [overrideRequest, setOverrideRequest] = useState(0)
  const musicHead = useRef<HTMLElement>(null)

  const write = () => operations.run(({ step, isCurrent }) => step(copy.write(panel.saveDraft, isCurrent)))
  const manage = () => {
    onClose()
    location.hash = 'settings?section=accounts'
  }
  const signIn = (channel: string, profileId: string) => {
    const { check } = compose.accounts.find((account) => account.channel === channel) ?? {}
    // Its page says nothing of a new name, nor that this is another account. The settings do, and lead on from both.
    if (check?.status === 'wrong-account' && !runsOnPhone()) manage()
    else onCheckAccount(channel, profileId)
  }
  const openSlide = (index: number, target: string | null) => {
    onClose()
    panel.onOpenSlide(index, target ?? undefined)
  }
  const connect = (channel: string) => {
    const selector = channelList.current?.querySelector<HTMLElement>(`[data-channel="${channel}"] select`)
    // Another YouTube channel is no help where the chosen one only wants to be signed in again.
    if (selector && channel !== 'youtube') bringIntoView(selector)
    else manage()
  }

  function openCaption(tab: 'instagram' | 'tiktok'): void {
    if (tab === 'instagram' && instagramOverride) {
      setOverrideRequest((last) => last + 1)
      setTimeout(() => bringIntoView(fields.instagram.current))
    } else bringIntoView(fields.main.current)
  }

  function repair(wish: DesignAutofix): void {
    if (askForRepair(wish)) {
      operations.setProgress(ADJUSTING)
      // By then the post may be on its way, and say so.
      setTimeout(() => operations.setProgress((last) => (last === ADJUSTING ? null : last)), ADJUSTING_MS)
    } else openSlide(wish.slideIndex, wish.target)
  }

  const fixes: { [Kind in PublishFix['kind']]?: (wish: Extract<PublishFix, { kind: Kind }>) => void } = {
    'focus-title': () => bringIntoView(fields.title.current),
    'focus-hashtags': () => bringIntoView(fields.hashtags.current),
    'open-caption': ({ tab }) => openCaption(tab),
    connect: ({ channel }) => connect(channel),
    signin: ({ channel, profileId }) => signIn(channel, profileId),
    'focus-channels': () => bringIntoView(channelList.current?.querySelector('input')),
    'focus-further': () =>
      bringIntoView(channelList.current?.closest('.compose')?.querySelector('.api-channels-send button')),
    'focus-confirm': () => bringIntoView(consent.current?.querySelector('input')),
    'reload-status': onReload,
    deselect: ({ channel, lasts }) => compose.toggleChannel(channel, false, !lasts),
    edit: onClose,
    'leave-picture': panel.onLeavePicture,
    'open-slide': ({ slideIndex, target }) => openSlide(slideIndex, target),
    'write-copy': write,
    'open-music': () => {
      musicHead.current?.closest('details')?.setAttribute('open', '')
      bringIntoView(musicHead.current)
    },
    'open-film': () => {
      onClose()
      panel.onOpenVideo()
    },
    'design-autofix': repair,
  }
  // The table's own key says which kind of wish it takes.
  const fix = (wish: PublishFix) => (fixes[wish.kind] as ((wish: PublishFix) => void) | undefined)?.(wish)

  const awaited =
    panel.awaitsPicture || hasPendingImages(panel.slides)
      ? 'Bilder werden noch erstellt …'
      : compose.isCopyPending
        ? 'Texte werden automatisch erstellt …'
        : ''
  const native = desktopBridge() !== undefined
  const accounts: Record<string, string | undefined> = { youtube: video.channelTitle }
  for (const { channel, profiles, profileId } of compose.accounts) {
    const handle = profiles.find(({ id }) => id === profileId)?.expectedHandle.replace(/^@/, '')
    accounts[channel] = handle && `@${handle}`
  }
  /** Whether an earlier post still goes to a channel: it is left out now, or the new one is for another account there. */
  function staysOn(post: ListedPublication, { channel, profiles, profileId }: ComposeAccount): boolean {
    if (!plannedFor(channel).some(({ id }) => id === post.id)) return false
    if (!channels.includes(channel)) return true
    const handle = accountHandle(post.accountTargets?.[channel]?.expectedHandle)
    return profiles.some(
      ({ id, expectedHandle }) => id !== profileId && accountHandle(expectedHandle) === handle,
    )
  }
  /** `to`: where it goes, if that is not where the new one does. */
  const keptTime = ({ planned }: ListedPublication, to?: string | false | null) =>
    t('Bleibt geplant: {when}', {
      when: [to, planned && slotTime(planned.slotAt)].filter(Boolean).join(' · '),
    })
  /** An earlier post still takes its Short along to what it keeps. Alone, it waits for its owner. */
  const keptShort = plannedFor('youtube').find(
    (post) =>
      !(video.youtube && post.youtubeChannelId === video.channel.channelId) &&
      compose.accounts.some((account) => staysOn(post, account)),
  )
  const isFurtherOnly = compose.validation.length === 0
  const rows = compose.accounts.map((account): ChannelPickerRow => {
    const { channel, profiles, profileId } = account
    const projection = native ? accountProjection(account) : undefined
    const isSelected = channels.includes(channel)
    const kept = plannedFor(channel).find((post) => staysOn(post, account))
    return {
      channel,
      name: platformName(channel),
      selected: isSelected,
      account: projection,
      profiles: profiles.map((profile) => ({ id: profile.id, label: accountHandleLabel(profile) })),
      profileId: profileId ?? '',
      handle: accountLine(projection, accounts[channel]),
      detail: kept
        ? keptTime(kept, isSelected && `@${accountHandle(kept.accountTargets?.[channel]?.expectedHandle)}`)
        : channel === 'tiktok'
          ? t('Foto-Slideshow · 9:16')
          : undefined,
    }
  })
  if (native) {
    const source = t(video.film ? 'Short · nutzt dein Video' : 'Short · Video aus deinen Slides')
    rows.push({
      channel: 'youtube',
      name: platformName('youtube'),
      selected: video.youtube,
      account: video.account,
      profiles: video.ownChannels.map(({ channelId, title }) => ({
        id: channelId,
        label: title || t('Gespeicherter YouTube-Kanal'),
      })),
      profileId: video.channel.channelId,
      handle: video.channelTitle ?? t(video.account.line ?? video.unnamed),
      detail: keptShort
        ? keptTime(
            keptShort,
            video.youtube &&
              video.ownChannels.find(({ channelId }) => channelId === keptShort.youtubeChannelId)?.title,
          )
        : video.seconds > 0
          ? `${source} · ${video.seconds.toLocaleString(getFormattingLocale())} s`
          : source,
    })
  }
  function accountLine(account: AccountProjection | undefined, handle: string | undefined): string {
    if (!native) return t('Konto wird vor dem Senden geprüft')
    if (account?.line) return t(account.line)
    return handle || t('Konto auswählen')
  }

  return (
    <div className="compose">
      <fieldset className="compose-choices" disabled={busy}>
        {compose.checklist.length > 0 && <PublishChecklist items={compose.checklist} onFix={fix} />}
        <ChannelPicker
          rows={rows}
          list={channelList}
          busy={busy}
          instagramMediaType={video.instagramMediaType}
          onInstagramMediaType={native ? compose.selectInstagramMediaType : undefined}
          onToggle={compose.toggleChannel}
          onAccountAction={(channel, { action, profileId }) => {
            if (action === 'signin' && profileId) signIn(channel, profileId)
            else connect(channel)
          }}
          onSelectProfile={compose.selectProfile}
          onManage={manage}
        />
        <CaptionEditor
          channels={channels}
          layout={layout}
          values={copy.values}
          status={{
            writing: copy.writing || compose.isCopyAwaited,
            loading: copy.loading,
            note: copyNote(copy),
            problem: copy.problem,
          }}
          busy={busy}
          onEdit={copy.edit}
          onReplace={copy.replace}
          onHashtagsLeft={copy.normalizeHashtags}
          onWrite={write}
          fields={fields}
          overrideRequest={overrideRequest}
        />
        <ApiChannelSection
          slideCount={panel.slides.length}
          caption={uniqueCaptionHashtags(captions[main] || (instagramOverride ? captions.instagram : ''))}
          title={copy.values.title}
          onTitle={needsTitle ? undefined : (text) => copy.edit('title', text)}
          confirmed={compose.rightsGiven && compose.contentGiven}
          awaited={awaited}
          busy={busy || compose.isUnseen}
          draftId={panel.draftId}
          renderImages={async () => {
            await copy.flush()
            const draft = await saveAsSeen(panel)
            return { images: await renderChannelImages(draft), drawnHash: drawnContentHash(draft) }
          }}
          onSending={(send) =>
            operations.run(async ({ say, isCurrent }) => {
              onFurther()
              say('Wird an weitere Kanäle gesendet …')
              await send()
              if (isCurrent()) operations.setProgress(null)
            })
          }
          onChoice={compose.setFurther}
          sendAll={sendFurther}
          question={question}
          onManage={manage}
        />
        {video.isRequired && video.film && (
          <FilmMusic
            draftId={panel.draftId ?? ''}
            film={video.film}
            onOpenVideo={() => {
              onClose()
              wishFor('video', { show: 'music' })
              panel.onOpenVideo()
            }}
          />
        )}
        {video.isRequired && video.isFilmElsewhere && (
          <p role="note" className="film-music">
            {t(
              'Vom Handy aus entsteht das Video neu aus deinen Slides. Deine Fassung aus dem Video-Studio geht nur vom Computer hinaus.',
            )}
          </p>
        )}
        {native && (
          <TipBeside tip={<InfoTip id="publish.music" />}>
            <details className="compose-music">
              <summary ref={musicHead}>
                {t('Musik & Kennzeichnung')} <span>{t('Automatisch abgestimmt')}</span>
              </summary>
              <p>
                {t(
                  'TikTok: verfügbare Originalmusik oder ein passender Song. Ein Instagram-Karussell kann Musik direkt in Instagram bekommen; ein Instagram-Reel nutzt den geprüften Video-Ton. Die KI-Kennzeichnung bleibt an.',
                )}
              </p>
              {copy.musicPreference && (
                <p>
                  {t('Vorlage:')} {copy.musicPreference}
                </p>
              )}
              {video.isRequired && !video.film && (
                <YouTubeMusicPicker
                  draftId={panel.draftId ?? ''}
                  draft={{ title: panel.slides[0]?.title ?? '', musicMood: '', slides: panel.slides }}
                  busy={busy}
                  {...video.musicPicker}
                />
              )}
            </details>
          </TipBeside>
        )}
      </fieldset>
      <PublishChannelPreview
        validation={compose.validation}
        slides={panel.slides}
        film={video.film?.shown}
        theme={panel.theme}
        brand={panel.brand}
        image={panel.image}
        language={panel.language}
        instagramMediaType={video.instagramMediaType}
        // Alone, further channels get the text that shows, and none of these accounts.
        captions={isFurtherOnly ? { ...captions, tiktok: captions[main] } : captions}
        title={copy.values.title}
        accounts={isFurtherOnly ? {} : accounts}
      />
    </div>
  )
}

function copyNote({ pending, writing, values, auto, engine }: Compose['copy']): string {
  if (writing) return ''
  if (pending)
    return values.tiktok.trim() || values.instagram.trim()
      ? 'Texte werden an den aktuellen Entwurf angepasst …'
      : 'Texte und Hashtags werden automatisch erstellt …'
  if (!auto) return ''
  return engine === 'local' ? 'Aus deinen Slides erstellt' : 'Automatisch erstellt'
}
