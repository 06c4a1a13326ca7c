import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { type AccountChoice, readSocialAccountDefaults } from '../../clients/account-preflight-client.ts'
import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { type PostChoices, usePageWish } from '../../clients/page-wishes.ts'
import {
  type AccountTargets,
  channelsWithSlides,
  earlierNames,
  shortWithSlides,
  unclearChannels,
} from '../../clients/publication-recovery.ts'
import { useSettledValue } from '../../clients/use-settled-value.ts'
import type { AccountPlatform, AccountProfile } from '../../models/bridge/account-types.ts'
import { drawnContentHash } from '../../models/drafts/drawn-content.ts'
import { photoGaps } from '../../models/drafts/pending-images.ts'
import { hasPendingImages } from '../../models/editor/slide-operations.ts'
import { isVerifiedAccountStatus } from '../../models/publishing/account-handle.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import { designCheckBlockers } from '../../models/publishing/design-blockers.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import type { InstagramMediaType } from '../../models/publishing/preview-targets.ts'
import { PUBLICATION_ORDER, TITLE_MIN_LENGTH } from '../../models/publishing/publication-copy.ts'
import { isReordered } from '../../models/video/timeline-operations.ts'
import { useAccountProfiles } from '../channels/use-account-profiles.ts'
import { sameAccounts } from '../publications/republish-accounts.ts'
import { type AccountFacts, accountProjection } from './account-projection.ts'
import { validatePublishChannels } from './channel-validation.ts'
import {
  type CaptionLayout,
  type CopyField,
  captionLayout,
  gateMessage,
  publishedCaptions,
} from './compose-state.ts'
import { usePostChoices } from './kept-choices.ts'
import type { PublishingPanelProps } from './PublishingPanel.tsx'
import { panelRequest, publicationRequest } from './panel-requests.ts'
import type { PostAtHand } from './post-at-hand.ts'
import {
  accountBlockerState,
  type ChecklistItem,
  type ChecklistRow,
  type FurtherChoice,
  NOTHING_FURTHER,
  type PublishButtonState,
  type PublishFix,
  publishBlockers,
  publishButtonState,
} from './publish-blockers.ts'
import { type PublishCopy, usePublishCopy } from './use-publish-copy.ts'
import { type PublishVideo, usePublishVideo } from './use-publish-video.ts'

/** What the desktop program, or its substitute on a phone, can do for the panel. */
export function panelAbilities() {
  const bridge = desktopBridge()
  return {
    native: bridge !== undefined,
    onPhone: runsOnPhone(),
    nativePublishing: Boolean(bridge?.getAccounts && bridge.inspectAccount && bridge.publishPublication),
    hasProfiles: Boolean(bridge?.listAccountProfiles && bridge.inspectAccountProfile),
    canOpenAccounts: Boolean(bridge?.openAccountProfile),
  }
}

interface ComposeOptions {
  panel: PublishingPanelProps
  atHand: PostAtHand
  workspaceId: string
  open: boolean
  /** The form is on screen, not the state of an earlier attempt. */
  composing: boolean
  /** How often the panel has chosen other channels by itself: nobody has confirmed these. */
  ownChoices: number
  busy: boolean
  history: { ready: boolean; failed: boolean; publications: readonly ListedPublication[] }
  queueMessage: string
  retryReady: boolean
  onError: (error: string) => void
}

export interface ComposeAccount extends AccountFacts {
  channel: AccountPlatform
}

export interface Compose {
  copy: PublishCopy
  /** Texts that the post can't go without are being written. */
  isCopyAwaited: boolean
  /** They are being written or read. */
  isCopyPending: boolean
  captions: { instagram: string; tiktok: string }
  layout: CaptionLayout
  channels: readonly AccountPlatform[]
  /** Also for the next slideshow, unless something of this one alone speaks against the channel. */
  toggleChannel: (channel: string, on: boolean, isForThisAlone?: boolean) => void
  /** The Short and the reel. */
  video: PublishVideo
  further: FurtherChoice
  setFurther: (choice: FurtherChoice) => void
  /** Nothing else is chosen. */
  isFurtherAlone: boolean
  accounts: readonly ComposeAccount[]
  accountTargets: AccountTargets | null
  connectedAccounts: Readonly<Record<string, string[]>>
  selectProfile: (channel: string, profileId: string) => void
  selectInstagramMediaType: (type: InstagramMediaType) => void
  /** The post has what was chosen for it. */
  forgetChoices: () => void
  rights: {
    confirmed: boolean
    content: boolean
    accountsConfirmed: boolean
    remembered: boolean
    rememberLoaded: boolean
    remember: boolean
  }
  rightsGiven: boolean
  contentGiven: boolean
  accountsConfirmed: boolean
  confirm: (checked: boolean) => void
  confirmAccounts: (checked: boolean) => void
  setRemember: (checked: boolean) => void
  withdraw: () => void
  validation: ReturnType<typeof validatePublishChannels>
  checklist: readonly ChecklistItem[]
  held: boolean
  /** Slides or texts have just changed by themselves, and no tick is left to withdraw. */
  isUnseen: boolean
  button: PublishButtonState
}

