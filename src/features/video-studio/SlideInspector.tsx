import './SlideInspector.css'
import { Minus, Plus, TriangleAlert } from 'lucide'
import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { CollapsibleSection } from '../../kit/inspector/CollapsibleSection.tsx'
import { InspectorRow } from '../../kit/inspector/InspectorRow.tsx'
import { SegmentedControl } from '../../kit/inspector/SegmentedControl.tsx'
import { RangeRow } from '../../kit/inspector/SliderNumberField.tsx'
import { LinkButton } from '../../kit/TextLink.tsx'
import { getFormattingLocale } from '../../locales/translate.ts'
import { TEXT_LOOK_CHOICES } from '../../models/editor/text-look-choices.ts'
import type { Slide, TextLook } from '../../models/slide/slide-types.ts'
import { slideHasLookText, slideTikTokLook } from '../../models/slide/text-looks.ts'
import {
  ANIMATION_COMBOS,
  ANIMATION_PRESETS,
  type AnimationChoice,
  animationWarnings,
  applyCombo,
  DEFAULT_ANIMATION_MS,
  DEFAULT_LOOP_MS,
  EASINGS,
  LOOP_PRESETS,
  type SlideRun,
  setAnimation,
  slideRuns,
  textLayerKeys,
} from '../../models/video/text-animation.ts'
import { rippleResize, setTransition } from '../../models/video/timeline-operations.ts'
import {
  type AnimationSlots,
  type PlacedShot,
  SHOT_MAX_MS,
  SHOT_MIN_MS,
  transitionTailMs,
  type VideoProject,
} from '../../models/video/video-project.ts'
import { defaultTransitionMs, TRANSITIONS, type TransitionId } from '../../models/video/video-transitions.ts'
import { ChoiceChip, ChoiceTile } from './ChoiceTile.tsx'
import { movementName } from './movement-name.ts'
import { type ChoicePreview, useStudio } from './studio-context.ts'
import { TextInOutHandles } from './TextInOutHandles.tsx'
import { TRANSITION_DRAG_TYPE } from './TimelineTracks.tsx'

/** The chosen shot: how long it stays, how it leads on, and how its texts look and move. */
export function SlideInspector({ shot }: { shot: PlacedShot | undefined }): JSX.Element {
  const { t } = useLocale()
  const { project, slides, change, setLook } = useStudio()
  if (!shot) return <p className="video-hint">{t('Slide in der Zeitleiste wählen')}</p>
  const slide = slides[shot.slideIndex]
  const isLast = shot.index === project.shots.length - 1
  const resize = (ms: number) => change(rippleResize(project, shot.id, shot.durationMs + ms))
  const seconds = (shot.durationMs / 1000).toLocaleString(getFormattingLocale(), {
    minimumFractionDigits: 1,
    maximumFractionDigits: 1,
  })
  return (
    <>
      <section className="video-section">
        <h3>{t('Slide {v0}', { v0: shot.slideIndex + 1 })}</h3>
        <InspectorRow label={t('Dauer')}>
          <span className="video-stepper">
            <IconButton
              size="compact"
              icon={Minus}
              label={t('Kürzer')}
              disabled={shot.durationMs <= SHOT_MIN_MS}
              onClick={() => resize(-100)}
            />
            <output>{seconds} s</output>
            <IconButton
              size="compact"
              icon={Plus}
              label={t('Länger')}
              disabled={shot.durationMs >= SHOT_MAX_MS}
              onClick={() => resize(100)}
            />
          </span>
        </InspectorRow>
      </section>
      {!isLast && <TransitionField shot={shot} />}
      {slide && slideHasLookText(slide) && (
        <TextLookField slide={slide} onChange={(look) => setLook(shot.slideIndex, look)} />
      )}
      {slide && textLayerKeys(slide).length > 0 && (
        <TextMotion key={shot.slideKey} shot={shot} slide={slide} />
      )}
    </>
  )
}

