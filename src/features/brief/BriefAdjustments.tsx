/*
 * Renders the collapsible part of the brief, with the choices that can stay as they are:
 * structure, font, pictures, number of slides and brand. It holds no state itself. What to show
 * comes from `state`, which useBriefState derives, and a change goes out through the setters in
 * `props` or the parent's callbacks and returns with the next render. A chosen template takes the
 * place of the rows for structure and font, and the rows for font, pictures and count appear only
 * while `isFresh` holds.
 */
import { Minus, Plus, X } from 'lucide'
import type { JSX, ReactNode } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { CollapsibleSection } from '../../kit/inspector/CollapsibleSection.tsx'
import { Switch } from '../../kit/Switch.tsx'
import { SERIES_SIZE } from '../../models/creator/creation-wishes.ts'
import { HOOK_STYLES } from '../../models/creator/series.ts'
import { MIN_SLIDES } from '../../models/drafts/slide-mapping.ts'
import type { StudioEditorProps } from '../frame/screen-props.ts'
import { CreatorOptionsChooser } from '../templates/CreatorOptionsChooser.tsx'
import { LookChooser } from '../templates/LookChooser.tsx'
import type { BriefState } from './brief-state.ts'
import { BrandSummary } from './sections/BrandSummary.tsx'
import { PhotoSourcePicker } from './sections/PhotoSourcePicker.tsx'
import { StructurePicker } from './sections/StructurePicker.tsx'

interface BriefAdjustmentsProps {
  props: StudioEditorProps
  state: BriefState
  /**
   * Used instead of props.setFormat, because the parent's version also sets the slide count that
   * belongs to the format.
   */
  setFormat: (format: string) => void
  /**
   * The parent removes the template here and, if it was an own one, sets the count back to that of
   * the format.
   */
  onWithoutTemplate: () => void
  /**
   * More than a switch: the parent creates the slides at once, or leads to the idea field if the
   * idea isn't usable yet.
   */
  onWithoutAi: () => void
}

/** Everything that has a good default. */
export function BriefAdjustments({
  props,
  state,
  setFormat,
  onWithoutTemplate,
  onWithoutAi,
}: BriefAdjustmentsProps): JSX.Element {
  const { t } = useLocale()
  const { creatorOptions, setCreatorOptions, hookStyle, ai, topic } = props
  const { isFresh, form, template, onPhone } = state
  // Undefined for an id that isn't in the list; the line about the hook then shows the id itself.
  const style = HOOK_STYLES.find(({ id }) => id === hookStyle)
  // Creating without AI switches generated images off as well, so switching only AI back on would
  // leave the slides without them. They stay off where `options.photos` names a source or there
  // are no photos to begin with.
  const createWithAi = () => {
    props.setAi(true)
    if (!state.options.photos && !state.hasNoPhotos) props.setGenerateImages(true)
  }

  // The stepper counts from form.slideCount, the number the brief works with, and not from
  // props.ideaSlideCount, which can differ until it is brought into range. It stops at MIN_SLIDES
  // and form.slideLimit. For a series the text shows both numbers: 6 slides in a series of 3 read
  // "6 × 3 Slides". The link for working without AI is hidden on a phone while AI is on, since it
  // would start a creation there; with AI off it stays, as it then only switches AI back on.
  return (
    <CollapsibleSection
      className="brief-adjust"
      remember="create.adjust"
      defaultOpen={false}
      title={
        <>
          {t('Anpassen')} <span className="brief-adjust-summary">{state.summary}</span>
        </>
      }
    >
      <div className="brief-rows">
        {hookStyle && (
          <p className="brief-hook">
            {t('Hook-Start wie dein Top-Beitrag: {name}', { name: t(style?.label ?? hookStyle) })}
            <IconButton
              icon={X}
              size="compact"
              label={t('Entfernen')}
              onClick={() => props.setHookStyle(null)}
            />
          </p>
        )}
        {template.isChosen ? (
          <Row title={t('Aufbau & Schrift')}>
            <p className="brief-hint">
              {t('Aufbau und Schrift kommen aus der Vorlage.')}{' '}
              <button type="button" className="brief-link" onClick={onWithoutTemplate}>
                {t('Selbst wählen')}
              </button>
            </p>
          </Row>
        ) : (
          <>
            <Row title={t('Aufbau')}>
              <StructurePicker value={props.format} onChange={setFormat} />
            </Row>
            {isFresh && (
              <Row title={t('Schrift')}>
                <LookChooser
                  compact
                  value={creatorOptions}
                  language={state.previewLanguage}
                  photo={state.collectionPhotos[0]}
                  hook={state.hook}
                  onChange={setCreatorOptions}
                />
              </Row>
            )}
          </>
        )}
        {isFresh && (
          <Row title={t('Bilder')}>
            {state.hasNoPhotos ? (
              <p className="brief-hint">{t('Die Notiz hat kein Foto.')}</p>
            ) : (
              <>
                <PhotoSourcePicker
                  value={creatorOptions}
                  onChange={setCreatorOptions}
                  ai={ai}
                  generateImages={props.generateImages}
                  setGenerateImages={props.setGenerateImages}
                  topic={topic}
                  slideCount={form.slideCount}
                  collections={state.collections}
                  reloadCollections={state.reloadCollections}
                  uploading={state.awaitsPhotos}
                  templateMode={template.isChosen}
                  templateCover={template.cover}
                />
                {state.makesImages && (
                  <CreatorOptionsChooser value={creatorOptions} topic={topic} onChange={setCreatorOptions} />
                )}
              </>
            )}
          </Row>
        )}
        {isFresh && (
          <Row title={t('Slides')}>
            <div className="brief-count">
              <div className="brief-stepper" role="group" aria-label={t('Anzahl Slides')}>
                <IconButton
                  icon={Minus}
                  label={t('Eine Slide weniger')}
                  disabled={form.slideCount <= MIN_SLIDES}
                  onClick={() => props.setIdeaSlideCount(form.slideCount - 1)}
                />
                <span aria-live="polite">
                  {t('{count} Slides', {
                    count: form.series > 1 ? `${form.slideCount} × ${form.series}` : form.slideCount,
                  })}
                </span>
                <IconButton
                  icon={Plus}
                  label={t('Eine Slide mehr')}
                  disabled={form.slideCount >= form.slideLimit}
                  onClick={() => props.setIdeaSlideCount(form.slideCount + 1)}
                />
              </div>
              {state.canVary && !onPhone && (
                <Switch checked={state.wantsVariants} onChange={state.setWantsVariants}>
                  {t('{count} Varianten (ohne Storyboard)', { count: SERIES_SIZE })}
                </Switch>
              )}
            </div>
          </Row>
        )}
        <Row title={t('Marke')}>
          <BrandSummary brand={props.brand} readOnly={onPhone} />
        </Row>
        <div className="brief-links">
          {isFresh && !template.isChosen && !(ai && onPhone) && (
            <button type="button" className="brief-link" onClick={ai ? onWithoutAi : createWithAi}>
              {t(ai ? 'Ohne KI erstellen (bis 5 Slides)' : 'Wieder mit KI erstellen')}
            </button>
          )}
          <button type="button" className="brief-link" onClick={props.onResources}>
            {t('Vorlagen und Bildsammlungen verwalten')}
          </button>
        </div>
      </div>
    </CollapsibleSection>
  )
}

/**
 * Gives each group of choices a heading of its own, so that the rows can be told apart and reached
 * by heading.
 */
function Row({ title, children }: { title: string; children: ReactNode }): JSX.Element {
  return (
    <section className="brief-row">
      <h3>{title}</h3>
      <div>{children}</div>
    </section>
  )
}