/** Whoever presses a button hasn't seen what changed this short before. */
const UNSEEN_MS = 1000
const NOTHING_CONFIRMED = { confirmed: false, content: false, accountsConfirmed: false }
const NO_PROFILES: readonly AccountProfile[] = []

const limitFix = (channel: string, code: string, hashtags: string): PublishFix =>
  code === 'title-max'
    ? { kind: 'focus-title' }
    : code === 'hashtags-max' && hashtags.trim()
      ? { kind: 'focus-hashtags' }
      : { kind: 'open-caption', tab: channel === 'instagram' ? 'instagram' : 'tiktok' }

/** Where the post goes, as people call it. */
export const publishedNames = (channels: readonly string[], youtube: boolean): string[] => [
  ...channels.map((channel) => platformName(channel)),
  ...(youtube ? ['YouTube Short'] : []),
]

/**
 * Given another post since, the time of an automation's draft is as good as passed. One that its slideshow shares with
 * others already goes on to its new version.
 */
export function isTimeTaken(
  publications: readonly ListedPublication[],
  { draftId, time, channels }: { draftId: string | null; time: string | null; channels: readonly string[] },
): boolean {
  const there = publications.filter(({ planned }) => planned?.slotAt === time)
  return (
    !there.some((post) => post.draftId === draftId) &&
    there.some((post) => channels.some((channel) => post.channels?.[channel]))
  )
}

/** An account that the brand has connected and chosen since a post was taken back from another one has taken its place. */
export function accountsBegunWith(
  handedOn: Pick<PostAtHand, 'accountTargets' | 'takenBackFrom'>,
  profiles: readonly AccountProfile[],
  defaults: AccountChoice,
): AccountChoice {
  const { takenBackFrom } = handedOn
  const isExchanged = (channel: string) =>
    takenBackFrom !== null &&
    profiles.some(({ id, createdAt }) => id === defaults[channel] && createdAt > takenBackFrom)
  const own = Object.entries(sameAccounts(handedOn, profiles)).filter(([channel]) => !isExchanged(channel))
  return { ...defaults, ...Object.fromEntries(own) }
}

