import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { type LocalJob, localRequest } from '../../clients/local-jobs.ts'
import { hasWish, usePageWish, wishFor } from '../../clients/page-wishes.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { type LocalJobTask, useLocalJob } from '../../clients/use-local-job.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import type { ActivityRow } from '../../kit/status/activity-rows.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { looksLikeLink } from '../../models/discover/post-link.ts'
import { isSinglePostCaptureJob, isTopicResearchJob } from '../../models/discover/template-query.ts'
import { SILENT_RESEARCH_MS } from '../../models/research/research-job.ts'
import { type LinkResearchAnswer, requestLinkResearch } from './link-research.ts'
import { activeMinViews, noFacets } from './narrowing.ts'
import { lastSignOf } from './research-progress.ts'
import { type SearchTab, type SearchTabsStore, useSearchTabs } from './search-tabs.ts'
import type { DiscoverPage, DiscoverState } from './use-discover-view.ts'
import { appliedVorlagenQuery } from './view-state.ts'

const TYPING_PAUSE_MS = 280
const TARGET = 20
const TIKTOK = 'https://www.tiktok.com/'

interface LinkFailure {
  text: string
  /** What could not be read. */
  link: string
  /** The service was away: it says nothing any more once that is back. */
  isAway?: boolean
  /** Another search was in the way: it says nothing any more once that has ended. */
  isBusy: boolean
}
const noFailure: LinkFailure = { text: '', link: '', isBusy: false }
const BUSY = { text: 'Gerade läuft schon eine Suche. Stoppe sie oder warte kurz.', isBusy: true }

/** Whether somebody has gone into the field, or has written in it since. */
type Writing = '' | 'entered' | 'writing'

export interface Research {
  task: LocalJobTask
  job: LocalJob | null
  tabs: SearchTabsStore
  /** A search for a topic goes on: there can't be a second one. */
  isTopicActive: boolean
  /** Something is being read on the platform right now. */
  researching: boolean
  /** It goes on by itself, but nobody has worked on it for a while. */
  isSilent: boolean
  /** A tab other than the latest search's. */
  earlierTab: SearchTab | null
  /** The latest search has a tab; without one its results are out of view. */
  hasJobTab: boolean
  /** What the shown posts are about. */
  appliedQuery: string
  /** The search whose posts are shown; empty when they come from everything that is stored. */
  searchJobId: string
  /** The typed topic is another one than the running search's. */
  wantsSwitch: boolean
  /** German; empty when the last link could be read. */
  linkError: string
  /** Why the last request was refused, or that the service is away. German; empty when all is well. */
  failure: string
  /** Has the post of a link that led nowhere read anew; null where nobody knows the link any more. */
  readAgain: (() => void) | null
  /** Another part of the page tells how the search goes on, and stops it. */
  hasProgress: boolean
  start: (text: string) => Promise<void>
  switchTo: (text: string) => Promise<void>
  steer: (action: 'cancel' | 'resume' | 'restart') => void
  showWindow: (() => void) | undefined
  /** Follows the typing: what is stored is narrowed, nothing is started. */
  type: (text: string) => void
  enterField: () => void
  leaveField: () => void
  /** Shows what is stored for a topic, or the latest search for null. */
  apply: (text: string, presetQuery: string | null) => void
}

interface Keyword {
  keyword: string
  setKeyword: (keyword: string) => void
}

