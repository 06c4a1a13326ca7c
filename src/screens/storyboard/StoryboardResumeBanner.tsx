/*
 * Shows a banner for a storyboard that is being written or that waits to be approved or built,
 * with ways to open it, discard it or go to another one. A plan under way takes precedence over a
 * stored storyboard, even when its writing has failed. The stored one is read on mounting, after
 * the writing ends and when storyboards change. Once one is found, the next in line is read as
 * well, so that the banner knows whether to offer it.
 */
import './StoryboardResumeBanner.css'
import { type JSX, useEffect, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { endPlan, type Plan, planUnderWay, takeWritten } from '../../clients/lasting-plans.ts'
import { discardStoryboard, readLatestStoryboard, takeBackDiscard } from '../../clients/storyboard-client.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { activeWorkspaceId, roadToBrand } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { offerUndo } from '../../kit/offer-undo.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { clipAtSentence } from '../../models/core/clip-at-sentence.ts'
import { shownLanguageName } from '../../models/language/content-language.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import type { PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'
import { storyboardFacts } from './storyboard-facts.ts'

/** The one that was left last, or the next after `before`. A phone begins only those of own versions. */
async function readLatest(before = '', signal?: AbortSignal): Promise<PublicStoryboard | null> {
  // Spreading `false` adds nothing, so away from a phone the query has no `kind`.
  const waiting = { waits: 'yes', ...(runsOnPhone() && { kind: 'remix' as const }) } as const
  const earlier = before && (await readLatestStoryboard({ ...waiting, before }, { signal }))
  // When nothing is found before that id, it starts over with the latest. With a single storyboard
  // waiting, the answer is that one itself, which is why the banner compares ids before it offers
  // another.
  return earlier || readLatestStoryboard(waiting, { signal })
}

/** Leads back to a plan that was begun, also while it is written. */
export default function StoryboardResumeBanner({
  onOpen,
  onTakeUp,
}: {
  onOpen: (storyboard: PublicStoryboard) => void
  onTakeUp: (plan: Plan) => void
}): JSX.Element | null {
  const { t, locale } = useLocale()
  const [begun, setBegun] = useState<{ plan: Plan; hasFailed?: boolean } | null>(null)
  const [found, setFound] = useState<PublicStoryboard | null>(null)
  /** What its person has passed over to get to the one that shows. */
  const [passed, setPassed] = useState('')
  const [next, setNext] = useState<PublicStoryboard | null>(null)
  useEffect(() => {
    if (!found) return
    // A newer `found` aborts the reading for the one before, whose late answer could otherwise put
    // up the wrong successor.
    const ended = new AbortController()
    readLatest(found.id, ended.signal).then(setNext, () => {})
    return () => ended.abort()
  }, [found])
  useEffect(() => {
    const ended = new AbortController()
    function look(): void {
      if (ended.signal.aborted) return
      const plan = planUnderWay(activeWorkspaceId())
      // A new object each time, so the banner renders again even when the plan is the same object
      // as before and just its failure is new.
      setBegun(plan ? { plan, hasFailed: plan.hasFailed } : null)
      // Looks again once the writing ends, well or badly. A plan already marked as failed isn't
      // waited for: its settled promise would call this again and again.
      if (plan && !plan.hasFailed) plan.storyboard.then(look, look)
      readLatest('', ended.signal).then(setFound, () => {
        // Without it, the brief is as it always is.
      })
    }
    look()
    return () => ended.abort()
  }, [])
  // Another window may have had it built, or discarded it.
  useChangesOf(['storyboard'], () => void readLatest(passed).then(setFound, () => {}))
  if (begun) {
    const end = () => {
      endPlan(begun.plan.wish, activeWorkspaceId())
      setBegun(null)
    }
    return (
      <section className="storyboard-resume" role="status">
        <p>
          {t(
            begun.hasFailed
              ? 'Das Storyboard konnte nicht geschrieben werden.'
              : 'Das Storyboard wird gerade geschrieben.',
          )}
          {/* Several may be under way. */}
          <small>{clipAtSentence(begun.plan.wish.brief.topic, 60)}</small>
        </p>
        <Button look="plain" onClick={end}>
          {t('Verwerfen')}
        </Button>
        <Button onClick={() => onTakeUp(begun.plan)}>{t('Ansehen')}</Button>
      </section>
    )
  }
  // Also turns away null, so the code below can rely on `found`.
  if (found?.status !== 'draft' && found?.status !== 'approved') return null
  // Without a topic, the title of the first slide names the storyboard.
  const topic = clipAtSentence(found.brief.topic || plainText(found.slides[0]?.title), 60)
  const language = shownLanguageName(found.brief.language, locale)
  const discard = async () => {
    // Hidden before the answer is there; if discarding fails, `left` can bring it back.
    setFound(null)
    // Whoever plans the same idea again wants another one.
    takeWritten(found.id)
    // Taken once, before any waiting, so that the discard and its undo go the same way even if the
    // workspace changes in between.
    const road = roadToBrand()
    const tell = (error: unknown) => showToast({ message: messageOf(error), tone: 'error' })
    const takeBack = () => takeBackDiscard(found.id, road).then(setFound)
    // Gives null once it is discarded and the storyboard itself if that failed, as the fallback
    // for when the next reading fails too.
    const left = await discardStoryboard(found.id, road).then(
      () => {
        // It may be paid for, and written on.
        offerUndo('Storyboard „{topic}“ verworfen.', topic, takeBack)
        return null
      },
      (error) => {
        tell(error)
        return found
      },
    )
    // An earlier one waits behind it.
    const earlier = await readLatest(passed).catch(() => left)
    // An undo or a change from elsewhere may have put one up during the waiting; that one stays.
    setFound((shown) => shown ?? earlier)
  }
  const showNext = () => {
    setPassed(found.id)
    setFound(next)
  }
  return (
    <section className="storyboard-resume" role="status">
      <p>
        {t(
          found.status === 'approved'
            ? 'Dein Storyboard „{topic}“ ist freigegeben. Starte jetzt den Bau.'
            : 'Dein Storyboard „{topic}“ wartet auf deine Freigabe.',
          { topic },
        )}
        <small>{storyboardFacts({ ...found, count: found.slides.length, language }, t)}</small>
      </p>
      {next && next.id !== found.id && (
        <Button look="plain" onClick={showNext}>
          {t('Anderes Storyboard')}
        </Button>
      )}
      <Button look="plain" onClick={() => void discard()}>
        {t('Verwerfen')}
      </Button>
      <Button onClick={() => onOpen(found)}>{t('Weiter planen')}</Button>
    </section>
  )
}
