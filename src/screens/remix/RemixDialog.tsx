import './RemixDialog.css'
import { ArrowRight, type IconNode, Image, LayoutList, Quote, Sticker } from 'lucide'
import { type JSX, type ReactNode, useEffect, useId, useState } from 'react'
import { aiBilling, useAiSetup } from '../../clients/ai-setup.ts'
import { useBrandContentLanguage } from '../../clients/brand-content-language.ts'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { dropUnplanned, keepUnplanned, unplannedVersion } from '../../clients/unplanned-versions.ts'
import { workspaceFetch } from '../../clients/workspace-scope.ts'
import { AiKeyNotice } from '../../features/ai/AiKeyNotice.tsx'
import type { RemixDialogProps } from '../../features/frame/screen-props.ts'
import { PostLanguagePicker } from '../../features/language/PostLanguagePicker.tsx'
import { Button } from '../../kit/Button.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { Fold } from '../../kit/Fold.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { closeTopDialog } from '../../kit/modal-stack.ts'
import { PictureChoice, PictureChoices } from '../../kit/PictureChoice.tsx'
import { radioGroupKeys } from '../../kit/radio-group-keys.ts'
import { Segmented } from '../../kit/Segmented.tsx'
import { Switch } from '../../kit/Switch.tsx'
import { TextArea, TextField } from '../../kit/TextField.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { textForm } from '../../models/core/text.ts'
import { CREATOR_MOODS } from '../../models/creator/creator-looks.ts'
import { moodSwatch } from '../../models/creator/preview-deck.ts'
import { discoveryCardTitle } from '../../models/discover/post-title.ts'
import { type ContentLanguage, normalizeContentLanguage } from '../../models/language/content-language.ts'
import {
  type RemixDialogOptions,
  remixDialogRequest,
  remixModeOf,
  withDefaults,
} from '../../models/remix/remix-dialog.ts'
import { ROLE_LABELS } from '../../models/remix/remix-labels.ts'
import { MAX_REMIX_INSTRUCTIONS } from '../../models/remix/remix-options.ts'
import { remixSampleTexts, remixSummary } from '../../models/remix/remix-preview.ts'
import { useBlurredPreviews } from './blurred-previews.ts'
import { HookFormula } from './HookFormula.tsx'
import { RemixPreview } from './RemixPreview.tsx'
import { useBrandTopics, useRemixSource } from './use-remix-source.ts'

const WARM_UP_MS = 600

type Change = (change: Partial<RemixDialogOptions>) => void

