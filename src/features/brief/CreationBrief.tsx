/*
 * Takes the idea for a slideshow and the choices for its look, then starts the creation or, on a
 * phone, sends the idea to the computer. Most values live in the parent and come in as props;
 * useBriefState derives the mode, the limits and the main button's action from them, and the
 * functions here change them through setters. Both ways to create check the idea, pass the address
 * of a post on to Discover, and go to the design step once slides are written. Before a suggested
 * or waiting idea replaces typed text, replaceTopic keeps that text and offers a way back.
 */
import './CreationBrief.css'
import { ArrowLeft, Image, KeyRound, Send, Sparkles, X } from 'lucide'
import { type JSX, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { dropKeptIdea, keepIdea } from '../../clients/kept-idea.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { wishFor } from '../../clients/page-wishes.ts'
import { openSetup } from '../../clients/setup-marks.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { TextArea } from '../../kit/TextField.tsx'
import { isWritingToAssistant } from '../../kit/text-entry.ts'
import { dropToastAction, showToast } from '../../kit/toast-stack.ts'
import { unlessDoubled } from '../../kit/unless-doubled.ts'
import { useIsShown } from '../../kit/use-problem.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { PrimaryActionId } from '../../models/creator/create-form.ts'
import { clampSlideCount, IDEA_MAX_LENGTH } from '../../models/creator/creation-wishes.ts'
import {
  creatorFormatParent,
  creatorFormatSlideCount,
  creatorFormatValues,
} from '../../models/creator/creator-formats.ts'
import { matchStylePreset, type StylePreset } from '../../models/creator/style-presets.ts'
import type { WaitingIdea } from '../../models/creator/waiting-idea.ts'
import { parsePostLink } from '../../models/discover/post-link.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import {
  contentLanguageNativeName,
  normalizeContentLanguage,
} from '../../models/language/content-language.ts'
import { AiKeyNotice } from '../ai/AiKeyNotice.tsx'
import { AssistantSlot } from '../frame/AssistantSlot.tsx'
import type { StudioEditorProps } from '../frame/screen-props.ts'
import { PostLanguagePicker } from '../language/PostLanguagePicker.tsx'
import { openTemplateExample } from '../templates/open-template-example.ts'
import { TemplateChooser } from '../templates/TemplateChooser.tsx'
import { BriefAdjustments } from './BriefAdjustments.tsx'
import { BriefSteps } from './BriefSteps.tsx'
import { type BriefState, useBriefState } from './brief-state.ts'
import { CreatePreview } from './CreatePreview.tsx'
import { BrandIdeas } from './sections/BrandIdeas.tsx'
import { StylePresetPicker } from './sections/StylePresetPicker.tsx'
import type { BrandIdea } from './sections/use-brand-ideas.ts'
import { useWaitingIdeas } from './sections/use-waiting-ideas.ts'
import { WaitingIdeas } from './sections/WaitingIdeas.tsx'
import { TemplatePreview } from './TemplatePreview.tsx'

/**
 * The toast and its removal on unmount must use the same id, or the toast would outlive the page.
 */
const KEPT_IDEA = 'kept-idea'
/** For each brand, the idea that was taken last from those on offer, and the own one that waits since. */
const lastTaken = new Map<string, { offered: string; own: string }>()

/**
 * An action that isn't listed gets the Sparkles icon at the button.
 */
const ACTION_ICONS: Partial<Record<PrimaryActionId, typeof Sparkles>> = {
  'connect-ai': KeyRound,
  'create-images': Image,
}

