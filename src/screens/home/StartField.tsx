import './StartField.css'
import { ArrowRight, Compass, Lightbulb, Link } from 'lucide'
import { type FormEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { wishFor } from '../../clients/page-wishes.ts'
import { openLinkFlow } from '../../clients/start-routing.ts'
import { useKeptText } from '../../clients/use-kept-state.ts'
import { workspaceFetch } from '../../clients/workspace-scope.ts'
import type { HomeViewProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { useIsShown } from '../../kit/use-problem.ts'
import {
  detectStartIntent,
  INTENT_ACTIONS,
  INTENT_HINTS,
  LINK_PROBLEMS,
  type SocialLink,
} from '../../models/navigation/start-intent.ts'

const WAYS = [
  { kind: 'link', name: 'Link' },
  { kind: 'niche', name: 'Nische' },
  { kind: 'idea', name: 'Idee' },
] as const
const ICONS = { empty: Lightbulb, link: Link, niche: Compass, idea: Lightbulb }
const MAX_LENGTH = 600

const NO_PROBLEM = { message: '', canRetry: false, shortLink: '' }

/** A phone says where slideshows are made before somebody types an idea. */
const wayHint = (kind: (typeof WAYS)[number]['kind']) =>
  kind === 'idea' && runsOnPhone() ? 'Am Mac verfügbar' : INTENT_HINTS[kind]

/** One field for whatever someone starts from: a captured post, a niche to look into or an idea. */
export function StartField({
  onIdea,
  onInspect,
  onNavigate,
}: Pick<HomeViewProps, 'onIdea' | 'onInspect' | 'onNavigate'>) {
  const { t } = useLocale()
  const input = useRef<HTMLInputElement>(null)
  const [text, setText] = useKeptText('start', '')
  /** Whoever only looks elsewhere finds their words again. What led somewhere is used. */
  const isUsed = useRef(false)
  const forgetUsed = useEffectEvent(() => isUsed.current && setText(''))
  useEffect(() => () => void forgetUsed(), [])
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState(NO_PROBLEM)
  /** Whoever goes elsewhere while a link is looked up is not called away from there. */
  const isShown = useIsShown()
  const intent = detectStartIntent(text)
  const name = t('TikTok-Link, Nische oder Idee')

  async function openLink(link: SocialLink): Promise<void> {
    setBusy(true)
    const result = await openLinkFlow(link, {
      fetchImpl: workspaceFetch,
      onInspect: (post) => isShown.current && onInspect(post as Parameters<typeof onInspect>[0]),
      onNavigate: (page) => isShown.current && onNavigate(page),
      runPendingResearch: () => desktopBridge()?.runPendingResearch?.(),
    })
    setBusy(false)
    if (result.kind === 'existing' || result.kind === 'capture') return
    isUsed.current = false
    if (result.kind === 'unsupported') {
      const shortLink = result.reason === 'short-link' ? link.url : ''
      setProblem({ ...NO_PROBLEM, message: LINK_PROBLEMS[result.reason], shortLink })
    } else setProblem({ ...NO_PROBLEM, message: result.message, canRetry: true })
  }

  function discover(search: string): void {
    isUsed.current = true
    wishFor('discover', { search, start: false })
    onNavigate('discover')
  }

  function submit(event: FormEvent): void {
    event.preventDefault()
    if (busy) return
    setProblem(NO_PROBLEM)
    isUsed.current = true
    if (intent.kind === 'empty') input.current?.focus()
    else if (intent.kind === 'link') void openLink(intent.link)
    else if (intent.kind === 'idea') onIdea(intent.text)
    else discover(intent.text)
  }

  return (
    <search>
      <form className="start-field" onSubmit={submit}>
        <div className="start-field-box">
          <Icon icon={ICONS[intent.kind]} size={20} />
          <input
            ref={input}
            value={text}
            maxLength={MAX_LENGTH}
            autoComplete="off"
            spellCheck={false}
            aria-label={name}
            placeholder={name}
            onChange={(event) => {
              isUsed.current = false
              setText(event.target.value)
              setProblem(NO_PROBLEM)
            }}
          />
          <Button type="submit" look="primary" size="main" trailing={ArrowRight} busy={busy}>
            {t(INTENT_ACTIONS[intent.kind])}
          </Button>
        </div>
        <ul className="start-field-ways" aria-label={t('So geht es weiter')}>
          {WAYS.map(({ kind, name }) => (
            <li key={kind} aria-current={intent.kind === kind || undefined}>
              <strong>{t(name)}</strong> {t(wayHint(kind))}
            </li>
          ))}
        </ul>
        <p className="start-field-problem" role="status">
          {problem.message && t(problem.message)}
          {problem.canRetry && (
            <Button type="submit" size="compact">
              {t('Erneut versuchen')}
            </Button>
          )}
          {/* The links that TikTok's app copies. On a phone, there are no others. */}
          {problem.shortLink && (
            <Button size="compact" onClick={() => discover(problem.shortLink)}>
              {t('In Entdecken lesen')}
            </Button>
          )}
        </p>
      </form>
    </search>
  )
}