/** The brand's searches on the platform: starting, following, stopping, and coming back to them. */
export function useResearch(page: DiscoverPage, { keyword, setKeyword }: Keyword): Research {
  const { state, change, storage } = page
  const { scope, searchValue, presetQuery } = state
  const task = useLocalJob('public-research')
  const tabs = useSearchTabs(storage)
  const [openedJobId] = useState(state.jobId)
  const [linkFailure, setLinkFailure] = useState(noFailure)
  /** A refused start that its person has gone on from. */
  const [leftFailure, setLeftFailure] = useState('')
  const typing = useRef(0)
  /** The field is its person's, whatever the service answers meanwhile: a text that came late would join what they type. */
  const isWriting = useRef<Writing>('')
  /** How often its person has asked for something new: it outweighs what the page was about to take over. */
  const begun = useRef(0)
  const stopTyping = () => clearTimeout(typing.current)

  // Of a remembered job, only its id is known until the service answers: it may have read a single post.
  const isUnsure = task.checking && task.job?.id !== openedJobId
  const job = isUnsure ? null : task.job
  const isCapture = isSinglePostCaptureJob(job)
  const isTopic = isTopicResearchJob(job)
  const jobKeyword = isTopic ? textForm(job?.keyword) : ''
  const isActive = task.active && job !== null
  const isTopicActive = isActive && !isCapture
  const hasJobTab = isTopic && tabs.tabs.some(({ id }) => id === job?.id)
  const earlierTab = tabs.active && tabs.active.id !== job?.id ? tabs.active : null
  const typed = searchValue.trim()

  const apply: Research['apply'] = (text, preset) => {
    stopTyping()
    change({ searchValue: text, presetQuery: preset, linkFocus: '', scope: 'search', page: 1, dropped: [] })
  }

  const wishOf = (text: string) => ({
    keyword: text,
    target: TARGET,
    minViews: Number(activeMinViews(state)),
  })
  const queue = async (text: string) => textForm((await apiRequest<JsonRecord>('jobs', wishOf(text))).id)

  /** False when another search is in its way. */
  async function startFresh(text: string): Promise<boolean> {
    begun.current++
    setKeyword(text)
    apply(text, null)
    const answer = await task.start(wishOf(text))
    if (answer) return true
    // One that runs shows with its "Stop"; the topic stays in the field.
    if (task.isFollowing()) {
      isWriting.current = 'writing'
      change({ searchValue: text })
      return false
    }
    // What is stored on the topic, instead of what an earlier search had found on another.
    change({ presetQuery: text })
    return true
  }

  const showLink = (postId: string) => {
    stopTyping()
    change({
      presetQuery: null,
      linkFocus: postId,
      scope: 'search',
      radarTab: 'all',
      facets: noFacets,
    })
  }

  /** One that waits for its person may be out of view: here it can be helped, or stopped. The link stays in the field. */
  function showInTheWay(other: LinkResearchAnswer): void {
    isWriting.current = 'writing'
    task.adopt(other)
    if (other.postId) showLink(other.postId)
    else if (other.job) {
      tabs.select(other.job.id)
      change({ linkFocus: '', presetQuery: null })
    }
  }

  async function readLink(text: string): Promise<void> {
    begun.current++
    setLinkFailure(noFailure)
    const answer = await requestLinkResearch(text)
    const { value } = answer
    if (!value) {
      const { error, code, inTheWay } = answer
      setLinkFailure({ text: error, link: text, isBusy: inTheWay !== undefined, isAway: code === 'offline' })
      if (answer.inTheWay) showInTheWay(answer.inTheWay)
      return
    }
    task.adopt(value)
    wakeResearch()
    showLink(textForm(value.postId))
  }

  const start: Research['start'] = async (given) => {
    const text = given.trim()
    isWriting.current = ''
    setLeftFailure('')
    const canStart = !task.submitting && !isTopicActive
    const isLink = looksLikeLink(text)
    setLinkFailure(isLink && isTopicActive ? { ...BUSY, link: text } : noFailure)
    if (isLink) return canStart ? readLink(text) : undefined
    if (text && canStart) await startFresh(text)
    else if (job && isTopicActive) {
      tabs.open({ id: job.id, query: jobKeyword, at: Date.parse(textForm(job.createdAt)) || undefined })
      apply(jobKeyword, null)
    }
  }

  const steer: Research['steer'] = (action) => {
    // It may have said what is steered now.
    setLinkFailure(noFailure)
    void task.start({ keyword: jobKeyword || textForm(job?.keyword) || keyword, jobId: job?.id, action })
  }

  const switchTo: Research['switchTo'] = async (given) => {
    const text = given.trim()
    if (!text || task.submitting) return
    isWriting.current = ''
    await task.start({ keyword: jobKeyword || keyword, jobId: job?.id, action: 'cancel' })
    if (await startFresh(text)) return
    // More than one was waiting: this one joins them.
    const id = await queue(text).catch(() => '')
    if (!id) return
    wakeResearch()
    wishFor('discover', { follow: id })
  }

  const type: Research['type'] = (text) => {
    isWriting.current = text ? 'writing' : 'entered'
    change({ searchValue: text })
    stopTyping()
    if (!task.job) setLeftFailure(task.error)
    // Nothing that is stored speaks of a link.
    if (isTopicActive || looksLikeLink(text)) return
    const presetQuery = text.trim() || null
    // All topics together answer to none. At once: by the end of the pause, its person may look at the saved ones.
    if (scope === 'all' && presetQuery) return change({ presetQuery, scope: 'search' })
    typing.current = window.setTimeout(() => change({ presetQuery, page: 1 }), TYPING_PAUSE_MS)
  }
  useEffect(() => () => clearTimeout(typing.current), [])

  useFollowing({
    ...{ page, task, job, isTopic, isCapture, jobKeyword, keyword, tabs, earlierTab, openedJobId },
    ...{ isTopicActive, start, queue, apply, showLink, isWriting, begun },
  })

  useChangesOf([], () => setLinkFailure(noFailure), linkFailure.isAway === true)

  const { linkFocus } = state
  const linkOf = (): string => {
    if (looksLikeLink(searchValue)) return searchValue
    const handle = isCapture ? textForm(job?.keyword) : ''
    return handle.startsWith('@') && linkFocus ? `${TIKTOK}${handle}/photo/${linkFocus}` : ''
  }
  const link = linkOf()
  const showsSearch = scope === 'search' && presetQuery === null && (linkFocus !== '' || !earlierTab)
  const hasWindow = desktopBridge()?.openBrowser !== undefined
  return {
    task,
    job,
    tabs,
    isTopicActive,
    researching: isActive && job?.status !== 'paused',
    isSilent: useIsSilent(job),
    earlierTab,
    hasJobTab,
    appliedQuery:
      earlierTab && presetQuery === null
        ? earlierTab.query
        : appliedVorlagenQuery({ presetQuery, topicJobKeyword: hasJobTab ? jobKeyword : '', keyword }),
    searchJobId: earlierTab?.id ?? (hasJobTab && job ? job.id : ''),
    wantsSwitch:
      isTopicActive &&
      scope !== 'saved' &&
      typed !== '' &&
      !looksLikeLink(typed) &&
      typed.toLowerCase() !== jobKeyword.toLowerCase(),
    // Whoever types something else has left the link behind.
    linkError: linkFailure.link === link.trim() && (!linkFailure.isBusy || isActive) ? linkFailure.text : '',
    failure: task.error === leftFailure ? '' : task.error,
    readAgain: link ? () => void readLink(link) : null,
    hasProgress: showsSearch && job !== null && (hasJobTab || job.jobKind !== 'research'),
    start,
    switchTo,
    steer,
    showWindow: hasWindow ? () => void showResearchWindow(jobKeyword) : undefined,
    type,
    enterField() {
      isWriting.current ||= 'entered'
    },
    leaveField() {
      if (isWriting.current === 'entered') isWriting.current = ''
    },
    apply(text, preset) {
      // Whoever chooses a topic has left what they were writing.
      isWriting.current = ''
      apply(text, preset)
    },
  }
}