/** Begins a slideshow from an idea, and writes the texts of one that has slides anew. */
export function CreationBrief(props: StudioEditorProps): JSX.Element {
  const { topic, setTopic, brand, ai, template, setTemplate, setStep, generate, runLanguage } = props
  const { t } = useLocale()
  // Besides moving the focus, this tells after an await what stands in the field now, when the
  // `topic` of the running function may be old.
  const idea = useRef<HTMLTextAreaElement>(null)
  // True while a template example is being opened: it makes the button busy, blocks a second start
  // and goes into useBriefState.
  const [opening, setOpening] = useState(false)
  const isShown = useIsShown()
  const [problem, setProblem] = useState('')
  const [choosing, setChoosing] = useState(false)
  // Holds back the error about a missing idea until the field was left with text in it or an
  // action asked for the idea.
  const [touched, setTouched] = useState(false)
  const state = useBriefState(props, opening)
  const { mode, isFresh, form, onPhone, following, suggestion, current } = state
  const { primary, secondary } = form
  const waiting = useWaitingIdeas(isFresh)

  // Brings the stored count to the one the form works with. As an effect event it reads the latest
  // props without being a dependency, so it runs on mount and when `ai` or `isFresh` changes, not
  // after each change of the count.
  const keepCountInRange = useEffectEvent(() => {
    if (isFresh && props.ideaSlideCount !== form.slideCount) props.setIdeaSlideCount(form.slideCount)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: other limits hold without AI
  useEffect(() => keepCountInRange(), [ai, isFresh])

  // Whoever began their idea elsewhere goes on behind its words.
  useLayoutEffect(() => {
    // Acts only on a field that has the focus already. As a layout effect it runs before the
    // browser paints, so the caret isn't seen to jump.
    const area = idea.current
    if (area && area === document.activeElement) area.setSelectionRange(area.value.length, area.value.length)
  }, [])

  // In another brand, the way back to the own idea would bring this one along.
  useEffect(() => () => dropToastAction(KEPT_IDEA), [])

  // Marks the idea as touched, so that the error appears along with the focus. `preventScroll`
  // suppresses the browser's own jump, which would spoil the smooth scrolling after it.
  const focusIdea = () => {
    setTouched(true)
    idea.current?.focus({ preventScroll: true })
    idea.current?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  }
  // False means that no slides came of it, and the brief stays open. Otherwise a collection in use
  // is read again first, and only then does the step change.
  const afterCreation = async (isDone: boolean) => {
    if (!isDone) return
    if (state.photos === 'collection') await state.reloadCollections()
    setStep('design')
  }
  const openExample = async () => {
    // Covers the moments when there is nothing to open or an example is on its way already.
    if (!template || opening) return
    setOpening(true)
    setProblem('')
    try {
      const { formats } = state
      const options = { formats, language: brand.language, brand: brand.brand ?? '' }
      const draft = await openTemplateExample(template, options)
      // The page may have been left while the example was loading; its draft is then dropped
      // instead of being opened over another screen.
      if (isShown.current) props.onTemplateDraft(draft)
    } catch (error) {
      setProblem(messageOf(error))
    } finally {
      // Runs after a failure too; otherwise the button would stay busy and the guard above would
      // block another try.
      setOpening(false)
    }
  }
  /** From here on it is its person's own: where nothing comes of it, it waits for them. */
  const begin = () => lastTaken.delete(activeWorkspaceId())
  /** Of the address of a post, nobody can write more than its letters. Discover reads the post. */
  const readsPost = (): boolean => {
    // The whole text must be one piece without spaces and parse as the link of a post. A link
    // followed by a few words stays an idea, and so does any text in a brief that isn't fresh.
    if (!isFresh || !/^\S+$/.test(topic.trim()) || !parsePostLink(topic)) return false
    // The wish is left before the page changes, so that it is there when Discover opens. The link
    // then leaves the idea field, and true tells the caller to stop.
    wishFor('discover', { search: topic.trim(), start: false })
    setTopic('')
    props.onDiscover()
    return true
  }
  // Serves the second button and the link in the adjustments. Where the second button stands for a
  // template's example, that is opened instead and no idea is needed.
  const createWithoutAi = async () => {
    if (secondary?.action === 'template-example') return openExample()
    if (!form.idea.ok) return focusIdea()
    if (readsPost()) return
    begin()
    // The setters below take effect with the next render, so the same values are also handed to
    // `generate` directly; otherwise it could still work with the old ones.
    const slideCount = clampSlideCount(props.ideaSlideCount, false)
    props.setAi(false)
    props.setGenerateImages(false)
    props.setIdeaSlideCount(slideCount)
    await afterCreation(await generate({ ai: false, slideCount }))
  }
  const runPrimary = async () => {
    // Comes before the check for `disabled`, so that the setup opens whatever the state of the
    // idea.
    if (primary.action === 'connect-ai') return openSetup('ai')
    // The button is marked with aria-disabled and still takes clicks. A click that can't start
    // anything leads to the idea field if the idea is what's wrong, except for a template's
    // example, which doesn't need one.
    if (primary.disabled) {
      if (!form.idea.ok && primary.action !== 'template-example') focusIdea()
      return
    }
    if (readsPost()) return
    following.keepForIdea()
    begin()
    // A series of 1 is an ordinary slideshow, so `variants` is passed only from 2 on.
    const options = form.series > 1 ? { variants: form.series } : {}
    switch (primary.action) {
      case 'template-example':
        return openExample()
      case 'template':
        return void (await props.onApplyTemplate())
      case 'create-images':
        // The step isn't changed from here, unlike after `generate`; what follows is up to the
        // parent.
        return props.onCreateImages(options)
      case 'create-text':
        return afterCreation(await generate(options))
      case 'offline':
        // Passes the same arguments as createWithoutAi, but leaves the stored choices for AI,
        // images and count as they are.
        return afterCreation(
          await generate({ ai: false, slideCount: clampSlideCount(props.ideaSlideCount, false) }),
        )
      case 'rewrite':
        return afterCreation(await generate())
      case 'none':
        return
    }
  }

  // A new structure replaces a slide count set by hand with its own, clamped to the limits with or
  // without AI. Where slides exist already, the count is left alone.
  const setFormat = (format: string) => {
    props.setFormat(format)
    if (isFresh) props.setIdeaSlideCount(clampSlideCount(creatorFormatSlideCount(format), ai))
  }
  /** An own template brings its number of slides along, which goes with it. */
  const chooseTemplate = (choice: TemplateReference | null) => {
    // Finds something only for a choice of kind `format` that is in the list; a starter template
    // or null gives undefined.
    const own = state.formats.find(({ id }) => choice?.kind === 'format' && id === choice.id)
    setTemplate(choice)
    // The count of an own template is taken over unclamped. In the other branch `template` is
    // still the previous one, as the setter shows only in the next render: going from an own
    // template to a starter or to none sets the count back to that of the format, while going from
    // none to a starter leaves it.
    if (own) props.setIdeaSlideCount(own.slideCount)
    else if (template?.kind === 'format') setFormat(props.format)
  }
  const pickPreset = (preset: StylePreset) => {
    // Picking the preset that is already in force, with no template and no adjustments, leaves the
    // look alone. With either of them, the same click applies the preset again.
    if (!state.template.isChosen && preset.id === current.preset.id && !current.adjusted) {
      return following.stopFollowing()
    }
    // The suggestion's format goes along only with the preset it was made for; for other presets
    // null is passed.
    following.pick(preset, suggestion?.preset.id === preset.id ? suggestion.format : null)
  }
  // Keeps the text together with its whole look. The workspace can be passed in, because after an
  // await the active one may be another than the one the idea was written in.
  const keepWritten = (workspaceId = activeWorkspaceId()) => {
    const { format, creatorOptions, hookStyle, ideaSlideCount, generateImages } = props
    const look = { format, creatorOptions, template, hookStyle, ideaSlideCount }
    keepIdea({ topic, ...look, ai, generateImages, runLanguage }, workspaceId)
  }
  /** What was typed waits for the next slideshow; what is on offer can be taken again. */
  const replaceTopic = (next: string) => {
    const last = lastTaken.get(activeWorkspaceId())
    // Text is the user's own if it is neither the new text nor the last one taken from an offer.
    // Type A, then take B: A is kept, and the map holds B as offered and A as own. Take C next: B
    // came from an offer, so nothing is kept again and the way back still leads to A. Edit B
    // first, and the edited text is kept as own instead.
    const isOwn = topic !== next && topic !== last?.offered
    if (isOwn) keepWritten()
    const own = isOwn ? topic : (last?.own ?? '')
    lastTaken.set(activeWorkspaceId(), { offered: next, own })
    // Asks the field and not `topic`, since the user may have gone on typing while the toast stood
    // there; changed text isn't emptied.
    const takeOwnBack = () => {
      // Otherwise it would wait in its place.
      if (idea.current?.value === next) setTopic('')
      lastTaken.delete(activeWorkspaceId())
      props.onKeptIdea(own)
    }
    // An empty field also counts as own above, but leaves nothing to take back, so no toast
    // appears.
    if (own.trim()) {
      showToast({
        id: KEPT_IDEA,
        message: 'Deine eigene Idee wartet in der nächsten neuen Slideshow.',
        action: { label: 'Rückgängig', onClick: takeOwnBack },
      })
    }
    setTopic(next)
  }
  const takeIdea = ({ title, angle, hook, format = '', recommendedSlideCount }: BrandIdea) => {
    // The title, an empty line, then the angle, or the hook if there is no angle. The cut is
    // needed because maxLength limits typing only, not text set by code.
    const text = [title, angle || hook].filter(Boolean).join('\n\n').trim().slice(0, IDEA_MAX_LENGTH)
    if (text) replaceTopic(text)
    following.stopFollowing()
    // Whoever has chosen a template looks for what to say in it.
    if (template) return
    // The format of an idea is a plain string; one that isn't among the known formats changes
    // nothing.
    if (creatorFormatValues.includes(format)) {
      // The nearest preset may differ from what was asked for, which `adjusted` tells. It is still
      // good enough if its format has the same parent as the idea's; otherwise only the structure
      // is set.
      const { preset, adjusted } = matchStylePreset({ format, style: state.options.style })
      const fits = !adjusted || creatorFormatParent(preset.format) === creatorFormatParent(format)
      // A preset would bring pictures to pay for, also to whoever wants their own photos, or none.
      if (fits && state.photos === 'ai') following.pick(preset, format)
      else setFormat(format)
    }
    // Must come after the format, since setFormat sets a count as well and would overwrite the
    // recommended one. A recommendation that isn't a finite number leaves the count as it is.
    if (Number.isFinite(recommendedSlideCount)) {
      props.setIdeaSlideCount(clampSlideCount(recommendedSlideCount, ai))
    }
  }

  /** It stays in the list until its slideshow is made. */
  const takeWaiting = (waits: WaitingIdea) => {
    replaceTopic(waits.topic)
    following.stopFollowing()
    // Uses the plain setters for format and template, not setFormat and chooseTemplate, so that
    // the count the idea was sent with isn't replaced by theirs.
    if (waits.format) props.setFormat(waits.format)
    props.setCreatorOptions(waits.creatorOptions)
    props.setGenerateImages(waits.generateImages)
    props.setHookStyle(waits.hookStyle)
    props.setIdeaSlideCount(clampSlideCount(waits.slideCount, ai))
    setTemplate(waits.template)
    // Null stands for the brand's language, so a run language is set only where the idea differs
    // from it.
    props.setRunLanguage(waits.language === brand.brandLanguage ? null : waits.language)
  }
  const sendToComputer = async () => {
    if (!form.idea.ok) return focusIdea()
    const { format, creatorOptions, generateImages, hookStyle } = props
    const look = { format, creatorOptions, generateImages, hookStyle, template }
    const language = normalizeContentLanguage(brand.language)
    const written = { topic, slideCount: form.slideCount, language, ...look }
    // Read before the await: another brand may be active when the answer comes, and keeping or
    // dropping the idea must still reach the one it was sent from.
    const workspaceId = activeWorkspaceId()
    // After a failure the idea usually still stands in the field and needs no keeping. If the
    // field has other text, or is gone with the page, the idea is stored with its look.
    if (!(await waiting.send(written))) {
      // The next idea was typed in its place.
      if (idea.current?.value !== topic) keepWritten(workspaceId)
      return
    }
    // It may wait since an earlier try failed.
    dropKeptIdea(topic, workspaceId)
    // What was typed meanwhile hasn't been sent.
    setTopic((typed) => (typed === topic ? '' : typed))
    // The field is empty after sending, which would otherwise show the error about a missing idea
    // right away.
    setTouched(false)
    showToast({ id: 'waiting-idea', tone: 'ok', message: 'Deine Idee wartet jetzt auf deinem Mac.' })
  }

  const title = { source: 'Deine Version', rewrite: 'Idee bearbeiten', fresh: 'Neue Slideshow' }[mode]
  // An idea that is too long isn't missing; the field has a hint of its own for the limit.
  const ideaIsMissing = touched && !form.idea.ok && form.idea.error !== 'long'
  // Serves as the React key of BrandIdeas: a change of workspace, name, benefit or language mounts
  // it anew, so that nothing of the former brand stays in it. Typing an idea doesn't change the
  // key.
  const brandKey = [activeWorkspaceId(), brand.brand, brand.benefit, brand.language].join('|')
  // With a source, the whole right side with preview and main button is left out. On a phone,
  // sending takes the place of the main button, and the note and the second button are absent. The
  // fieldset locks the native controls inside it together while the studio is busy. Only the
  // action `none` really disables the main button; other waiting actions leave it clickable, so
  // that runPrimary can lead to the idea.
  return (
    <div className="brief-page">
      <header className="brief-page-head">
        <IconButton
          icon={ArrowLeft}
          label={t('Zurück')}
          tipSide="bottom"
          onClick={() => (mode === 'rewrite' ? setStep('design') : props.onLibrary())}
        />
        <h1>{t(title)}</h1>
        {isFresh && <BriefSteps current={0} />}
        <AssistantSlot />
      </header>
      <div className="brief-page-body">
        <div className="brief-page-main">
          <div className="brief">
            {props.createNotice}
            {onPhone && mode !== 'source' && (
              <p className="brief-on-phone" role="note">
                <strong>{t('Erstellen geht in Radarez auf deinem Mac.')}</strong>{' '}
                {t(
                  isFresh
                    ? 'Schick deine Idee dorthin: Sie wartet mit allem, was du hier wählst, unter „Neue Slideshow“.'
                    : 'Deine Idee bleibt beim Entwurf gespeichert.',
                )}
              </p>
            )}
            {isFresh && (
              <WaitingIdeas
                ideas={waiting.ideas}
                onTake={takeWaiting}
                onRemove={(waits) => void waiting.remove(waits)}
              />
            )}
            {ai && !onPhone && <AiKeyNotice images={state.makesImages} />}
            <section className="brief-idea">
              <TextArea
                ref={idea}
                label={t('Worum geht es in deiner Slideshow?')}
                counter={{ used: topic.length, limit: IDEA_MAX_LENGTH }}
                hint={topic.length >= IDEA_MAX_LENGTH && t('Deine Idee darf höchstens 500 Zeichen haben.')}
                error={ideaIsMissing && t('Beschreibe zuerst kurz deine Idee.')}
                placeholder={t('Zum Beispiel: 5 Bibelverse für schwere Tage')}
                value={topic}
                maxLength={IDEA_MAX_LENGTH}
                rows={4}
                autoFocus={!onPhone && mode === 'fresh' && !isWritingToAssistant()}
                onChange={setTopic}
                onBlur={() => topic.trim() && setTouched(true)}
              />
              <div className="brief-idea-foot">
                {isFresh && ai && !onPhone && brand.brand?.trim() && (
                  <BrandIdeas
                    key={brandKey}
                    brand={brand.brand.trim()}
                    benefit={brand.benefit?.trim() ?? ''}
                    language={brand.language}
                    onSelect={takeIdea}
                  />
                )}
                {onPhone ? (
                  <span className="post-language" lang={brand.language}>
                    {contentLanguageNativeName(brand.language)}
                  </span>
                ) : (
                  <PostLanguagePicker
                    value={isFresh ? runLanguage : brand.language}
                    brandLanguage={brand.brandLanguage}
                    disabled={props.studioBusy || !isFresh}
                    align="end"
                    onChange={props.setRunLanguage}
                  />
                )}
              </div>
            </section>
            {/* What is being written has its look already. */}
            <fieldset className="brief-choices" disabled={props.studioBusy}>
              {isFresh && (
                <StylePresetPicker
                  selected={state.template.isChosen ? null : current.preset}
                  adjusted={current.adjusted}
                  recommendedId={suggestion?.preset.id}
                  reason={suggestion?.reason ?? ''}
                  hook={state.hook}
                  language={state.previewLanguage}
                  templateName={state.template.isChosen ? state.template.name : null}
                  onPick={pickPreset}
                  onTemplates={() => setChoosing(true)}
                />
              )}
              <TemplateNotice state={state} onRemove={() => chooseTemplate(null)} />
              {mode === 'source' ? (
                <section className="brief-source">
                  <h2>
                    {t('Deine Vorlage')} · @{String(props.source?.handle ?? '')}
                  </h2>
                  {typeof props.source?.caption === 'string' && <p>{props.source.caption}</p>}
                  <button type="button" className="brief-link" onClick={() => props.setSource(null)}>
                    {t('Vorlage entfernen')}
                  </button>
                </section>
              ) : (
                <BriefAdjustments
                  props={props}
                  state={state}
                  setFormat={setFormat}
                  onWithoutTemplate={() => chooseTemplate(null)}
                  onWithoutAi={() => void createWithoutAi()}
                />
              )}
            </fieldset>
          </div>
        </div>
        {mode !== 'source' && (
          <aside className="brief-page-side" aria-label={t('Vorschau')}>
            <div className="brief-page-preview">
              {template && state.template.isChosen && !state.template.isGone ? (
                <TemplatePreview
                  template={template}
                  formats={state.formats}
                  language={state.previewLanguage}
                  hook={state.hook}
                  slideCount={form.slideCount}
                  photos={state.collectionPhotos}
                  facts={state.facts}
                />
              ) : (
                <CreatePreview
                  format={props.format}
                  creatorOptions={props.creatorOptions}
                  hook={state.hook}
                  language={state.previewLanguage}
                  slideCount={state.shownCount}
                  photo={state.samplePhoto}
                  isOwnPhoto={!state.isFresh || state.collectionPhotos.length > 0}
                  facts={state.facts}
                  brand={brand.brand}
                  isPlanned={state.makesImages && form.series === 1}
                />
              )}
            </div>
            <section className="brief-page-foot" aria-label={t('Deine Slideshow')}>
              {onPhone ? (
                isFresh && (
                  <Button
                    look="primary"
                    size="main"
                    icon={Send}
                    busy={waiting.isSending}
                    aria-disabled={!form.idea.ok}
                    onClick={() => void sendToComputer()}
                  >
                    {t('Idee an den Mac schicken')}
                  </Button>
                )
              ) : (
                <Button
                  look="primary"
                  size="main"
                  icon={ACTION_ICONS[primary.action] ?? Sparkles}
                  busy={props.studioBusy || props.imageGenerationBusy || opening}
                  aria-disabled={primary.disabled}
                  disabled={primary.action === 'none'}
                  onClick={unlessDoubled(() => void runPrimary())}
                >
                  {t(primary.label, primary.values)}
                </Button>
              )}
              {!onPhone && (
                <p className="brief-page-note" role="status">
                  {reasonText(state, t)}
                </p>
              )}
              {(problem || waiting.error) && (
                <p ref={showWithButton} className="brief-problem" role="alert">
                  {t(problem || waiting.error)}
                </p>
              )}
              {props.studioBusy && (
                <Button data-no-auto-busy="" onClick={props.onStopWriting}>
                  {t('Stoppen')}
                </Button>
              )}
              {secondary && !onPhone && (
                <Button disabled={props.studioBusy} onClick={() => void createWithoutAi()}>
                  {t(secondary.label)}
                </Button>
              )}
              {mode === 'rewrite' && (
                <Button look="plain" onClick={() => setStep('design')}>
                  {t('Zurück zu deinen Slides')}
                </Button>
              )}
            </section>
          </aside>
        )}
      </div>
      {choosing && (
        <Modal title={t('Startvorlagen & Meine Vorlagen')} wide onClose={() => setChoosing(false)}>
          <TemplateChooser
            allowCustom={false}
            value={template}
            formats={state.formats}
            language={state.previewLanguage}
            brand={brand.brand}
            onChange={(choice) => {
              // Goes through chooseTemplate and not setTemplate, so that the slide count follows
              // the choice.
              chooseTemplate(choice)
              setChoosing(false)
            }}
          />
        </Modal>
      )}
    </div>
  )
}

/** On a phone the page ends with the button, and what is said below it would stand at the screen's edge. */
function showWithButton(problem: HTMLElement | null): void {
  // React calls this with the element when the message appears and with null when it goes. It
  // scrolls the section around it, button included, and `nearest` moves nothing that is in view
  // already. As a function outside the component it stays the same between renders; an inline one
  // would be called, and scroll, after each of them.
  problem?.parentElement?.scrollIntoView({ block: 'nearest' })
}

/** Why the main button waits, or what it will do. */
function reasonText({ form, keyStatus }: BriefState, t: ReturnType<typeof useLocale>['t']): string {
  const { action, reason } = form.primary
  // A reason from the form comes before what the action itself would say.
  if (reason) return t(reason)
  if (action === 'connect-ai') {
    return t(
      keyStatus === 'unavailable'
        ? 'Dein API-Key ist gerade nicht lesbar.'
        : 'Melde dich mit ChatGPT an oder füge einen Key hinzu.',
    )
  }
  // Other actions need no note. The empty text leaves the status paragraph in place, so that a
  // later message in it can be announced.
  if (action !== 'create-images') return ''
  // A series skips the storyboard, so the note names its hooks instead, 3 for a series of 3; a
  // single slideshow waits for approval before its images are made.
  return form.series > 1
    ? t('Ohne Storyboard · {count} verschiedene Hooks', { count: form.series })
    : t('Bilder entstehen erst nach deiner Freigabe.')
}

/** The chosen template, and what has gone of the choices. */
function TemplateNotice({
  state,
  onRemove,
}: {
  state: BriefState
  onRemove: () => void
}): JSX.Element | null {
  const { t } = useLocale()
  const { template, collectionIsGone } = state
  // Returns early, so a template that is gone shows neither cover nor name, and the message about
  // the collection waits until the template is removed.
  if (template.isGone) {
    return (
      <p className="brief-problem" role="status">
        {t('Diese Vorlage ist nicht mehr verfügbar.')}{' '}
        <button type="button" className="brief-link" onClick={onRemove}>
          {t('Selbst wählen')}
        </button>
      </p>
    )
  }
  // The two parts are independent: both, one or neither may appear. The cover has an empty alt
  // text because the words beside it already say what it is.
  return (
    <>
      {template.isChosen && (
        <div className="brief-template">
          {template.cover && <img src={template.cover} alt="" />}
          {template.name ? `${t('Vorlage')}: ${template.name}` : t('Vorlage')}
          <IconButton icon={X} size="compact" label={t('Vorlage entfernen')} onClick={onRemove} />
        </div>
      )}
      {collectionIsGone && (
        <p className="brief-problem" role="status">
          {t('Die gewählte Sammlung ist nicht mehr verfügbar. Wähle unter Fotos eine andere Quelle.')}
        </p>
      )}
    </>
  )
}
