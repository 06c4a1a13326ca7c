/*
 * Lists the design check's findings for the current slide, together with a count of the points
 * that lie elsewhere. The issues and tips come from the lint entry of the slide, the outside
 * points from the status. Every finding becomes a row whose buttons hand its fixes to the editor's
 * commands, and a row also shows whether an AI fix is running for it.
 */
import './SlideChecks.css'
import { Check, WandSparkles } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import type { LintIssue } from '../../../models/design-check/issues.ts'
import type { LintFix } from '../../../models/design-check/repairs.ts'
import type { LintTip } from '../../../models/design-check/tips.ts'
import { assists } from '../ai-actions.ts'
import { useEditor } from '../editor-state.ts'
import { useLastingState } from '../lasting-state.ts'
import { StopAiButton } from './StopAiButton.tsx'

/**
 * Typed over every rule of issues and tips, so a new rule without a title here does not compile.
 */
const RULES: Record<(LintIssue | LintTip)['rule'], string> = {
  'hook-length': 'Hook kürzen',
  'missing-cta': 'Aufforderung fehlt',
  'style-drift': 'Stil uneinheitlich',
  overflow: 'Text läuft über',
  placeholder: 'Platzhalter',
  'safe-zone': 'Sicherheitszone',
  contrast: 'Kontrast',
  'tiny-text': 'Sehr kleiner Text',
  overlap: 'Überlappung',
  'too-many-words': 'Zu viel Text',
  'empty-slide': 'Leere Slide',
}

/**
 * Rules listed here get an info tip beside their title; the others show the title alone.
 */
const EXPLAINED: Partial<typeof RULES> = {
  'safe-zone': 'design.safeZone',
  'too-many-words': 'design.wordLimit',
  'hook-length': 'design.hookLength',
}

/** What the design check found on this slide, with what mends it. */
export function SlideChecks(): JSX.Element | null {
  const { t } = useLocale()
  const { props, checks, commands } = useEditor()
  const { lint, status } = checks
  const entry = lint?.slides[props.slideIndex]
  // Without a status or an entry for this slide there is no result, so nothing appears, not even
  // the line that all is well.
  if (!status || !entry) return null
  const { issues, tips } = entry
  // The header counts the same points.
  const others = status.points.filter(
    ({ slideIndex, rule }) => slideIndex !== props.slideIndex || rule === null,
  )
  // This counts points of other slides, and also points without a rule, even if they carry this
  // slide's index.
  const elsewhere = others.length
  // True only if each outside point belongs to another slide. One point without a slide, or a
  // point of this slide without a rule, makes it false.
  const isOnSlides = others.every(({ slideIndex }) => slideIndex !== null && slideIndex !== props.slideIndex)
  if (issues.length + tips.length + elsewhere === 0)
    return (
      <p className="slide-checks-line">
        <Icon icon={Check} size={14} />
        {t('Design-Check: alles gut')}
      </p>
    )

  // Collects just the main fixes that carry a patch; alternatives and other kinds of fix stay out.
  // With two issues, one fixed by a patch and one by AI, the list has one entry and the button for
  // fixing all stays away.
  const patches = issues.flatMap((issue) =>
    issue.fix && 'patch' in issue.fix ? [[issue, issue.fix] as const] : [],
  )
  // Picks the singular and plural wording. Points that are not all on other slides get the neutral
  // text. Otherwise, three outside points read as an addition if this slide has issues itself, and
  // follow the sentence that this slide is in order if it has none.
  const [one, several] = !isOnSlides
    ? ['1 Punkt prüfen', '{count} Punkte prüfen']
    : issues.length > 0
      ? ['Dazu 1 Hinweis auf einer anderen Slide.', 'Dazu {count} Hinweise auf anderen Slides.']
      : [
          'Diese Slide ist in Ordnung. 1 Hinweis auf einer anderen Slide.',
          'Diese Slide ist in Ordnung. {count} Hinweise auf anderen Slides.',
        ]
  return (
    <section className="slide-checks" aria-label={t('Design-Check')}>
      {issues.length > 0 && (
        <h3>
          {t('Design-Check')} <span>{issues.length}</span>
          {patches.length > 1 && (
            <Button size="compact" icon={WandSparkles} onClick={() => commands.applyFixes(patches)}>
              {t('Alles beheben')}
            </Button>
          )}
        </h3>
      )}
      {issues.length > 0 && (
        <div className="slide-checks-rows">
          {issues.map((issue) => (
            <CheckRow key={issue.id} issue={issue} />
          ))}
        </div>
      )}
      {elsewhere > 0 && (
        <p className="slide-checks-line">
          {elsewhere === 1 ? t(one) : t(several, { count: elsewhere })}
          <Button look="plain" size="compact" onClick={() => commands.openTab('more')}>
            {t('Alle ansehen')}
          </Button>
        </p>
      )}
      {tips.length > 0 && <h3>{t('Tipps')}</h3>}
      {tips.map((tip) => (
        <CheckRow key={tip.id} issue={tip} />
      ))}
    </section>
  )
}

/**
 * A fix with a select entry counts as no repair, so its button looks plain and gets no wand.
 */
const isRepair = (fix: LintFix) => !('select' in fix)

function CheckRow({ issue }: { issue: LintIssue | LintTip }): JSX.Element {
  const { t } = useLocale()
  const { props, commands } = useEditor()
  const { slideKeys } = props.editor
  // A running assist is stored under the slide's key, not its position, so the issue's index is
  // first turned into that key.
  const running = useLastingState(assists, slideKeys, slideKeys.follow(props.slides)[issue.slideIndex]!)
  const { rule, severity, label, message, values, alternatives } = issue
  // The main fix comes first if there is one, and only the first button can show the wand.
  const fixes = [issue.fix, ...alternatives].filter((fix) => fix !== null)
  const title = t(RULES[rule])
  // Joins the label and the message, leaving out an empty part. If the result equals the title,
  // the row drops it rather than saying the same twice.
  const detail = [label && t(label.key, label.values), t(message, values)].filter(Boolean).join(' · ')
  return (
    <div className="check-row" data-severity={severity}>
      <b>
        {title}
        {EXPLAINED[rule] && <InfoTip id={EXPLAINED[rule]} placement="left" />}
      </b>
      {detail !== title && <p>{detail}</p>}
      {fixes.length > 0 && (
        <div className="check-fixes">
          {fixes.map((fix, index) => (
            <Button
              key={fix.label}
              size="compact"
              look={isRepair(fix) ? 'neutral' : 'plain'}
              icon={index === 0 && isRepair(fix) ? WandSparkles : undefined}
              busy={'ai' in fix && running?.id === issue.id}
              onClick={() => commands.applyFix(issue, fix)}
            >
              {t(fix.label)}
            </Button>
          ))}
          {running?.id === issue.id && <StopAiButton onClick={running.stop} />}
        </div>
      )}
    </div>
  )
}