/** Whether a search that should run has lost its worker, or never had one. */
function useIsSilent(job: LocalJob | null): boolean {
  const [now, setNow] = useState(Date.now)
  const lastSign = job ? lastSignOf(job) : 0
  useEffect(() => {
    const left = lastSign + SILENT_RESEARCH_MS - Date.now()
    const timer = setTimeout(() => setNow(Date.now()), Math.max(0, left))
    return () => clearTimeout(timer)
  }, [lastSign])
  const isMeantToRun = job?.status === 'running' || job?.status === 'pending'
  return isMeantToRun && now - lastSign >= SILENT_RESEARCH_MS
}

/** Whether the shown topic can be searched for anew. */
export function canSearchPlatform({ scope, linkFocus }: DiscoverState, research: Research): boolean {
  const { appliedQuery, task } = research
  const isTopic = appliedQuery.trim() !== '' && !looksLikeLink(appliedQuery)
  return scope === 'search' && !linkFocus && isTopic && !task.active && !task.submitting
}

interface Followed
  extends Pick<Research, 'task' | 'job' | 'tabs' | 'isTopicActive' | 'earlierTab' | 'start' | 'apply'> {
  /** Begins a search as soon as the one that runs has ended; answers with its id. */
  queue: (text: string) => Promise<string>
  showLink: (postId: string) => void
  isWriting: RefObject<Writing>
  begun: RefObject<number>
  page: DiscoverPage
  isTopic: boolean
  isCapture: boolean
  jobKeyword: string
  keyword: string
  openedJobId: string
}