function TransitionField({ shot }: { shot: PlacedShot }): JSX.Element {
  const { t } = useLocale()
  const { project, change, gesture, preview } = useStudio()
  const set = (transition: TransitionId, ms?: number) => setTransition(project, [shot.id], transition, ms)
  const longest = shot.durationMs - 100
  const stored = shot.transitionMs || defaultTransitionMs(shot.transition)

  const setEverywhere = () => {
    const shotIds = project.shots.map(({ id }) => id)
    change(setTransition(project, shotIds, shot.transition, shot.transitionMs))
  }
  const previewOf = (transition: TransitionId): ChoicePreview | null => {
    const length = defaultTransitionMs(transition)
    if (transition === 'cut') return null
    return { project: set(transition), from: Math.max(0, shot.endMs - length - 500), lengthMs: length + 1000 }
  }
  return (
    <section className="video-section">
      <header>
        <h3>{t('Übergang')}</h3>
        <LinkButton onClick={setEverywhere}>{t('Auf alle anwenden')}</LinkButton>
      </header>
      <div className="choice-tiles">
        {TRANSITIONS.map(({ id, label }) => (
          <ChoiceTile
            key={id}
            label={t(label)}
            isChosen={shot.transition === id}
            preview={() => previewOf(id)}
            onPick={() => change(set(id))}
            draggable
            onDragStart={(event) => {
              preview(null)
              event.dataTransfer.setData(TRANSITION_DRAG_TYPE, id)
              event.dataTransfer.effectAllowed = 'copy'
            }}
          >
            <i className="transition-picture" data-transition={id} />
          </ChoiceTile>
        ))}
      </div>
      {shot.transition !== 'cut' && (
        <RangeRow
          label={t('Dauer')}
          display={`${transitionTailMs(shot)} ms`}
          min={200}
          max={Math.max(200, Math.min(1200, longest))}
          step={50}
          value={Math.min(stored, longest)}
          gesture={gesture}
          onChange={(ms) => change(set(shot.transition, ms))}
        />
      )}
    </section>
  )
}

/** Changes the slide itself, in the slideshow too. */
function TextLookField({
  slide,
  onChange,
}: {
  slide: Slide
  onChange: (look: TextLook | null) => void
}): JSX.Element {
  const { t } = useLocale()
  const look = slideTikTokLook(slide)
  return (
    <section className="video-section">
      <h3>{t('Textlook')}</h3>
      <div className="choice-tiles choice-tiles-looks" role="radiogroup" aria-label={t('Textlook')}>
        {TEXT_LOOK_CHOICES.map((choice) => (
          <label key={choice.id} className="choice choice-look">
            <input
              type="radio"
              name="video-text-look"
              checked={choice.look === look}
              onChange={() => onChange(choice.look)}
            />
            <span className="choice-look-picture" data-look={choice.id} aria-hidden="true">
              <b>Aa</b>
            </span>
            <span className="choice-tile-label">{t(choice.label)}</span>
          </label>
        ))}
      </div>
    </section>
  )
}

type Phase = keyof AnimationSlots

const PHASES: readonly { value: Phase; label: string }[] = [
  { value: 'in', label: 'Rein' },
  { value: 'out', label: 'Raus' },
  { value: 'loop', label: 'Schleife' },
]

function TextMotion({ shot, slide }: { shot: PlacedShot; slide: Slide }): JSX.Element {
  const { t } = useLocale()
  const { project, slides, change } = useStudio()
  const [target, setTarget] = useState('all')
  const [phase, setPhase] = useState<Phase>('in')
  const { slideKey, slideIndex } = shot
  const keys = textLayerKeys(slide)
  const targets = keys.includes(target) ? [target] : keys
  const animations = project.textAnimations[slideKey]
  const run = slideRuns(project).find(({ shotIds }) => shotIds.includes(shot.id))
  const clearAll = () =>
    (['in', 'out', 'loop'] as const).reduce(
      (cleared, slot) => setAnimation(cleared, slideKey, targets, slot, null),
      project,
    )
  const current = animations?.[targets[0] ?? '']?.[phase]
  const durationMs = current?.durationMs ?? (phase === 'loop' ? DEFAULT_LOOP_MS : DEFAULT_ANIMATION_MS)
  const warnings = animationWarnings(project, slides).filter((warning) => warning.slideIndex === slideIndex)
  return (
    <section className="video-section">
      <h3>{t('Textbewegung')}</h3>
      <div className="choice-chips">
        <ChoiceChip label={t('Ohne')} isChosen={!animations} onPick={() => change(clearAll())} />
        {ANIMATION_COMBOS.map(({ id, label }) => {
          const applied = () => applyCombo(project, slideKey, targets, id)
          return (
            <ChoiceChip
              key={id}
              label={t(label)}
              preview={() => runPreview(applied(), run, 'in', durationMs)}
              onPick={() => change(applied())}
            />
          )
        })}
      </div>
      <CollapsibleSection title={t('Mehr')} remember="video.moves.more" defaultOpen={false}>
        {keys.length > 1 && (
          <TargetChips
            slide={slide}
            keys={keys}
            target={targets.length > 1 ? 'all' : target}
            onPick={setTarget}
          />
        )}
        <SegmentedControl
          label={t('Phase')}
          className="segmented-full"
          options={PHASES.map(({ value, label }) => ({ value, label: t(label) }))}
          value={phase}
          onChange={setPhase}
        />
        <PhaseFields
          phase={phase}
          slots={animations?.[targets[0] ?? ''] ?? {}}
          durationMs={durationMs}
          run={run}
          onSet={(slot, spec) => setAnimation(project, slideKey, targets, slot, spec)}
        />
      </CollapsibleSection>
      {warnings.map(({ kind, message }) => (
        <p key={kind} className="video-warning">
          <Icon icon={TriangleAlert} size={14} />
          {t(message)}
        </p>
      ))}
    </section>
  )
}

