import type { TextValues } from '../../locales/translate.ts'
import { type JsonRecord, listOf, recordsOf } from '../../models/core/json.ts'
import { clamp } from '../../models/core/numbers.ts'
import { textForm } from '../../models/core/text.ts'
import { researchFailure, SILENT_RESEARCH, WAITS_FOR_PROGRAM } from '../../models/research/research-job.ts'

export type ResearchKind = 'research' | 'link' | 'capture'
export type ResearchTone = 'run' | 'idle' | 'warn' | 'err' | 'ok'

export interface ProgressStep {
  key: string
  label: string
  state: 'done' | 'active' | 'todo'
}

/** What the banner of a search says and offers. Texts are German. */
export interface ResearchProgressState {
  kind: ResearchKind
  status: string
  tone: ResearchTone
  titleKey: string
  textKey: string
  steps: ProgressStep[]
  counter: { key: string; values: TextValues; fraction: number } | null
  /** How full the bar is. */
  fraction: number
  pages: number
  cap: number
  resultCount: number
  /** What only a person can do, in the research window. */
  handoff: 'captcha' | 'login' | 'check' | null
  showSteps: boolean
  showBar: boolean
  canStop: boolean
  canResume: boolean
  canRestart: boolean
  canShowWindow: boolean
}

const finished = new Set(['done', 'completed', 'cancelled', 'error', 'blocked', 'needsReview'])
/** How long an ended search stays in view. */
const shownAfterEndMs = 600_000

const lastStep: Readonly<Record<ResearchKind, string>> = {
  research: 'Vorschauen',
  link: 'Beitrag',
  capture: 'Original',
}
const runningTitle: Readonly<Record<ResearchKind, string>> = {
  research: 'TikTok wird nach „{query}“ durchsucht',
  link: 'Link von {handle} wird gelesen',
  capture: 'Original wird gelesen',
}

/** When the last was heard of a search, in epoch milliseconds: one that shall go on at once has no time of its own. */
export function lastSignOf(job: JsonRecord): number {
  const times = [job.updatedAt, job.createdAt, recordsOf(job.events).at(-1)?.at]
  return Math.max(0, ...times.map((time) => Date.parse(textForm(time)) || 0))
}

const countOf = (value: unknown) => Math.max(0, Number(value) || 0)

function kindOf(job: JsonRecord): ResearchKind {
  if (job.jobKind === 'link') return 'link'
  const isCapture =
    job.jobKind === 'capture' || Number(job.captureCount) > 0 || listOf(job.postUrls).length > 0
  return isCapture ? 'capture' : 'research'
}

export function researchProgressState(
  job: JsonRecord | null | undefined,
  {
    now = Date.now(),
    resultCount = 0,
    isSilent = false,
  }: { now?: number; resultCount?: number; isSilent?: boolean } = {},
): ResearchProgressState | null {
  if (!job?.id) return null
  const status = textForm(job.status) || 'pending'
  const isFinished = finished.has(status)
  const endedAt = Date.parse(textForm(job.updatedAt || job.createdAt))
  const canGoOn = status === 'error' && Boolean(job.canResume)
  if (isFinished && !canGoOn && now - endedAt > shownAfterEndMs) return null

  const kind = kindOf(job)
  const cap = countOf(job.pageCap)
  const pages = cap ? Math.min(countOf(job.pages), cap) : countOf(job.pages)
  const phase = textForm(job.phase) || (kind === 'research' ? 'search' : 'profiles')
  const counter = counterOf(job, { phase, pages, cap })
  const wording = wordingOf(job, { kind, status, resultCount, isSilent })
  const handoff = wording.handoff ?? null
  return {
    kind,
    status,
    tone: wording.tone,
    titleKey: wording.title,
    textKey: wording.text ?? '',
    steps: stepsOf(kind, phase, isFinished && status !== 'error'),
    counter,
    fraction: counter ? clamp(counter.fraction, 0.04, 1) : 0,
    pages,
    cap,
    resultCount,
    handoff,
    showSteps: ['pending', 'running', 'priority-wait'].includes(status),
    showBar: counter !== null && (status === 'running' || status === 'paused'),
    canStop: !isFinished && wording.isOpen === true,
    canResume: status === 'paused' || canGoOn,
    canRestart: !canGoOn && (status === 'error' || status === 'blocked'),
    canShowWindow: ['pending', 'running', 'paused'].includes(status),
  }
}