/** Everything that the user decides before a post goes out, and what still stands in its way. */
export function useCompose(options: ComposeOptions): Compose {
  const {
    panel,
    atHand,
    workspaceId,
    open,
    composing,
    ownChoices,
    busy,
    history,
    queueMessage,
    retryReady,
    onError,
  } = options
  const { slides, brand, draftId, saveDraft, designCheck } = panel
  const abilities = panelAbilities()
  const { native, hasProfiles } = abilities
  const channels = PUBLICATION_ORDER.filter((channel) => panel.selectedChannels.includes(channel))
  const [given, setGiven] = useState(NOTHING_CONFIRMED)
  const [preferences, setPreferences] = useState({
    rememberLoaded: false,
    remembered: false,
    remember: false,
  })

  const withdraw = useCallback(() => setGiven((last) => ({ ...last, content: false })), [])
  const { picked, ...choices } = usePostChoices(draftId, atHand)
  const pick = (chosen: Partial<PostChoices>) => {
    choices.pick(chosen)
    withdraw()
  }
  const video = usePublishVideo({
    panel,
    workspaceId,
    open,
    wantedChannelId: picked.accounts?.youtube ?? atHand.youtubeChannelId,
    instagramMediaType: picked.instagramMediaType ?? atHand.instagramMediaType ?? 'carousel',
    onChanged: withdraw,
  })
  usePageWish('post-choices', ({ draftId: wanted, choices: unsent }) => {
    // By then it has looked up what the last post was.
    if (wanted !== draftId || !open || !history.ready) return false
    pick(unsent)
    return true
  })
  // The tick counts for exactly what was on screen, also when late pictures arrive, or a film or a reel from another
  // window.
  const film = (video.isRequired && video.film?.revision) || null
  const shown = open
    ? JSON.stringify([
        slides,
        panel.theme,
        panel.image,
        atHand.purpose,
        atHand.takenBackFrom,
        ownChoices,
        atHand.instagramMediaType,
        film,
      ])
    : ''
  const confirmedFor = useRef(shown)
  useEffect(() => {
    if (confirmedFor.current !== shown) withdraw()
    confirmedFor.current = shown
  }, [shown, withdraw])
  const { youtube } = video
  const [further, setFurther] = useState(NOTHING_FURTHER)
  const isFurtherAlone = channels.length === 0 && !youtube && further.names !== ''
  const copy = usePublishCopy({
    draftId,
    open,
    mayPrepare: composing && history.ready && !busy,
    busy,
    saveDraft,
    onChanged: withdraw,
  })

  useEffect(() => {
    if (!open) return
    let current = true
    panelRequest<{ rightsRemembered?: boolean }>('publish-preferences').then(
      ({ rightsRemembered }) => {
        if (!current) return
        const remembered = rightsRemembered === true
        setPreferences({ rememberLoaded: true, remembered, remember: remembered })
      },
      // What can't be read here can't be remembered either, as on a phone.
      () => {},
    )
    return () => {
      current = false
    }
  }, [open])

  // Others may be chosen beside the open editor, but not under the eyes of whoever is about to send.
  const defaults = useMemo(() => (open ? readSocialAccountDefaults(workspaceId) : {}), [open, workspaceId])
  const choiceOf = (profiles: readonly AccountProfile[]): AccountChoice => ({
    ...accountsBegunWith(atHand, profiles, defaults),
    ...picked.accounts,
  })
  const engine = useAccountProfiles({
    workspaceId,
    open: open && native,
    platforms: channels,
    choice: choiceOf,
    busy,
  })
  const choice = choiceOf(engine.profiles)
  const accounts = PUBLICATION_ORDER.map((channel): ComposeAccount => {
    const profiles = hasProfiles
      ? engine.profiles.filter(({ platform }) => platform === channel)
      : NO_PROFILES
    const chosen =
      profiles.find(({ id }) => id === choice[channel]) ?? (profiles.length === 1 ? profiles[0] : undefined)
    return {
      channel,
      hasProfiles,
      profiles,
      profileId: chosen?.id ?? null,
      check: chosen && engine.statuses[chosen.id],
      canOpen: abilities.canOpenAccounts,
      loading: engine.loading,
      problem: engine.error,
    }
  })
  const inUse = accounts.filter(({ channel }) => channels.includes(channel))
  const accountTargets = hasProfiles
    ? Object.fromEntries(
        inUse.flatMap(({ channel, profiles, profileId }) => {
          const profile = profiles.find(({ id }) => id === profileId)
          return profile ? [[channel, { profileId: profile.id, expectedHandle: profile.expectedHandle }]] : []
        }),
      )
    : null
  const shortChannel = youtube ? video.channel.channelId : ''
  const lastAccounts = useRef<Record<string, string>>({})
  useEffect(() => {
    const handles = Object.entries(accountTargets ?? {}).map(([channel, { expectedHandle }]) => [
      channel,
      expectedHandle,
    ])
    for (const [channel = '', account] of [...handles, ['youtube', shortChannel]]) {
      const before = lastAccounts.current[channel]
      // Whoever signed in as somebody else meanwhile, or chose another channel, has not confirmed that account.
      if (before && account && before !== account) withdraw()
      lastAccounts.current[channel] = account || before || ''
    }
  }, [accountTargets, shortChannel, withdraw])
  const accountsConfirmed = native
    ? (inUse.length > 0 || youtube) && inUse.every(({ check }) => isVerifiedAccountStatus(check))
    : given.accountsConfirmed

  const { theme, image, language } = panel
  const drawnHash = useMemo(
    () => (open ? drawnContentHash({ slides, theme, brand, image, language }) : ''),
    [open, slides, theme, brand, image, language],
  )
  // A film of its own may have changed while its slides are the same.
  const youtubeChannelId = video.film ? '' : video.channel.channelId
  const drawn = { draftId, drawnHash, accountTargets, youtubeChannelId }
  const channelsOf = (posts: readonly ListedPublication[]) => channelsWithSlides(drawn, posts)
  const withSlides = channelsOf(history.publications)
  const outsideTrash = channelsOf(history.publications.filter(({ trashedAt }) => !trashedAt))
  // Its owner may have deleted a Short on YouTube, also just now, which tells only when it is asked.
  const short = open && composing && youtube && shortWithSlides(drawn, history.publications)
  const shortId = short && (short.youtube?.publicationId || short.id)
  useEffect(() => {
    if (!shortId) return
    const look = () => void publicationRequest(`publications/${shortId}/short-look`, {}).catch(() => {})
    look()
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [shortId])

  const present = `${copy.arrivals} ${shown}`
  const isUnseen = useSettledValue(present, UNSEEN_MS) !== present && preferences.remembered

  const rightsGiven = given.confirmed || preferences.remembered
  const contentGiven = given.content || preferences.remembered
  const captions = publishedCaptions(copy.values)
  const hasTiktok = accounts.some(({ channel, profiles }) => channel === 'tiktok' && profiles.length > 0)
  const posts = history.publications.filter((post) => post.draftId === draftId)
  const layout = captionLayout({ channels, youtubeEnabled: youtube, hasTiktok, posts })
  const { main } = layout
  const lastMain = useRef(main)
  const hasChosen = useRef(false)
  // Channels and accounts may be heard of late: what somebody has written by then stays in the field that they wrote in.
  const keepDescription = useEffectEvent((before: CaptionLayout['main']) => {
    const isTyped = copy.editedNow && copy.typed.has(before)
    if (isTyped && !copy.isByHand(main) && !hasChosen.current) copy.edit(main, copy.values[before])
  })
  useEffect(() => {
    if (open) hasChosen.current = false
  }, [open])
  useLayoutEffect(() => {
    if (lastMain.current !== main) keepDescription(lastMain.current)
    lastMain.current = main
  }, [main])
  const settled = useSettledValue(copy.values, 300)
  // A Short takes title and description of TikTok.
  const needsTiktokCopy = channels.includes('tiktok') || youtube
  const lacks = (field: CopyField, shortest = 1) =>
    !copy.typed.has(field) && (copy.outdated.includes(field) || copy.values[field].trim().length < shortest)
  const copyMissing =
    (needsTiktokCopy && (lacks('title', TITLE_MIN_LENGTH) || lacks('tiktok'))) ||
    // Without a title, only the hashtags may tell that they are still those of other slides.
    (channels.includes('instagram') && (lacks('instagram') || (!needsTiktokCopy && lacks('hashtags', 0)))) ||
    (further.names !== '' && lacks(layout.main))
  const copyPending = copy.comesBack || ((copy.loading || copy.pending) && copyMissing)
  const slideCount = slides.length
  const photoless = photoGaps(slides, image)
  const isReady = history.ready && !video.isChecking
  const validation = validatePublishChannels({
    channels,
    youtubeEnabled: youtube,
    instagramMediaType: video.instagramMediaType,
    slideCount,
    captions,
    title: copy.values.title,
    videoSeconds: video.seconds,
  })
  const gate = gateMessage({
    pendingImages: panel.awaitsPicture || hasPendingImages(slides),
    historyReady: isReady,
    historyError: history.failed,
    queueMessage,
    copyBusy: copy.writing || copyPending,
    channels,
    isFurtherAlone,
    values: copy.values,
    native,
    video,
    nativePublishingAvailable: abilities.nativePublishing,
    rightsGiven,
    contentGiven,
    accountsConfirmed,
    retryReady,
  })
  const rowsFor = (values: typeof copy.values): ChecklistRow[] =>
    publishBlockers({
      channels,
      youtube: youtube && !video.isChecking,
      title: values.title,
      captions: values === copy.values ? captions : publishedCaptions(values),
      historyReady: isReady,
      historyError: history.failed,
      queueBlockerMessage: queueMessage,
      native,
      nativePublishingAvailable: abilities.nativePublishing,
      slideCount,
      awaitsPicture: panel.awaitsPicture,
      photoless: photoless.length < slideCount && !hasPendingImages(slides) ? photoless : [],
      brand,
      copyGenerating: copy.writing,
      copyPending,
      copyTypedEarlier: copy.typedEarlier,
      accounts: native
        ? inUse.map((account) => {
            const projection = accountProjection(account)
            return {
              channel: account.channel,
              state: accountBlockerState(projection),
              problem: projection.problem,
              profileId: projection.profileId,
            }
          })
        : [],
      youtubeAccount: video.channel,
      further,
      // A post whose answer got lost may be out already, and stands in its own way otherwise.
      withSlides: busy ? [] : withSlides,
      inTrash: withSlides.filter((channel) => !outsideTrash.includes(channel)),
      unclear: unclearChannels(drawn, history.publications),
      earlierNames: busy ? {} : earlierNames(drawn, history.publications),
      videoRequired: video.isRequired && !video.isChecking,
      hasVideoStudio: !runsOnPhone(),
      videoProblem: video.problem,
      musicMissing: video.musicMissing,
      musicReady: video.isMusicReady,
      isFilmReordered: isReordered(video.film?.shown ?? []),
      confirmed: rightsGiven && contentGiven,
      accountsConfirmed,
      retryReady,
      gateMessage: gate,
    })
  const rows = rowsFor(copy.values)
  const limits = validation.flatMap(({ channel, issues }) =>
    issues
      .filter(({ code }) => ['caption-max', 'hashtags-max', 'title-max'].includes(code))
      .map(
        ({ code, label, values }): ChecklistRow => ({
          id: `valid-${channel}-${code}`,
          label,
          values,
          tone: 'blocker',
          fix: limitFix(channel, code, copy.values.hashtags),
          fixLabel: 'Anpassen',
        }),
      ),
  )
  const held = gate !== '' || rows.some(({ tone }) => tone === 'blocker') || validation.some(({ ok }) => !ok)

  const onErrorNow = useRef(onError)
  onErrorNow.current = onError
  return {
    copy,
    isCopyAwaited: copy.pending && copyMissing,
    isCopyPending: copyPending,
    captions,
    layout,
    channels,
    toggleChannel(channel, on, isForThisAlone) {
      if (channel === 'youtube' && on) video.askForYoutube()
      const wanted = on
        ? [...panel.selectedChannels, channel]
        : panel.selectedChannels.filter((id) => id !== channel)
      const chosen = ['tiktok', 'instagram', 'youtube'].filter((id) => wanted.includes(id))
      // Each channel then shows its own text.
      hasChosen.current = true
      // Whoever corrects a post on one channel still posts the next slideshow on the usual ones.
      const isPreparedAnew = history.publications.some((post) => post.draftId === draftId)
      panel.onSelectedChannelsChange(chosen, isForThisAlone || isPreparedAnew)
      withdraw()
    },
    video,
    further,
    setFurther,
    isFurtherAlone,
    accounts,
    accountTargets,
    connectedAccounts: Object.fromEntries(
      inUse.map(({ channel, profiles }) => [channel, profiles.map((profile) => profile.expectedHandle)]),
    ),
    selectProfile(channel, profileId) {
      pick({ accounts: { [channel]: profileId } })
    },
    selectInstagramMediaType: (type) => pick({ instagramMediaType: type }),
    forgetChoices: choices.forget,
    rights: { ...given, ...preferences },
    rightsGiven,
    contentGiven,
    accountsConfirmed,
    confirm: (checked) =>
      setGiven((last) => ({
        confirmed: checked,
        content: checked,
        accountsConfirmed: native ? last.accountsConfirmed : checked,
      })),
    confirmAccounts: (checked) => setGiven((last) => ({ ...last, accountsConfirmed: checked })),
    setRemember(remember) {
      setPreferences((last) => ({ ...last, remember }))
      panelRequest<{ rightsRemembered?: boolean }>('publish-preferences', { rightsRemembered: remember })
        .then(({ rightsRemembered }) => {
          const remembered = rightsRemembered === true
          setPreferences({ rememberLoaded: true, remembered, remember: remembered })
          if (!remember) setGiven(NOTHING_CONFIRMED)
        })
        .catch((error: unknown) => {
          setPreferences((last) => ({ ...last, remember: false }))
          onErrorNow.current(error instanceof Error ? error.message : '')
        })
    },
    withdraw,
    validation,
    // Rows wait for a pause in typing; texts that arrive by themselves count at once.
    checklist: [
      ...(copy.editedNow ? rowsFor(settled) : rows),
      ...limits,
      ...designCheckBlockers(designCheck),
    ],
    held: held || isUnseen,
    isUnseen,
    button: publishButtonState({
      busy,
      blocked: held,
      items: [...rows, ...limits],
      historyReady: isReady,
      historyError: history.failed,
      queueBlocked: queueMessage !== '',
      channelNames: publishedNames(channels, youtube),
    }),
  }
}