/** The page takes over what was begun elsewhere: on the start page, in another window, before a restart. */
function useFollowing(followed: Followed): void {
  const { page, task, job, isTopic, isCapture, jobKeyword, keyword, tabs, earlierTab, openedJobId } = followed
  const { change } = page
  /** The search that reads a link from the start page. */
  const linkJobId = useRef('')
  const followedId = useRef(openedJobId)
  const isFirst = useRef(true)
  const jobId = job?.id
  const topicId = isTopic ? jobId : undefined

  /** Without a search of the page's own, the field says what the posts below it are about. */
  const followTopicShown = useEffectEvent(() => {
    const keepsText = isFirst.current && page.restored
    isFirst.current = false
    if (keepsText || followed.isWriting.current || task.submitting || page.state.presetQuery !== null) return
    if (!job || isCapture) change({ searchValue: earlierTab?.query ?? keyword })
  })
  // At once: whoever went into the field in between would write behind it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the topic, and whose it is
  useLayoutEffect(followTopicShown, [keyword, earlierTab?.id, jobId, isCapture])

  /** Another job that the brand has, unless this page has one by then. */
  const adopt = useEffectEvent(async (id: string, fits: (job: LocalJob) => boolean, signal: AbortSignal) => {
    const { begun } = followed
    const before = begun.current
    const answer = await localRequest('public-research', null, id).catch(() => null)
    if (!answer?.job || !fits(answer.job) || signal.aborted || begun.current !== before) return
    task.adopt(answer)
    return answer.job
  })
  /** The job that the page takes over by its id; a newer wish ends that. */
  const taking = useRef(new AbortController())
  const takeOver = (id: string) => {
    taking.current.abort()
    taking.current = new AbortController()
    return id ? adopt(id, () => true, taking.current.signal) : undefined
  }
  const open = useEffectEvent(() => {
    if (!task.job && openedJobId && !hasWish('discover')) void takeOver(openedJobId)
  })
  useEffect(() => {
    open()
    return () => taking.current.abort()
  }, [])

  const { tickets = [], attention = [] } = useActivityCenter() ?? {}
  const isSearch = ({ kind, objectId }: ActivityRow) => kind === 'job' && Boolean(objectId)
  // One that waits for its user is only news where there is no other.
  const waiting = task.job ? [] : attention.filter(({ status }) => status.state === 'needs-you')
  const ticketId = [...tickets, ...waiting].find(isSearch)?.objectId
  const adoptTicket = useEffectEvent((signal: AbortSignal) => {
    const isTakingLink = linkJobId.current !== '' && linkJobId.current !== task.job?.id
    if (!ticketId || ticketId === task.job?.id || isTakingLink || task.submitting || task.active) return
    void adopt(ticketId, ({ jobKind }) => jobKind === 'research', signal)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only news from elsewhere
  useEffect(() => {
    const ended = new AbortController()
    adoptTicket(ended.signal)
    return () => ended.abort()
  }, [ticketId])

  const followTopic = useEffectEvent((id: string) => {
    // One that goes on is shown all the same: only here can it be stopped.
    if (!task.active && tabs.isClosed(id)) return
    const createdAt = Date.parse(textForm(job?.createdAt))
    const hasTab = tabs.tabs.some((tab) => tab.id === id)
    const isKnown = followedId.current === id
    // Its tab may have come with the brand's earlier searches, behind the one that is shown.
    if (jobKeyword && !(hasTab && isKnown)) {
      tabs.open({ id, query: jobKeyword, at: Number.isNaN(createdAt) ? undefined : createdAt })
    }
    if (isKnown) return
    followedId.current = id
    followed.apply(followed.isWriting.current ? page.state.searchValue : jobKeyword, null)
    change({ jobId: id, page: 1 })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a closed one shows again once it is started anew
  useEffect(() => {
    if (topicId) followTopic(topicId)
  }, [topicId, task.active])

  /** Its person asks for it: it comes into view, whatever the page shows and whether it follows it already. */
  const show = useEffectEvent(async (id: string) => {
    const wanted = await takeOver(id)
    const postId = textForm(wanted?.linkPostId)
    if (postId) {
      linkJobId.current = id
      followed.showLink(postId)
    } else if (wanted && isTopicResearchJob(wanted)) {
      const query = textForm(wanted.keyword)
      tabs.open({ id, query, at: Date.parse(textForm(wanted.createdAt)) || undefined })
      followedId.current = id
      followed.apply(followed.isWriting.current ? page.state.searchValue : query, null)
      change({ jobId: id })
    }
  })

  // Comes last: what somebody wants now outweighs what the page remembers.
  usePageWish('discover', (wish) => {
    // Whether the remembered search still runs decides what can be done.
    if (task.checking || task.submitting) return false
    if ('follow' in wish) {
      if (wish.postId) {
        linkJobId.current = wish.follow
        if (wish.link) {
          followed.isWriting.current = 'writing'
          change({ searchValue: wish.link })
        }
        followed.showLink(wish.postId)
        void takeOver(wish.follow)
      } else void show(wish.follow)
      return true
    }
    const { search, hook, start } = wish
    void takeOver('')
    if (followed.isTopicActive && !looksLikeLink(search)) {
      // The page offers to change over to it.
      change({ searchValue: search, linkFocus: '', scope: 'search' })
      if (start) void followed.queue(search).then(takeOver, () => {})
    } else if (start || looksLikeLink(search)) {
      change({ searchValue: search, scope: 'search', ...(hook && { facets: { ...noFacets, hook } }) })
      void followed.start(search)
    } else {
      followed.isWriting.current = ''
      followed.apply(search, search)
    }
    return true
  })
}

function wakeResearch(): void {
  desktopBridge()
    ?.runPendingResearch?.()
    .catch(() => {})
}

/** Once it was left, the window is empty: then it shows the search for the topic, where its user is needed. */
async function showResearchWindow(topic: string): Promise<void> {
  const bridge = desktopBridge()
  const state = await bridge?.getState?.().catch(() => null)
  const search = topic && `${TIKTOK}search/photo?q=${encodeURIComponent(topic)}`
  const address = state?.url || search || TIKTOK
  await bridge?.openBrowser?.(address, { workspaceId: activeWorkspaceId() }).catch(() => {})
}