/** How an own version of a captured post is to be made. Nothing is built from here: a storyboard comes first. */
export function RemixDialog({ source: post, onClose, onStart }: RemixDialogProps): JSX.Element {
  const { t, locale } = useLocale()
  // Whoever comes back from a storyboard that isn't planned yet finds everything as it was.
  const [before] = useState(() => unplannedVersion(post.id))
  const [options, setOptions] = useState<RemixDialogOptions>(() =>
    withDefaults({ ...before.options, ...(before.brief?.topic && { topic: before.brief.topic }) }),
  )
  const [ownLanguage, setOwnLanguage] = useState<ContentLanguage | null>(() =>
    normalizeContentLanguage(before.language),
  )
  const brand = useBrandContentLanguage()
  const source = useRemixSource(post)
  const change: Change = (part) => setOptions((last) => ({ ...last, ...part }))
  useEarlyStart(post.id)

  const mode = remixModeOf(options)
  const isClose = mode === 'faithful'
  // Whoever stays close to the original writes in its language, known or not.
  const usual = isClose ? source.language : brand.language
  const language = ownLanguage ?? usual
  const sampleLanguage = (language ?? brand.language) === 'de' ? 'de' : 'en'
  const title = discoveryCardTitle(post)
  const { roles, formula, count, meanings } = source
  const texts = remixSampleTexts({
    roles,
    topic: options.topic,
    formula,
    keepHook: options.keepHook,
    mode,
    language: sampleLanguage,
    sourceTopic: title,
    meanings,
  })
  // As it is typed: a phone may throw its page away at any moment.
  useEffect(() => {
    const topic = isClose ? '' : options.topic
    keepUnplanned(post.id, { options, language: ownLanguage, brief: { ...before.brief, topic } })
  }, [post.id, options, ownLanguage, before, isClose])
  const submit = () => {
    onStart(
      remixDialogRequest(options, {
        uiLanguage: locale,
        language,
        sourceLanguage: isClose && ownLanguage === null,
      }),
    )
  }
  const discard = () => {
    dropUnplanned(post.id)
    onClose()
  }
  const facts = [
    `@${textForm(post.handle).replace(/^@/, '')}`,
    t('{count} Slides', { count }),
    source.formatLabel && t('Format: {format}', { format: t(source.formatLabel) }),
  ]
  const first = source.originals[0]

  return (
    <Modal
      title={t('Eigene Version erstellen')}
      wide
      parted
      className="remix-dialog"
      dirty={`${options.instructions}${options.topic}${options.direction}`.trim() !== ''}
      saved
      onClose={discard}
      actions={
        <>
          <p className="modal-note remix-hint" aria-live="polite">
            {remixSummary(options, { count, t })}{' '}
            {t('Zuerst siehst du ein Storyboard. Bilder entstehen erst nach deiner Freigabe.')}
          </p>
          <Button onClick={() => void closeTopDialog()}>{t('Abbrechen')}</Button>
          <Button look="primary" trailing={ArrowRight} onClick={submit}>
            {t('Eigene Version erstellen')}
          </Button>
        </>
      }
    >
      <div className="remix-choices">
        <div className="remix-source">
          {first ? <ThumbnailImage src={first.url} sizes="36px" /> : <Icon icon={Image} />}
          <div>
            <strong title={title}>{title}</strong>
            <small>{facts.filter(Boolean).join(' · ')}</small>
          </div>
          <PostLanguagePicker
            value={ownLanguage}
            brandLanguage={usual}
            defaultLabel={isClose ? 'Wie das Original' : 'Wie die Marke'}
            align="end"
            onChange={setOwnLanguage}
          />
        </div>
        {!runsOnPhone() && <AiKeyNotice images compact />}
        <Approach options={options} change={change} original={first?.url} />
        {!isClose && <Topic options={options} change={change} onSubmit={submit} />}
        <Kept options={options} change={change} roles={roles} formula={formula} />
        <Photos options={options} change={change} original={first?.url} />
        <TextArea
          label={
            <>
              {t('Eigene Anweisungen')} <span className="remix-hint">{t('optional')}</span>
            </>
          }
          hint={t(
            'Alles geht: Farben und Look, Text einzelner Folien, Folien tauschen oder entfernen, neue Folien mit Bild, Sticker oder gedrehtem Text.',
          )}
          rows={3}
          maxLength={MAX_REMIX_INSTRUCTIONS}
          placeholder={t(
            'Zum Beispiel: Färbe alle Bilder rot statt schwarzweiß. Füge am Ende eine Slide mit meinem Logo und Payoff hinzu.',
          )}
          value={options.instructions}
          onChange={(instructions) => change({ instructions })}
        />
        <div className="remix-group-head">
          <h3>{t('Varianten')}</h3>
          <span className="remix-hint">
            {t(options.variants === 2 ? 'Zwei Textfassungen, du wählst danach eine.' : 'Eine Textfassung.')}
          </span>
          <Segmented
            label={t('Varianten')}
            onPanel
            compact
            options={[
              { value: '1', label: '1' },
              { value: '2', label: '2' },
            ]}
            value={options.variants === 2 ? '2' : '1'}
            onChange={(value) => change({ variants: value === '2' ? 2 : 1 })}
          />
        </div>
      </div>
      <RemixPreview source={source} options={options} texts={texts} language={sampleLanguage} />
    </Modal>
  )
}

/** While the user chooses, the service stores the originals and reads them. Whoever leaves at once costs nothing. */
function useEarlyStart(postId: string): void {
  useEffect(() => {
    const path = `posts/${encodeURIComponent(postId)}/warm-remix`
    if (!mayAsk(path)) return
    const timer = setTimeout(() => {
      const request = {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: '{}',
        keepalive: true,
      }
      workspaceFetch(`/api/${path}`, request).catch(() => {})
    }, WARM_UP_MS)
    return () => clearTimeout(timer)
  }, [postId])
}

