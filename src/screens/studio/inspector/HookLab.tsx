/*
 * Asks AI for other first lines for the first slide and lets the user apply one. The button and a
 * window event both raise a counter, whose effect calls start. The run with its proposals, its
 * failure and its abort handle lives in a lasting state outside the component, stored per slide
 * key, and the view is drawn from it. A finished request writes its result only if its own run is
 * still the stored one.
 */
import './HookLab.css'
import { Check, Sparkles } from 'lucide'
import { type JSX, useEffect, useEffectEvent, useState } from 'react'
import { aiBilling, useAiSetup } from '../../../clients/ai-setup.ts'
import { askOnce } from '../../../clients/ask-once.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { lastingFetch } from '../../../clients/workspace-scope.ts'
import { RecoveryButton } from '../../../features/ai/RecoveryButton.tsx'
import { PostLanguagePicker } from '../../../features/language/PostLanguagePicker.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { isUnseen } from '../../../kit/second-press.ts'
import { type Recovery, recoveryOf } from '../../../models/ai/recovery.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import { normalizeContentLanguage } from '../../../models/language/content-language.ts'
import { writtenLanguage } from '../../../models/language/detect-language.ts'
import { firstWords, shownText } from '../../../models/slide/slide-words.ts'
import { plainText } from '../../../models/slide/text-spans.ts'
import { useEditor } from '../editor-state.ts'
import { createLastingState, useLastingState } from '../lasting-state.ts'
import { HOOK_LAB_RUN_EVENT } from '../style-commands.ts'
import { StopAiButton } from './StopAiButton.tsx'

const TIMEOUT_MS = 90_000
/**
 * How many earlier proposals are sent along as ones to avoid.
 */
const MOST_TOLD = 15

/**
 * A type that isn't listed here is shown as "Neugier".
 */
const TYPES: Record<string, string> = {
  question: 'Frage',
  number: 'Zahl',
  contrarian: 'Gegenthese',
  pov: 'POV',
  mistake: 'Fehler',
  curiosity: 'Neugier',
  'before-after': 'Vorher/Nachher',
  promise: 'Versprechen',
}

interface Hook {
  type: string
  text: string
}
/**
 * Running, failed and done are told apart by the optional fields: a handle means that a request is
 * on its way, and each result is stored without one.
 */
interface Run {
  /** What was proposed last stays until there is something new. */
  hooks: Hook[]
  /** All that were proposed before. */
  told?: readonly string[]
  /** While AI writes others. */
  handle?: AbortController
  failure?: { error: string; recovery: Recovery | null }
}

/**
 * Kept at module level, so a run isn't lost when the component goes away.
 */
const runs = createLastingState<Run>()

