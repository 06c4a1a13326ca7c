/*
 * Shows a slideshow plan as one screen: brief, slide list, a large preview of the selected slide,
 * and the button that approves and builds. The state lives in a session object outside React; the
 * screen subscribes to it, draws its snapshot and sends card edits back as functions from the
 * current cards to new ones. `useOpenStoryboard` ties the session to the time the screen is
 * mounted, from `enter` to `leave`. `CardList` keeps the passing state: the drag under way and a
 * stack of steps that can be undone. While a build runs, the list is inert and its undo toasts are
 * closed.
 */
import './StoryboardView.css'
import '../../features/brief/CreationBrief.css'
import { ArrowLeft, Check, CloudOff, Image, TriangleAlert } from 'lucide'
import {
  type DragEvent,
  type JSX,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { registerAgentSurface } from '../../clients/agent-surfaces.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { subscribeChanges } from '../../clients/live-events.ts'
import { RecoveryButton } from '../../features/ai/RecoveryButton.tsx'
import { useOpenRecovery } from '../../features/ai/use-open-recovery.ts'
import { BriefSteps } from '../../features/brief/BriefSteps.tsx'
import { AssistantSlot } from '../../features/frame/AssistantSlot.tsx'
import type { StoryboardViewProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Popover } from '../../kit/floating/Popover.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { dropIndex, moveItem } from '../../kit/move-item.ts'
import { Segmented } from '../../kit/Segmented.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import { clipAtSentence } from '../../models/core/clip-at-sentence.ts'
import { listOf } from '../../models/core/json.ts'
import { clamp } from '../../models/core/numbers.ts'
import { textForm } from '../../models/core/text.ts'
import { IDEA_MIN_LENGTH } from '../../models/creator/creation-wishes.ts'
import { creatorStyleHasNoImages, normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { discoveryCardTitle } from '../../models/discover/post-title.ts'
import { shownLanguageName } from '../../models/language/content-language.ts'
import { closeTexts } from '../../models/remix/remix-labels.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { DROPPED_PICTURES } from '../../models/status/status.ts'
import { normalizeBrief } from '../../models/storyboard/storyboard-brief.ts'
import {
  MIN_CARDS,
  type PublicCard,
  shownVariant,
  showVariant,
} from '../../models/storyboard/storyboard-cards.ts'
import { createStoryboardSurface } from './assistant-surface.ts'
import { BriefEditor } from './BriefEditor.tsx'
import { briefSentences } from './brief-sentences.ts'
import { CardPicture } from './CardPicture.tsx'
import { StoryboardCard } from './StoryboardCard.tsx'
import { storyboardFacts } from './storyboard-facts.ts'
import {
  createStoryboardSession,
  endingOf,
  isBriefChanged,
  type StoryboardSession,
  type StoryboardState,
} from './storyboard-state.ts'

/** The plan of a slideshow: only words, approved before any picture is made. */
export default function StoryboardView(props: StoryboardViewProps): JSX.Element {
  const { kind, options, source, onBack, onLeave } = props
  const { t, locale } = useLocale()
  // While it is open, a late save from an earlier visit may change what its person comes back to.
  const leave = useRef(onLeave)
  // Keeps the ref at the newest callback before the browser paints. Without it, the session would
  // go on calling the `onLeave` of the first render.
  useLayoutEffect(() => {
    leave.current = onLeave
  })
  // Made once, in the state initializer, so all renders share one session. Brief, record, options
  // and `onBuild` are those of the first render; later props don't reach the session, apart from
  // `onLeave`, which is looked up through the ref when it is called.
  const [session] = useState(() =>
    createStoryboardSession({
      kind,
      brief: normalizeBrief(props.initialBrief, kind),
      record: props.initialRecord,
      options,
      onBuild: props.onBuild,
      onLeave: (record) => leave.current(record),
      onReplaced: (takeBack) =>
        showToast({
          id: REPLACED_TOAST,
          message: 'Storyboard ersetzt',
          duration: 20_000,
          action: { label: 'Rückgängig', onClick: takeBack },
        }),
      onOriginalsMissing: () => source && props.onCapture(source),
    }),
  )
  // React compares snapshots by identity, so `getState` has to return the same object until
  // something has changed, and a new one afterwards.
  const state = useSyncExternalStore(session.subscribe, session.getState)
  const { brief, record, cards, busy, error, recovery } = state
  const adjust = useRef<HTMLButtonElement>(null)
  const [adjusting, setAdjusting] = useState(false)
  const [selectedId, setSelectedId] = useState('')
  // A remix can do without a topic, since it has an original to go by; a new idea needs enough
  // characters once trimmed.
  const canPlan = kind === 'remix' || brief.topic.trim().length >= IDEA_MIN_LENGTH
  const isChanged = isBriefChanged(state)
  const isDiscarded = record?.status === 'discarded'
  const built = record?.status === 'building' || record?.status === 'built' ? record : null
  useOpenStoryboard(session, kind)

  // The topic is that of the stored plan, not of the brief being edited, so the pictures keep it
  // while the person types another. The values are spread into `CardPicture` one by one: passed as
  // a whole, a fresh object on each render would defeat its `memo`.
  const look = {
    creatorOptions: options.creatorOptions,
    topic: record?.brief.topic ?? '',
    format: textForm(options.format),
    language: brief.language === 'de' ? 'de' : 'en',
    total: cards.length,
  }
  const creator = normalizeCreatorOptions(options.creatorOptions)
  const hasPictures = kind === 'remix' || !creatorStyleHasNoImages(creator.style)
  // Until a card is chosen, or once the chosen one has been removed, `findIndex` gives -1 and this
  // falls back to 0, the first slide.
  const selected = Math.max(
    0,
    cards.findIndex(({ id }) => id === selectedId),
  )
  // Undefined while there are no cards; the side column then shows the original's preview, if
  // there is one.
  const shown = cards[selected]
  // Until the original was read, nobody knows its language.
  const isOpenLanguage = !record && options.sourceLanguage === true && !options.language
  const language = isOpenLanguage ? '' : shownLanguageName(brief.language, locale)
  // Before the first plan, the number wished for; afterwards, the number that is there, so a
  // removed slide shows at once.
  const count = record ? cards.length : brief.slideCount
  const facts = { kind, options, count, language: language || t('Wie das Original') }
  // The first case that holds wins, so the order matters: a plan being written hides the notice of
  // a changed brief, and a discarded record counts as none. The text describes the build button
  // through `aria-describedby` and so tells why it is disabled.
  const hint = (() => {
    if (built) return ''
    if (busy === 'plan') return t('Das Storyboard wird gerade geschrieben.')
    if (!record || isDiscarded) return t('Plane zuerst das Storyboard.')
    if (isChanged) return t('Der Brief hat sich geändert. Plane neu oder setze ihn zurück.')
    return t(record.droppedPictures ? DROPPED_PICTURES : 'Bilder entstehen erst nach deiner Freigabe.')
  })()
  const preview = textForm(source?.preview)
  const handle = textForm(source?.handle).replace(/^@/, '')

  return (
    <div className="brief-page">
      <header className="brief-page-head">
        <IconButton icon={ArrowLeft} label={t('Zurück')} tipSide="bottom" onClick={onBack} />
        <h1>{t(kind === 'remix' ? 'Deine Version planen' : 'Storyboard')}</h1>
        <BriefSteps
          first={kind === 'remix' ? 'Brief' : 'Idee & Stil'}
          current={record?.status === 'approved' ? 2 : 1}
        />
        {record && <SaveState saving={state.saving} />}
        <AssistantSlot />
      </header>
      <div className="brief-page-body">
        <div className="brief-page-main">
          <div className="storyboard">
            <header className="storyboard-head">
              <h2>
                {clipAtSentence(brief.topic) || (source ? discoveryCardTitle(source) : t('Ohne Thema'))}
              </h2>
              <div className="storyboard-facts" role="group" aria-label={t('Brief')}>
                {storyboardFacts(facts, t)}
                <button
                  ref={adjust}
                  type="button"
                  className="brief-link"
                  aria-expanded={adjusting}
                  onClick={() => setAdjusting(!adjusting)}
                >
                  {t('Anpassen')}
                </button>
                {isChanged && (
                  <Chip size="sm" tone="attention">
                    {t('Brief geändert')}
                  </Chip>
                )}
                {(isChanged || isDiscarded) && (
                  <Button size="compact" disabled={busy !== ''} onClick={() => void session.plan()}>
                    {t('Storyboard neu planen')}
                  </Button>
                )}
                {isChanged && (
                  <Button look="plain" size="compact" onClick={session.resetBrief}>
                    {t('Zurücksetzen')}
                  </Button>
                )}
              </div>
              {kind === 'remix' && !record && (
                <p className="storyboard-sentences">{briefSentences(brief, { handle, language, t })}</p>
              )}
            </header>
            <Popover
              open={adjusting}
              anchor={adjust}
              width={560}
              align="start"
              label={t('Brief anpassen')}
              sheetOnPhone
              sheetTitle={t('Brief anpassen')}
              onClose={() => setAdjusting(false)}
            >
              <BriefEditor kind={kind} brief={brief} onChange={session.setBrief} />
            </Popover>
            {error && (
              <ErrorBanner
                className="storyboard-problem banner-in-sight"
                title={t(error)}
                action={<WayOn recovery={recovery} />}
              />
            )}
            {busy === 'plan' && <Waiting count={clamp(brief.slideCount, 2, 10)} />}
            {!record && busy !== 'plan' && (
              <div className="storyboard-start">
                <p>
                  {t(
                    'Die KI schreibt zuerst nur Texte und Bildideen. Bilder entstehen erst, wenn du freigibst.',
                  )}
                </p>
                <Button look="primary" size="main" disabled={!canPlan} onClick={() => void session.plan()}>
                  {t('Storyboard planen')}
                </Button>
              </div>
            )}
            {record && busy !== 'plan' && <TextChoice session={session} cards={cards} />}
            {record && busy !== 'plan' && (
              <CardList session={session} state={state} onSelect={setSelectedId}>
                {(card, index) => (
                  <CardPicture
                    {...look}
                    card={card}
                    index={index}
                    alt={t('Original {n}', { n: (card.sourceIndex ?? index) + 1 })}
                  />
                )}
              </CardList>
            )}
          </div>
        </div>
        <aside className="brief-page-side" aria-label={t('Vorschau')}>
          <div className="brief-page-preview storyboard-large">
            {shown && busy !== 'plan' ? (
              <>
                <h2>
                  {t('Slide {n}', { n: selected + 1 })}{' '}
                  <small>{t('von {total}', { total: cards.length })}</small>
                </h2>
                <div className="storyboard-large-slide" aria-hidden="true">
                  <CardPicture key={shown.id} {...look} card={shown} index={selected} alt="" />
                  {shown.still ? (
                    <Chip size="sm" onPicture>
                      {t('Original {n}', { n: (shown.sourceIndex ?? selected) + 1 })}
                    </Chip>
                  ) : (
                    hasPictures && (
                      <Chip size="sm" onPicture icon={Image}>
                        {t('Bild folgt')}
                      </Chip>
                    )
                  )}
                </div>
              </>
            ) : (
              preview && (
                <div className="storyboard-large-slide">
                  <ThumbnailImage src={preview} alt={t('Original-Slide {n}', { n: 1 })} />
                </div>
              )
            )}
          </div>
          <section className="brief-page-foot" aria-label={t('Freigabe')}>
            {built ? (
              <Button look="primary" size="main" onClick={() => props.onOpenBuilt(built)}>
                {t('Entwurf ansehen')}
              </Button>
            ) : (
              <Button
                look="primary"
                size="main"
                icon={Check}
                busy={busy === 'build'}
                disabled={(busy !== '' && busy !== 'build') || !record || isChanged || isDiscarded}
                aria-describedby="storyboard-hint"
                onClick={() => isUnseen() || void session.build()}
              >
                {t('Freigeben und bauen')}
              </Button>
            )}
            {/* Also tells who can't see it that the storyboard is there. */}
            <p className="brief-page-note" id="storyboard-hint" role="status">
              {hint}
            </p>
          </section>
        </aside>
      </div>
    </div>
  )
}

/** Plans a new idea at once, saves what waits when the screen or the window closes, and lets the assistant in. */
function useOpenStoryboard(session: StoryboardSession, kind: StoryboardViewProps['kind']): void {
  useEffect(() => {
    const { record, brief } = session.getState()
    // Needs an idea that is long enough and has no stored plan yet; a remix waits for its button,
    // unless a plan was already begun.
    const isNewIdea = kind === 'create' && !record && brief.topic.trim().length >= IDEA_MIN_LENGTH
    const begun = session.begunPlan()
    if (isNewIdea || begun) void session.plan(begun)
    session.enter()
    // Covers the closing of the window, where React runs no cleanup.
    window.addEventListener('pagehide', session.leave)
    window.addEventListener('online', session.saveNow)
    // The service greets everyone when it is back.
    const endChanges = subscribeChanges((frame, { kinds }) => {
      if (frame === 'hello') session.saveNow()
      // Once its slideshow is stopped, it can be built again.
      const isMeant = listOf(kinds).some((kind) => kind === 'storyboard' || kind === 'adaptation-job')
      // Two things lead here: the greeting, since changes may have been missed before it, and news
      // of a storyboard or an adaptation job. Other kinds are passed over.
      if (frame === 'hello' || isMeant) void session.follow()
    })
    // The listeners go first, so that none of them calls a session that has been left.
    return () => {
      endChanges()
      window.removeEventListener('online', session.saveNow)
      window.removeEventListener('pagehide', session.leave)
      session.leave()
    }
  }, [session, kind])

  // What `registerAgentSurface` returns serves as the cleanup, so the surface goes when the screen
  // does.
  useEffect(() => registerAgentSurface('storyboard', createStoryboardSurface(session, kind)), [session, kind])
}

/**
 * Waiting to be saved reads the same as saved, so the words don't flip at the first keystroke. The
 * type demands a text for each state, so a new one can't be forgotten.
 */
const SAVE_STATES: Readonly<Record<StoryboardState['saving'], string>> = {
  saved: 'Gespeichert',
  pending: 'Gespeichert',
  saving: 'Speichert …',
  failed: 'Offline – wird gespeichert',
  refused: 'Nicht gespeichert',
}

/** Whoever has signed in since isn't asked for it again. */
function WayOn({ recovery }: Pick<StoryboardState, 'recovery'>): JSX.Element {
  return <RecoveryButton recovery={useOpenRecovery(recovery, { images: false })} size="compact" />
}

function SaveState({ saving }: Pick<StoryboardState, 'saving'>): JSX.Element {
  const { t } = useLocale()
  // Both get the cloud icon and `data-failed`. Otherwise the attribute is undefined and left out,
  // so a style can go by its presence.
  const isLate = saving === 'failed' || saving === 'refused'
  return (
    <span className="storyboard-saved" role="status" data-failed={isLate || undefined}>
      {saving === 'saving' ? <Spinner size={14} /> : <Icon icon={isLate ? CloudOff : Check} size={14} />}
      <span>{t(SAVE_STATES[saving])}</span>
    </span>
  )
}

/** The two text variants to choose from, and what still says the same as the original. */
function TextChoice({ session, cards }: { session: StoryboardSession; cards: PublicCard[] }): JSX.Element {
  const { t } = useLocale()
  const variant = shownVariant(cards)
  // Positions counted from zero: with the first and third of three cards marked, this is [0, 2].
  const close = cards.flatMap(({ tooClose }, index) => (tooClose ? [index] : []))
  return (
    <div className="storyboard-texts">
      {variant !== null && (
        <Segmented
          label={t('Varianten')}
          options={[0, 1].map((each) => ({
            value: String(each),
            label: t('Variante {n}', { n: each + 1 }),
          }))}
          value={String(variant)}
          onChange={(next) => session.edit((current) => showVariant(current, Number(next)))}
        />
      )}
      {close.length > 0 && (
        <p role="status">
          <Icon icon={TriangleAlert} size={14} />
          {closeTexts(close, t)} {t('Schreib sie neu oder ändere den Text.')}
        </p>
      )}
    </div>
  )
}

/**
 * Placeholders, one group of three bars for each expected slide. The caller keeps the count
 * between 2 and 10, whatever the brief says.
 */
function Waiting({ count }: { count: number }): JSX.Element {
  const { t } = useLocale()
  const label = t('Storyboard wird geschrieben …')
  return (
    <section aria-busy="true" aria-label={label}>
      <p className="visually-hidden" role="status">
        {label}
      </p>
      <div className="storyboard-waiting">
        {Array.from({ length: count }, (_, index) => (
          <div key={index}>
            <Skeleton />
            <Skeleton />
            <Skeleton />
          </div>
        ))}
      </div>
    </section>
  )
}

interface CardListProps {
  session: StoryboardSession
  state: StoryboardState
  onSelect: (id: string) => void
  children: (card: PublicCard, index: number) => JSX.Element
}

/** What a press did to a slide; several of them are taken back one after the other. */
interface CardStep {
  message: string
  /**
   * As it was before the step; its title names the slide in the toast.
   */
  card: PublicCard
  /**
   * Works on the cards as they are at the time of the undo, not on a copy of the list from before,
   * so edits made to other slides in between stay.
   */
  takeBack: (current: PublicCard[]) => PublicCard[]
}

/**
 * `CardList` closes both toasts by these ids, though the second one is raised by a session
 * callback in `StoryboardView`.
 */
const STEP_TOAST = 'storyboard-slide-step'
const REPLACED_TOAST = 'storyboard-replaced'
/**
 * -1 in `from` means that no slide of this list is being dragged, -1 in `slot` that no gap has
 * been found for it yet.
 */
const NO_DRAG = { from: -1, slot: -1 }

function CardList({ session, state, onSelect, children }: CardListProps): JSX.Element {
  // Serves two purposes: measuring the cards during a drag, and telling after an await whether the
  // list is still mounted.
  const list = useRef<HTMLOListElement>(null)
  const [drag, setDrag] = useState(NO_DRAG)
  const { cards, busy, busyCard } = state
  const move = (from: number, slot: number) => session.edit((current) => moveItem(current, from, slot))
  // A stack in a ref: changing it needs no new render, and callbacks of older renders still see
  // the same steps.
  const steps = useRef<CardStep[]>([])
  // Offers the newest step, and after an undo the one below it. With slide A removed and then
  // slide B, the toast brings back B first and then A.
  const offerStep = () => {
    const last = steps.current.at(-1)
    if (!last) return
    // Relies on the toast showing the top of the stack: a push is followed by `offerStep` under
    // the same id, so the step popped here is `last`.
    const takeBack = () => {
      steps.current.pop()
      // The other text variant may be in front by now.
      session.edit((current) => showVariant(last.takeBack(current), shownVariant(current)))
      offerStep()
    }
    // Its texts may be paid for, and written on.
    showToast({
      id: STEP_TOAST,
      message: last.message,
      name: clipAtSentence(plainText(last.card.title), 40),
      // By keyboard, it takes a while to get there.
      duration: 20_000,
      action: { label: 'Rückgängig', onClick: takeBack },
      onDismiss: (reason) => {
        // A toast that ran out or was closed by hand gives up all steps, not just the one it
        // named, so a later undo doesn't offer them again. Other reasons leave the stack alone.
        if (reason === 'timeout' || reason === 'close') steps.current = []
      },
    })
  }
  const remove = (card: PublicCard, index: number) => {
    if (cards.length <= MIN_CARDS) return
    // Goes by id, since the index may have changed by the time the edit is applied. The undo uses
    // it too, so the card can't end up in the list twice.
    const others = (current: PublicCard[]) => current.filter(({ id }) => id !== card.id)
    session.edit(others)
    // Puts the card back at its old index: the third of five goes to index 2 again. If the list
    // has become shorter than that, `toSpliced` appends it at the end.
    const takeBack: CardStep['takeBack'] = (current) => others(current).toSpliced(index, 0, card)
    steps.current.push({ message: 'Slide entfernt', card, takeBack })
    offerStep()
  }
  // `card` is the slide as it was when the button was pressed; the comparison and the undo both
  // rest on this old copy.
  const rewrite = async (card: PublicCard) => {
    await session.rewriteCard(card.id)
    // The person may have switched variants during the writing. For the comparison, the one that
    // was in front at the start is looked up again, so that old and new words of the same variant
    // meet.
    const written = showVariant(session.getState().cards, shownVariant([card])).find(
      ({ id }) => id === card.id,
    )
    // There is nothing to undo if the slide was removed in the meantime or its three texts are the
    // same as before.
    const isNew =
      written && (['title', 'body', 'imageIdea'] as const).some((key) => written[key] !== card[key])
    // Whoever has left goes on with the new words.
    if (!isNew || !list.current) return
    // What was written in its other text variant since then stays.
    const takeBack: CardStep['takeBack'] = (current) =>
      showVariant(current, shownVariant([card])).map((now) =>
        now.id === card.id ? { ...card, role: now.role, other: now.other } : now,
      )
    // The undo maps by id, so the current order stays and a slide removed since isn't brought back
    // by it.
    steps.current.push({ message: 'Slide neu geschrieben', card, takeBack })
    offerStep()
  }
  // What is approved is what is built.
  const isOpen = busy !== 'build'
  // The effect itself does nothing; its cleanup runs when a build begins or the list goes, and
  // closes the toasts whose undo would still change the cards.
  useEffect(() => {
    if (!isOpen) return
    return () => {
      for (const id of [STEP_TOAST, REPLACED_TOAST]) closeToast(id)
    }
  }, [isOpen])

  const draggedOver = (event: DragEvent) => {
    // Something dragged in from elsewhere has no start here. Without `preventDefault`, the browser
    // doesn't take the list as a target for it.
    if (drag.from < 0 || !list.current) return
    event.preventDefault()
    // Measured anew each time, since scrolling and the length of the texts shift the cards.
    const boxes = [...list.current.children].map((card) => card.getBoundingClientRect())
    // With three cards, slots 0 to 2 show as 'before' on the card with that index, and slot 3 as
    // 'after' on the last one.
    const slot = dropIndex(boxes, event.clientY)
    // The event fires again and again while the pointer rests, so the state is set just when the
    // gap changes.
    if (slot !== drag.slot) setDrag({ ...drag, slot })
  }
  const dropped = (event: DragEvent) => {
    if (drag.from < 0) return
    event.preventDefault()
    move(drag.from, drag.slot)
    setDrag(NO_DRAG)
  }
  return (
    // What is approved is what is built: nothing changes in between.
    <ol ref={list} inert={busy === 'build'} onDragOver={draggedOver} onDrop={dropped}>
      {cards.map((card, index) => (
        <StoryboardCard
          key={card.id}
          card={card}
          index={index}
          total={cards.length}
          picture={children(card, index)}
          busy={busyCard === card.id}
          locked={busy !== ''}
          readOnly={endingOf(state) !== ''}
          drop={
            drag.slot === index
              ? 'before'
              : drag.slot === cards.length && index === cards.length - 1
                ? 'after'
                : undefined
          }
          dragged={drag.from === index}
          onChange={(change) =>
            session.edit((current) =>
              current.map((other) => (other.id === card.id ? { ...other, ...change } : other)),
            )
          }
          onRewrite={() => void rewrite(card)}
          onMove={(slot) => move(index, slot)}
          onRemove={() => remove(card, index)}
          onSelect={() => onSelect(card.id)}
          onDrag={(dragged) => setDrag(dragged ? { from: index, slot: -1 } : NO_DRAG)}
        />
      ))}
    </ol>
  )
}