/** Plays the slide from where the choice can be seen. */
function runPreview(
  project: VideoProject,
  run: SlideRun | undefined,
  phase: Phase,
  durationMs: number,
): ChoicePreview | null {
  if (!run) return null
  const length = Math.max(1200, durationMs + 800)
  const leaving = run.endMs - transitionTailMs(run.lastShot) - length
  return {
    project,
    from: phase === 'out' ? Math.max(run.startMs, leaving) : run.startMs,
    lengthMs: Math.min(run.endMs - run.startMs, length),
  }
}

function TargetChips({
  slide,
  keys,
  target,
  onPick,
}: {
  slide: Slide
  keys: readonly string[]
  target: string
  onPick: (key: string) => void
}): JSX.Element {
  const { t } = useLocale()
  const layers = slide.layers.filter(({ type }) => type === 'text').map(({ id }) => id)
  const nameOf = (key: string) => {
    if (key === 'title') return t('Titel')
    return key === 'body' ? t('Text') : t('Ebene {v0}', { v0: layers.indexOf(key) + 1 })
  }
  return (
    <div className="choice-chips">
      <ChoiceChip label={t('Alle Texte')} isChosen={target === 'all'} onPick={() => onPick('all')} />
      {keys.map((key) => (
        <ChoiceChip key={key} label={nameOf(key)} isChosen={target === key} onPick={() => onPick(key)} />
      ))}
    </div>
  )
}

function PhaseFields({
  phase,
  slots,
  durationMs,
  run,
  onSet,
}: {
  phase: Phase
  /** Of the first text that is meant. */
  slots: AnimationSlots
  durationMs: number
  run: SlideRun | undefined
  onSet: (slot: Phase, spec: AnimationChoice | null) => VideoProject
}): JSX.Element {
  const { t } = useLocale()
  const { change, gesture } = useStudio()
  const current = slots[phase]
  const presets = phase === 'loop' ? LOOP_PRESETS : ANIMATION_PRESETS
  const withPreset = (preset: string) => onSet(phase, { ...current, preset, durationMs })
  const update = (fields: Partial<AnimationChoice>) => {
    if (current) change(onSet(phase, { ...current, ...fields }))
  }
  return (
    <>
      <div className="choice-tiles">
        <ChoiceTile label={t('Ohne')} isChosen={!current} onPick={() => change(onSet(phase, null))}>
          –
        </ChoiceTile>
        {presets.map(({ id, label }) => (
          <ChoiceTile
            key={id}
            label={movementName(t, label)}
            isChosen={current?.preset === id}
            preview={() => runPreview(withPreset(id), run, phase, durationMs)}
            onPick={() => change(withPreset(id))}
          >
            Aa
          </ChoiceTile>
        ))}
      </div>
      {current && phase === 'loop' && (
        <RangeRow
          label={t('Dauer')}
          display={`${durationMs} ms`}
          min={1200}
          max={4000}
          step={50}
          value={durationMs}
          gesture={gesture}
          onChange={(ms) => update({ durationMs: ms })}
        />
      )}
      {current && phase !== 'loop' && (
        <>
          <h4 className="video-field-name">{t('Kurve')}</h4>
          <SegmentedControl
            label={t('Kurve')}
            className="segmented-full"
            options={EASINGS.map(({ id, label }) => ({ value: id, label: t(label) }))}
            value={current.easing ?? 'smooth'}
            onChange={(easing) => update({ easing })}
          />
        </>
      )}
      {current && (
        <RangeRow
          label={t('Stärke')}
          display="%"
          scale={100}
          min={50}
          max={150}
          step={5}
          value={current.intensity ?? 1}
          gesture={gesture}
          onChange={(intensity) => update({ intensity })}
        />
      )}
      {run && (slots.in || slots.out) && (
        <TextInOutHandles
          runMs={run.endMs - run.startMs}
          inMs={slots.in?.durationMs ?? 0}
          outMs={slots.out?.durationMs ?? 0}
          gesture={gesture}
          onChange={(slot, ms) => {
            const moved = slots[slot]
            if (moved) change(onSet(slot, { ...moved, durationMs: Math.max(150, ms) }))
          }}
        />
      )}
    </>
  )
}