/** Other first lines for the first slide. */
export function HookLab(): JSX.Element {
  const { t } = useLocale()
  const { props, slideKey, commands } = useEditor()
  const { cloud, slides, topic, format, brand } = props
  const isPaidByPlan = aiBilling(useAiSetup()) === 'subscription'
  const { slideKeys } = props.editor
  const run = useLastingState(runs, slideKeys, slideKey)
  // Null means that no language was picked, and the draft's own language is used.
  const [language, setLanguage] = useState<string | null>(null)
  // The assistant may have translated them since they were asked for.
  const ownLanguage = writtenLanguage(slides, normalizeContentLanguage(brand.language) ?? 'de')
  // A deck without slides gives an empty cover instead of a crash.
  const cover = slides[0] ?? {}
  const hook = shownText(cover, 'title')
  const isRunning = run?.handle !== undefined

  // An effect event sees the latest props and state, so the effect that calls it can depend on the
  // counter alone.
  const start = useEffectEvent(async () => {
    // Those on their way are paid for.
    if (isRunning) return
    const handle = new AbortController()
    const hooks = run?.hooks ?? []
    // The set drops repeats and keeps the first place of each text; the slice then keeps the
    // latest. With 12 told before and 5 new ones, the two oldest of the 17 fall out.
    const told = [...new Set([...(run?.told ?? []), ...hooks.map(({ text }) => text)])].slice(-MOST_TOLD)
    const own: Run = { hooks, told, handle }
    // Compares by identity, so an answer that comes after the stored run was replaced changes
    // nothing. The told list is carried over to the next run.
    const end = (result: Run) =>
      runs.get(slideKeys, slideKey) === own && runs.set(slideKeys, slideKey, { told, ...result })
    // Has to be stored before the request begins: it makes isRunning true, shows the stop button
    // and keeps the old proposals in view.
    runs.set(slideKeys, slideKey, own)
    const body = {
      hook,
      body: shownText(cover, 'body'),
      topic: plainText(topic),
      format,
      language: language ?? ownLanguage,
      slides: slides.slice(1, 8).map((slide) => firstWords(slide, slides)),
      avoid: told,
    }
    try {
      const answer = await askOnce<{ variants?: Hook[] }>('studio/hooks', body, {
        timeoutMs: TIMEOUT_MS,
        signal: handle.signal,
        failure: 'Hook-Varianten konnten nicht erstellt werden.',
        fetchImpl: lastingFetch,
      })
      // An answer without variants leaves an empty list, which brings back the "Vorschläge"
      // button.
      end({ hooks: answer.variants ?? [] })
    } catch (error) {
      // Comes before the other cases because a stop by the user also lands here as an error. The
      // earlier proposals return, without a failure message.
      if (handle.signal.aborted) return end({ hooks: own.hooks })
      // A timeout has a message of its own, as the text of the exception wouldn't help the user.
      const isLate = error instanceof DOMException && error.name === 'TimeoutError'
      const message = isLate
        ? 'Die KI hat zu lange gebraucht. Versuche es noch einmal.'
        : messageOf(error) || 'Hook-Varianten konnten nicht erstellt werden.'
      end({ hooks: own.hooks, failure: { error: message, recovery: recoveryOf(error) } })
    }
  })
  // Counts the requests, so that asking twice in a row still changes the state and runs the effect
  // again.
  const [request, setRequest] = useState(0)
  useEffect(() => {
    // In cloud mode the event is ignored, just as the button for the first proposals is disabled.
    const asked = () => !cloud && setRequest((count) => count + 1)
    window.addEventListener(HOOK_LAB_RUN_EVENT, asked)
    return () => window.removeEventListener(HOOK_LAB_RUN_EVENT, asked)
  }, [cloud])
  useEffect(() => {
    // Zero is the state after mounting, when nobody has asked for anything.
    if (request > 0) void start()
  }, [request])

  const apply = ({ text }: Hook) => {
    commands.seal()
    commands.proposeHook(text)
  }
  // Does nothing while isUnseen() is true; otherwise it takes the same way as the event.
  const ask = () => isUnseen() || setRequest((count) => count + 1)
  return (
    <div className="hook-lab">
      <p className="inspector-note">
        {t(
          isPaidByPlan
            ? 'Bessere erste Zeile für Slide 1'
            : 'Bessere erste Zeile · 1 Aufruf über deinen API-Key',
        )}
      </p>
      <PostLanguagePicker
        value={language}
        brandLanguage={ownLanguage}
        defaultLabel="Wie der Entwurf"
        disabled={isRunning || cloud}
        onChange={setLanguage}
      />
      {run?.failure && (
        <p role="alert" className="hook-lab-error">
          {t(run.failure.error)} <RecoveryButton recovery={run.failure.recovery} size="compact" />
        </p>
      )}
      {run?.hooks.map((variant) => {
        // Worked out from the slide's present text, so the mark goes away as soon as the title is
        // edited.
        const isApplied = hook === variant.text
        return (
          <button
            key={variant.text}
            type="button"
            className="hook-lab-choice"
            aria-pressed={isApplied}
            onClick={() => apply(variant)}
          >
            <small>{t(TYPES[variant.type] ?? 'Neugier')}</small>
            {variant.text}
            <span>{isApplied ? <Icon icon={Check} size={14} /> : t('Übernehmen')}</span>
          </button>
        )
      })}
      <div className="hook-lab-ask">
        {run && run.hooks.length > 0 ? (
          <Button look="plain" size="compact" busy={isRunning} onClick={ask}>
            {t(isRunning ? 'Hooks entstehen …' : 'Neue Varianten')}
          </Button>
        ) : (
          <Button icon={Sparkles} busy={isRunning} disabled={cloud || (!hook && !isRunning)} onClick={ask}>
            {t(isRunning ? 'Hooks entstehen …' : 'Vorschläge')}
          </Button>
        )}
        {run?.handle && <StopAiButton onClick={() => run.handle?.abort()} />}
      </div>
    </div>
  )
}