interface GroupProps {
  options: RemixDialogOptions
  change: Change
}

function Approach({ options, change, original }: GroupProps & { original: string | undefined }): JSX.Element {
  const { t } = useLocale()
  const id = useId()
  return (
    <section className="remix-group">
      <h3 id={id}>{t('Wie nah am Original?')}</h3>
      <PictureChoices labelledBy={id} className="remix-two" onKeyDown={radioGroupKeys}>
        <PictureChoice
          look="row"
          checked={options.approach === 'close'}
          focusable={options.approach === 'close'}
          label={t('Nah am Original')}
          hint={t('Gleicher Inhalt, ähnliche Textlänge, gleiche Optik. Danach im Editor anpassen.')}
          picture={original && <ThumbnailImage src={original} sizes="44px" />}
          onPick={() => change({ approach: 'close' })}
        />
        <PictureChoice
          look="row"
          checked={options.approach === 'own'}
          focusable={options.approach === 'own'}
          label={t('Eigenes Thema')}
          hint={t('Aufbau des Originals für dein Thema oder deine Marke.')}
          picture={<img src={moodSwatch(options.mood).image} alt="" />}
          onPick={() => change({ approach: 'own' })}
        />
      </PictureChoices>
    </section>
  )
}

function Topic({ options, change, onSubmit }: GroupProps & { onSubmit: () => void }): JSX.Element {
  const { t } = useLocale()
  const suggestions = useBrandTopics()
  const { keepTopic, topic } = options
  return (
    <section className="remix-group">
      <TextField
        label={t(keepTopic ? 'Dein Blickwinkel' : 'Dein Thema')}
        maxLength={300}
        placeholder={t(keepTopic ? 'Was ist deine Sicht auf das Thema?' : 'Worum geht es in deiner Version?')}
        value={topic}
        onChange={(next) => change({ topic: next })}
        onKeyDown={(event) => {
          if (event.key === 'Enter') onSubmit()
        }}
      />
      {suggestions.length > 0 && (
        <div className="remix-topics" role="group" aria-label={t('Vorschläge aus deiner Marke')}>
          {suggestions.map((suggestion) => (
            <Button
              key={suggestion}
              size="compact"
              aria-pressed={suggestion === topic}
              onClick={() => change({ topic: suggestion })}
            >
              {suggestion}
            </Button>
          ))}
        </div>
      )}
      <Checkbox checked={keepTopic} onChange={(next) => change({ keepTopic: next })}>
        {t('Thema des Originals behalten')}
      </Checkbox>
    </section>
  )
}

function Kept({
  options,
  change,
  roles,
  formula,
}: GroupProps & { roles: readonly (keyof typeof ROLE_LABELS)[]; formula: string }): JSX.Element {
  const { t } = useLocale()
  const setup = useAiSetup()
  const mode = remixModeOf(options)
  const { keepTopic, keepRoles, keepHook, stickers } = options
  const keepsRoles = keepRoles || keepTopic
  const isStyle = mode === 'style'
  const chain = [...new Set(roles.map((role) => t(ROLE_LABELS[role])))].join(' → ')
  const hookHint = isStyle
    ? 'Nur mit gleichem Aufbau'
    : formula
      ? 'Gleiche Hook-Art, deine Worte'
      : 'Die Hook-Art des Originals'
  const stickerHint = !stickers
    ? 'Sticker, Emojis und Pfeile des Originals werden nicht übernommen.'
    : aiBilling(setup, { images: true }) === 'subscription'
      ? 'Neu gestaltet über dein ChatGPT-Abo. Kreise, Pfeile und Linien entstehen lokal.'
      : 'Bis zu 12 Sticker, je 1 Bild über deinen API-Key. Kreise, Pfeile und Linien entstehen lokal.'
  return (
    <section className="remix-group">
      <h3>{t('Was bleibt vom Original?')}</h3>
      {mode === 'faithful' ? (
        <p className="remix-hint">{t('Aufbau, Hook-Formel und Slide-Rollen bleiben wie im Original.')}</p>
      ) : (
        <>
          <KeepToggle
            icon={LayoutList}
            title={t('Aufbau & Slide-Rollen')}
            hint={keepsRoles ? chain : t('Nur der Ton bleibt. Der Aufbau folgt deinem Inhalt.')}
            on={keepsRoles}
            disabled={keepTopic}
            onChange={(next) => change({ keepRoles: next })}
          />
          <KeepToggle
            icon={Quote}
            title={t('Hook-Formel')}
            hint={t(hookHint)}
            on={keepHook}
            disabled={isStyle}
            onChange={(next) => change({ keepHook: next })}
          >
            {formula && !isStyle && keepHook && <HookFormula formula={formula} />}
          </KeepToggle>
        </>
      )}
      <KeepToggle
        icon={Sticker}
        title={t('Sticker & Grafiken')}
        hint={t(stickerHint)}
        on={stickers}
        onChange={(next) => change({ stickers: next })}
      />
    </section>
  )
}

