import './OriginalPreview.css'
import { Sparkles } from 'lucide'
import { type JSX, useEffect, useEffectEvent, useRef, useState } from 'react'
import { aiBilling, useAiSetup } from '../../clients/ai-setup.ts'
import { askOnce, wishesLeftAlone } from '../../clients/ask-once.ts'
import { followWork } from '../../clients/follow-work.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { lastingFetch } from '../../clients/workspace-scope.ts'
import { RecoveryButton } from '../../features/ai/RecoveryButton.tsx'
import { changeWork, useOngoingWork, workOn } from '../../features/creation/ongoing-work.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import { failureFields } from '../../models/ai/recovery.ts'
import { listOf } from '../../models/core/json.ts'
import { MAX_SLIDES } from '../../models/drafts/slide-mapping.ts'
import type { Breakdown } from '../../models/references/breakdown-taxonomy.ts'
import { referenceFiles } from '../../models/references/reference-files.ts'
import { CTA_LABELS, FORMAT_LABELS, HOOK_LABELS, ROLE_LABELS } from '../../models/remix/remix-labels.ts'
import { HookFormula } from './HookFormula.tsx'

interface BreakdownAnswer {
  breakdown: Breakdown | null
  fresh?: boolean
  /** One is on its way, for whoever asked. */
  running?: boolean
}

interface BreakdownWish {
  language: string
  force: boolean
}

const EVERY_MS = 2000

/** Why a captured post works, slide by slide. Another post needs another one of these: give it a key. */
export function BreakdownPanel({
  post,
  disabled,
}: {
  post: ReferencePost
  disabled: boolean
}): JSX.Element | null {
  const { t, locale } = useLocale()
  const setup = useAiSetup()
  const [known, setKnown] = useState<BreakdownAnswer | null>(null)
  const closed = useRef<AbortSignal>(null)
  const path = `posts/${encodeURIComponent(post.id)}/breakdown`
  const { busy, problem } = useOngoingWork(path)
  // Those that are only known are saved first.
  const originals = Math.max(referenceFiles(post).length, listOf(post.slides).length)

  const analyze = async (wish: BreakdownWish, takesUp = false) => {
    if (workOn(path).busy) return
    const signal = closed.current
    changeWork(path, { busy: 'explanation', problem: null })
    try {
      const options = { failure: 'Die Analyse ist fehlgeschlagen.', fetchImpl: lastingFetch, takesUp }
      const { breakdown } = await askOnce<BreakdownAnswer>(path, wish, options)
      if (!signal?.aborted) setKnown({ breakdown, fresh: true })
    } catch (error) {
      // Whoever closed the post hears of it there.
      changeWork(path, { problem: failureFields(error) })
    } finally {
      changeWork(path, { busy: '' })
    }
  }

  // One that was paid for may have ended with the service, while this page was loaded anew.
  const takeUp = useEffectEvent(() => {
    for (const wish of wishesLeftAlone<BreakdownWish>(path)) void analyze(wish, true)
  })

  useEffect(() => {
    const ended = new AbortController()
    closed.current = ended.signal
    // One that was asked for before the post was closed is still on its way.
    const work = followWork<BreakdownAnswer>({
      read: (signal) => apiRequest<BreakdownAnswer>(path, undefined, { signal }),
      take(answer) {
        setKnown(answer)
        return answer.running ? 'again' : 'rest'
      },
      // None is known, so one can be made.
      lost: () => setKnown((before) => before ?? { breakdown: null }),
      everyMs: EVERY_MS,
      wakes: ['post'],
    })
    takeUp()
    return () => {
      ended.abort()
      work.end()
      changeWork(path, { problem: null })
    }
  }, [path])

  const cost = () => {
    if (originals === 0) return t('Lade zuerst die Originalbilder.')
    return t(
      aiBilling(setup, { looks: true }) === 'subscription'
        ? 'Über dein ChatGPT-Abo'
        : '1 KI-Anfrage · über deinen API-Key',
    )
  }
  const breakdown = known?.breakdown
  const running = busy !== '' || known?.running === true
  // Its sentences stay in the language in which they were written.
  const isCurrent = known?.fresh && breakdown?.language === locale
  const mayAnalyze = mayAsk(path)
  if (!breakdown && !mayAnalyze) return null
  return (
    <section className="breakdown" aria-busy={!known || running}>
      <header className="breakdown-head">
        <h4>{t('Slide für Slide')}</h4>
        {breakdown && !isCurrent && mayAnalyze && (
          <Button
            look="plain"
            size="compact"
            disabled={running || disabled}
            onClick={() => void analyze({ language: locale, force: true })}
          >
            {t('Neu analysieren')}
          </Button>
        )}
      </header>
      {!known && <Skeleton className="breakdown-waiting" />}
      {known && !breakdown && (
        <div className="breakdown-start">
          <p>{t('Rollen, Hook-Formel und drei Tipps für deine Version.')}</p>
          <Button
            icon={Sparkles}
            busy={running}
            disabled={disabled || originals === 0 || originals > MAX_SLIDES}
            onClick={() => void analyze({ language: locale, force: false })}
          >
            {t(running ? 'Wird analysiert …' : 'Analysieren')}
          </Button>
          <small>{cost()}</small>
        </div>
      )}
      {breakdown && <Explanation breakdown={breakdown} />}
      {problem && (
        <p className="breakdown-problem" role="alert">
          {t(problem.errorDetail)} <RecoveryButton recovery={problem.recovery} size="compact" />
        </p>
      )}
    </section>
  )
}

function Explanation({ breakdown }: { breakdown: Breakdown }): JSX.Element {
  const { t } = useLocale()
  const { hookFormula, hookType, format, ctaType, slides, tips } = breakdown
  return (
    <>
      <p className="breakdown-eyebrow">{t('Hook-Formel')}</p>
      <HookFormula formula={hookFormula} />
      <p className="breakdown-tags">
        <Chip size="sm" tone="running">
          {t(HOOK_LABELS[hookType] ?? hookType)}
        </Chip>
        <Chip size="sm">{t(FORMAT_LABELS[format] ?? format)}</Chip>
        <Chip size="sm">{t(CTA_LABELS[ctaType] ?? ctaType)}</Chip>
      </p>
      <ol className="breakdown-slides" aria-label={t('Slides und ihre Rolle')}>
        {slides.map(({ role, job }, index) => (
          <li key={index}>
            <span>{index + 1}</span>
            <strong>{t(ROLE_LABELS[role] ?? role)}</strong>
            <span>{job}</span>
          </li>
        ))}
      </ol>
      <p className="breakdown-eyebrow">{t('So passt du es an')}</p>
      <ol className="breakdown-tips">
        {tips.map((tip) => (
          <li key={tip}>{tip}</li>
        ))}
      </ol>
    </>
  )
}