function counterOf(
  job: JsonRecord,
  { phase, pages, cap }: { phase: string; pages: number; cap: number },
): ResearchProgressState['counter'] {
  const total = countOf(job.total)
  if (phase === 'profiles' && total > 0) {
    const current = countOf(job.current)
    return {
      key: '{count} von {total} Creatorn gemessen',
      values: { count: Math.min(current, total), total },
      fraction: current / total,
    }
  }
  const target = countOf(job.target)
  if (target > 0 && phase === 'search') {
    const count = Math.min(countOf(job.candidates), target)
    return {
      key: '{count} von {total} Slideshows gefunden',
      values: { count, total: target },
      fraction: count / target,
    }
  }
  return cap > 0
    ? { key: 'Seite {pages} von max. {cap}', values: { pages, cap }, fraction: pages / cap }
    : null
}

function stepsOf(kind: ResearchKind, phase: string, allDone: boolean): ProgressStep[] {
  const first = kind === 'research' ? { key: 'search', label: 'Suche' } : { key: 'profiles', label: 'Profil' }
  const steps = [first, { key: 'details', label: lastStep[kind] }]
  const active = Math.max(
    0,
    steps.findIndex(({ key }) => key === phase),
  )
  return steps.map((step, index) => ({
    ...step,
    state: allDone || index < active ? 'done' : index === active ? 'active' : 'todo',
  }))
}

interface Wording {
  tone: ResearchTone
  title: string
  text?: string
  handoff?: 'captcha' | 'login' | 'check'
  /** There is still something to stop. */
  isOpen?: true
}

const handoffs: Readonly<Record<'captcha' | 'login' | 'check', Pick<Wording, 'title' | 'text'>>> = {
  captcha: {
    title: 'TikTok möchte eine kurze Prüfung',
    text: 'Erledige sie im Recherche-Fenster. Danach auf Weiter tippen.',
  },
  login: {
    title: 'Bei TikTok anmelden',
    text: 'Melde dich im Recherche-Fenster an. Danach auf Weiter tippen.',
  },
  check: { title: 'Suche pausiert', text: 'Prüfe TikTok im Recherche-Fenster. Danach auf Weiter tippen.' },
}

const savedResults = 'Gefundene Treffer bleiben gespeichert.'

function wordingOf(
  job: JsonRecord,
  {
    kind,
    status,
    resultCount,
    isSilent,
  }: { kind: ResearchKind; status: string; resultCount: number; isSilent: boolean },
): Wording {
  switch (status) {
    case 'pending': {
      const waitsForProgram = recordsOf(job.events).at(-1)?.text === WAITS_FOR_PROGRAM
      const next = isSilent ? SILENT_RESEARCH.pending : 'Das Recherche-Fenster startet gleich.'
      return {
        tone: isSilent || waitsForProgram ? 'idle' : 'run',
        title: isSilent ? 'Suche wartet' : runningTitle[kind],
        text: waitsForProgram ? WAITS_FOR_PROGRAM : next,
        isOpen: true,
      }
    }
    case 'running':
      if (isSilent) {
        return {
          tone: 'idle',
          title: 'Suche unterbrochen',
          text: SILENT_RESEARCH.running,
          isOpen: true,
        }
      }
      return { tone: 'run', title: runningTitle[kind], isOpen: true }
    case 'priority-wait':
      return {
        tone: 'idle',
        title: 'Suche wartet kurz',
        text: 'Erst wird deine Slideshow fertig erstellt.',
        isOpen: true,
      }
    case 'paused': {
      const { pauseReason: reason } = job
      const handoff = reason === 'captcha' || reason === 'login' ? reason : 'check'
      const { title, text } = handoffs[handoff]
      // Only its worker knows what there is to check, or that going on at once would be in vain.
      const said = handoff === 'check' && researchFailure(job)
      return { tone: 'warn', title, text: said || text, handoff, isOpen: true }
    }
    case 'error':
    case 'blocked':
      return job.canResume
        ? { tone: 'err', title: 'Verbindung unterbrochen', text: 'Deine Treffer sind gespeichert.' }
        : { tone: 'err', title: 'Suche gestoppt', text: researchFailure(job) || savedResults }
    case 'cancelled':
      return { tone: 'idle', title: 'Suche beendet', text: savedResults }
  }
  if (kind === 'link') return { tone: 'ok', title: 'Link gelesen' }
  if (kind === 'capture') return { tone: 'ok', title: 'Original gelesen' }
  if (job.pageCapReached) {
    return {
      tone: 'ok',
      title: 'Seitenlimit erreicht · {count} Treffer',
      text: 'Starte eine neue Suche für mehr.',
    }
  }
  if (resultCount > 0) return { tone: 'ok', title: '{count} Treffer gefunden' }
  return { tone: 'ok', title: 'Suche fertig', text: 'Keine neuen Treffer für diese Suche.' }
}