function KeepToggle({
  icon,
  title,
  hint,
  on,
  onChange,
  disabled = false,
  children,
}: {
  icon: IconNode
  title: string
  hint: string
  on: boolean
  onChange: (on: boolean) => void
  disabled?: boolean
  children?: ReactNode
}): JSX.Element {
  return (
    <div className="remix-keep">
      <Icon icon={icon} />
      <div>
        <strong>{title}</strong>
        <span className="remix-hint">{hint}</span>
        {children && <div>{children}</div>}
      </div>
      <Switch label={title} checked={on && !disabled} disabled={disabled} onChange={onChange} />
    </div>
  )
}

function Photos({ options, change, original }: GroupProps & { original: string | undefined }): JSX.Element {
  const { t } = useLocale()
  const id = useId()
  const [blurred] = useBlurredPreviews(original ? [original] : [], true)
  const same = blurred || original
  const isMood = options.photos === 'mood'
  return (
    <section className="remix-group">
      <h3 id={id}>{t('Fotos')}</h3>
      <PictureChoices labelledBy={id} className="remix-two" onKeyDown={radioGroupKeys}>
        <PictureChoice
          look="row"
          checked={!isMood}
          focusable={!isMood}
          label={t('Gleiche Fotos')}
          hint={t('Fast 1:1 neu erstellt, nach den Original-Slides')}
          picture={same && <ThumbnailImage src={same} sizes="44px" />}
          onPick={() => change({ photos: 'source' })}
        />
        <PictureChoice
          look="row"
          checked={isMood}
          focusable={isMood}
          label={t('Eigener Foto-Look')}
          hint={t('Neue Fotos in einer Stimmung, die du wählst')}
          picture={<img src={moodSwatch(options.mood).image} alt="" />}
          onPick={() => change({ photos: 'mood' })}
        />
      </PictureChoices>
      {isMood && (
        <PictureChoices label={t('Stimmung')} className="remix-moods" onKeyDown={radioGroupKeys}>
          {CREATOR_MOODS.map((mood) => (
            <PictureChoice
              key={mood.id}
              look="row"
              checked={mood.id === options.mood}
              focusable={mood.id === options.mood}
              label={t(mood.label)}
              picture={<img src={moodSwatch(mood.id).image} alt="" />}
              onPick={() => change({ mood: mood.id })}
            />
          ))}
        </PictureChoices>
      )}
      <p className="remix-hint">
        {t('Eigene Fotos oder Pinterest-Bilder tauschst du danach im Editor mit „Bild ersetzen“.')}
      </p>
      <Fold title={t('Bildwünsche')}>
        <TextArea
          label={t('Bildwünsche')}
          labelHidden
          rows={3}
          maxLength={1800}
          placeholder={t('Zum Beispiel: warmes Licht, echte Küche, keine Personen')}
          value={options.direction}
          onChange={(direction) => change({ direction })}
        />
      </Fold>
    </section>
  )
}
