/*
 * Offers ways on when slides are left without a picture: photos of the template, pins, own photos
 * or collections, or another attempt at generating. `ImageLimitChooser` decides whether there is
 * anything to offer, and `Choices` holds the state of the panel. The three ways that bring photos
 * end in `run`, which gets a source from its `work`, sends it to `image-limit/fill` and hands the
 * filled draft to `onFilled`. While one runs, the options are disabled, so two fills don't overlap
 * from here. The fourth option calls `onRetry` or shows a note that the draft is kept.
 */
import './ImageLimitChooser.css'
import { roadToBrand } from '../../clients/workspace-scope.ts'
import '../../kit/PictureChoice.css'
import { Clock, type IconNode, RefreshCw, Upload } from 'lucide'
import { type JSX, useEffect, useRef, useState } from 'react'
import { type AiSetup, activeProviders, useAiSetup } from '../../clients/ai-setup.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { beginPageWork } from '../../clients/page-work.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { imageLimitPrompt } from '../../kit/help-tips.ts'
import { Icon } from '../../kit/Icon.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { showToast } from '../../kit/toast-stack.ts'
import { useProblem } from '../../kit/use-problem.ts'
import { getFormattingLocale } from '../../locales/translate.ts'
import type { PublicImageLimit } from '../../models/ai/image-limit.ts'
import type { Recovery } from '../../models/ai/recovery.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { aiObstacle, isKeySpent } from '../ai/ai-obstacle.ts'
import { RecoveryButton } from '../ai/RecoveryButton.tsx'
import { recoveryWay } from '../ai/recovery-ways.ts'
import { useOpenRecovery } from '../ai/use-open-recovery.ts'
import { PhotoInput } from '../collections/PhotoInput.tsx'
import { PinterestPicker } from '../collections/PinterestPicker.tsx'
import { uploadPhotos, uploadProblem } from '../collections/upload-photos.ts'
import { useCollections } from '../collections/use-collections.ts'
import { retryAfterLabel } from './retry-after.ts'

/**
 * Lies below the 13,400,000 bytes that `uploadPhotos` can send, so a photo that passes this limit
 * doesn't fail at that one afterwards.
 */
const MAX_BYTES = 12_000_000
/**
 * Lower than the usual 40 of an upload. Photos beyond it are reported as missing, while the first
 * 35 are used.
 */
const MAX_PHOTOS = 35
const SHOWN_COLLECTIONS = 6
/**
 * How often the panel looks at the time again. A limit that ends while it is open may show up to
 * about 20 seconds late.
 */
const CLOCK_MS = 20_000
const thumb = (name: string) => `/ui/starter/thumbs/${name}.jpg`

type Option = 'template' | 'pinterest' | 'own'

/**
 * What a way hands to `run`. Pins and a chosen collection both arrive as `collection` with an id,
 * uploads as `own` with their addresses, and the template needs nothing more. `left` is for the
 * person at the screen and isn't sent.
 */
interface FilledFrom {
  source: 'template' | 'collection' | 'own'
  collectionId?: string
  urls?: string[]
  /** Which of the chosen photos could not be had. */
  left?: string
}

/**
 * This `reason` is a code such as `failed`. The `reason` among the props is a sentence to be
 * shown.
 */
type ImageStop = PublicImageLimit & { reason?: string }

interface ImageLimitChooserProps {
  limit: ImageStop | null | undefined
  draftId: string | null | undefined
  jobId: string | undefined
  /** What the provider or this computer objected to. German. */
  reason?: string | null
  recovery?: Recovery | null
  /** The slideshow with its missing photos. */
  onFilled: (draft: Draft) => void
  onRetry?: () => void
}

/** Another AI was chosen for pictures since, or another key, and can make them. */
function isLeftBehind({ reason, kind, provider }: ImageStop, setup: AiSetup): boolean {
  // A failure isn't a limit that another AI could lift. Without a catalog, or with an obstacle to
  // making pictures, nothing can be said for the new choice, so the panel keeps treating the limit
  // as standing.
  if (reason === 'failed' || !setup.catalog || aiObstacle(setup, { images: true })) return false
  const { image } = activeProviders(setup)
  // Phones know nothing of keys.
  const isKeyKnown = setup.credentials !== null
  // Credit matters where a plan at an API ran out. It counts as there again when the keys are
  // known and that of the present picture provider isn't spent.
  const hasCredit = kind === 'plan' && provider === 'api' && isKeyKnown && !isKeySpent(setup, image)
  // Compares ChatGPT with everything else. A limit from `api` and pictures now from `chatgpt` give
  // true !== false, so the limit is left behind. With `chatgpt` on both sides it still stands.
  // Moving from one API to another looks the same on both sides, so there `hasCredit` has to
  // decide.
  return hasCredit || (image === 'chatgpt') !== (provider === 'chatgpt')
}

/** Ways on when no more pictures can be made: the slides without one get photos. */
export function ImageLimitChooser(props: ImageLimitChooserProps): JSX.Element | null {
  const { limit, draftId } = props
  // The hooks live in `Choices`, so collections aren't read and no timer runs while there is
  // nothing to fill. A resolved limit or a missing draft id shows nothing.
  return limit && !limit.resolved && draftId ? <Choices {...props} limit={limit} /> : null
}

function Choices({
  limit,
  draftId,
  jobId,
  reason: storedReason,
  recovery: storedRecovery,
  onFilled,
  onRetry,
}: ImageLimitChooserProps & { limit: NonNullable<ImageLimitChooserProps['limit']> }): JSX.Element {
  const { t } = useLocale()
  const isOver = isLeftBehind(limit, useAiSetup())
  const openRecovery = useOpenRecovery(storedRecovery)
  // A cure for the AI that was left behind would lead the wrong way, so it is dropped.
  const recovery = isOver ? null : openRecovery
  // A reason that came with a recovery goes when that recovery no longer applies. One that was
  // stored without a recovery stays.
  const reason = storedRecovery && !recovery ? null : storedReason
  const { collections, reload } = useCollections()
  const chooser = useRef<HTMLInputElement>(null)
  // The option whose photos are on their way, or null. It puts the spinner on that option and
  // disables the others.
  const [running, setRunning] = useState<Option | null>(null)
  const [problem, setProblem] = useProblem()
  const [picking, setPicking] = useState(false)
  const [ownOpen, setOwnOpen] = useState(false)
  const [laterOpen, setLaterOpen] = useState(false)
  // `Date.now` is handed over uncalled, so React calls it for the first render alone.
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // The limit may end while the panel stands open.
    const timer = setInterval(() => setNow(Date.now()), CLOCK_MS)
    return () => clearInterval(timer)
  }, [])

  const hasFailed = limit.reason === 'failed'
  // Generating makes sense at once after a plain failure or with a changed AI; a limit that still
  // stands has to be waited out.
  const canGoOn = hasFailed || isOver
  // Where the cure is known, no picture has failed by itself.
  const cause = hasFailed && recoveryWay({ recovery }) ? reason : null
  const when = retryAfterLabel(limit.retryAfter, { now, locale: getFormattingLocale(), t })
  // A limit that named a time but has no label left for it is over. Where no time was named,
  // `when` is empty too, but nothing is known about the end, so this stays false.
  const isFree = Boolean(limit.retryAfter) && !when
  const waiting =
    limit.provider === 'api' && limit.kind === 'plan'
      ? 'Sobald dein Anbieter-Konto wieder Guthaben hat'
      : 'Das Limit setzt sich nach einiger Zeit zurück'
  // Counts the slides for the closing sentence: `missing: [2]` is one slide, whichever number it
  // has, and gets the singular.
  const missing = limit.missing?.length ?? 0
  const [shownCollections, setShownCollections] = useState(SHOWN_COLLECTIONS)
  // `filter` makes a new array, so sorting doesn't reorder the list held in state. Times are
  // compared as text, the latest first. While collections are still null this is undefined, which
  // shows neither buttons nor the note that there are none.
  const withPhotos = collections
    ?.filter(({ items }) => items.length > 0)
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))

  // The common path of all ways that bring photos. Errors from `work` and from the fill both end
  // in the banner, so `work` may simply throw.
  async function run(option: Option, work: () => Promise<FilledFrom>): Promise<void> {
    // Taken before anything is awaited: the fill goes to the brand that was active at the click,
    // even if another is opened during a long upload.
    const road = roadToBrand()
    // Begins before the upload and ends after the fill, so the page counts as working through both
    // steps.
    const end = beginPageWork()
    setRunning(option)
    setProblem('')
    try {
      const failure = 'Die Fotos konnten nicht eingesetzt werden.'
      // Takes `left` out, so that the rest can go into the body as it is.
      const { left, ...photos } = await work()
      const body = { draftId, jobId, ...photos }
      const { draft } = await apiRequest<{ draft: Draft }>('image-limit/fill', body, { ...road, failure })
      onFilled(draft)
      // The slideshow may open in place of this page.
      if (left) showToast({ tone: 'warn', message: left })
    } catch (error) {
      setProblem(t(messageOf(error)))
    } finally {
      // Runs after success and failure alike. Without it the page would stay held and the options
      // disabled.
      end()
      setRunning(null)
    }
  }
  // `run` calls this work before its first wait, so the brand that `uploadPhotos` looks up for
  // itself is the same one.
  const upload = (files: File[]) =>
    run('own', async () => {
      const photos = await uploadPhotos(files, {
        limit: MAX_PHOTOS,
        maxBytes: MAX_BYTES,
        refusal: 'Wähle PNG-, JPEG- oder WebP-Fotos bis 12 MB.',
      })
      // With nothing stored there is nothing to fill, so the reasons become the error. If some
      // photos were stored, the fill goes ahead and the missing ones are told afterwards in
      // `left`.
      if (photos.urls.length === 0) throw new Error(uploadProblem(photos, t))
      return { source: 'own', urls: photos.urls, left: uploadProblem(photos, t) }
    })
  // With a failure, a changed AI or an elapsed limit, the click retries right away. With a limit
  // that still stands, or without `onRetry`, it opens the note instead, which offers an attempt
  // all the same where `onRetry` exists.
  const later = () => {
    if ((canGoOn || isFree) && onRetry) onRetry()
    else setLaterOpen(true)
  }

  // The heading shows either the known cause or the general prompt; a reason that isn't used there
  // gets its own line below. The hint of the last option goes from the most certain to the least:
  // ready to generate, the time named, limit over, or a general sentence about waiting.
  return (
    <section className="image-limit">
      <h2 className="image-limit-title">
        {t(cause ?? imageLimitPrompt(limit))}{' '}
        <InfoTip
          id={hasFailed || limit.provider === 'api' ? 'settings.imageRoute' : 'settings.chatgptPlan'}
        />
      </h2>
      {reason && !cause && <p className="image-limit-note">{t(reason)}</p>}
      <RecoveryButton recovery={recovery} />
      <div className="image-limit-options" role="group" aria-label={t('Fehlende Bilder ersetzen')}>
        <OptionButton
          first
          label={t('Fotos der Vorlage')}
          hint={t('Sofort, passend zum Look')}
          photos={['mindful-1', 'travel-1', 'outdoor-1'].map(thumb)}
          busy={running === 'template'}
          disabled={running !== null}
          onClick={() => void run('template', async () => ({ source: 'template' }))}
        />
        {mayAsk('collections') && (
          <OptionButton
            label={t('Pinterest-Bilder')}
            hint={t('Suchen, auswählen, fertig')}
            photos={['travel-2', 'food-1', 'home-1', 'night-1'].map(thumb)}
            busy={running === 'pinterest'}
            disabled={running !== null}
            onClick={() => setPicking(true)}
          />
        )}
        <OptionButton
          label={t('Eigene Fotos')}
          hint={t('Hochladen oder aus deiner Sammlung')}
          icon={Upload}
          busy={running === 'own'}
          disabled={running !== null}
          expanded={ownOpen}
          onClick={() => setOwnOpen(!ownOpen)}
        />
        <OptionButton
          label={t(canGoOn ? 'Neu erzeugen' : 'Später erneut versuchen')}
          hint={
            canGoOn
              ? t('Nur die fehlenden Bilder, ca. 35 s')
              : when || t(isFree ? 'Das Limit ist wieder frei' : waiting)
          }
          icon={canGoOn ? RefreshCw : Clock}
          busy={false}
          disabled={running !== null}
          onClick={later}
        />
      </div>
      {ownOpen && (
        <div className="image-limit-own">
          <Button icon={Upload} disabled={running !== null} onClick={() => chooser.current?.click()}>
            {t('Fotos hochladen')}
          </Button>
          <PhotoInput ref={chooser} onFiles={(files) => void upload(files)} />
          {withPhotos?.slice(0, shownCollections).map(({ id, name, items }) => (
            <Button
              key={id}
              disabled={running !== null}
              onClick={() => void run('own', async () => ({ source: 'collection', collectionId: id }))}
            >
              {name} · {items.length}
            </Button>
          ))}
          {withPhotos && withPhotos.length > shownCollections && (
            <Button look="plain" onClick={() => setShownCollections(withPhotos.length)}>
              {t('Alle {count} zeigen', { count: withPhotos.length })}
            </Button>
          )}
          {withPhotos?.length === 0 && (
            <p className="image-limit-note">{t('Noch keine Sammlung mit Fotos.')}</p>
          )}
        </div>
      )}
      {laterOpen && (
        <p className="image-limit-note" role="status">
          {when
            ? t('Dein Entwurf ist gespeichert. {when} kannst du die fehlenden Bilder hier neu erstellen.', {
                when,
              })
            : t(
                'Dein Entwurf ist gespeichert. Komm später zurück und erstelle die fehlenden Bilder hier neu.',
              )}{' '}
          {onRetry && (
            <Button size="compact" disabled={running !== null} onClick={onRetry}>
              {t('Jetzt versuchen')}
            </Button>
          )}
        </p>
      )}
      {problem && <ErrorBanner title={problem} />}
      <p className="image-limit-note">
        {missing === 1
          ? t('Text und alle anderen Bilder sind gespeichert. 1 Slide braucht noch ein Foto.')
          : t('Text und fertige Bilder sind gespeichert. {count} Slides brauchen noch ein Foto.', {
              count: missing,
            })}
      </p>
      {picking && (
        <PinterestPicker
          // Another collection would bring its own photos, those that were never used before the pins.
          collections={[]}
          defaultName={t('Bild-Limit')}
          onClose={() => setPicking(false)}
          onImported={({ collection, failed }) => {
            setPicking(false)
            // The import changed the collections, so the list under own photos is read again. The
            // fill doesn't wait for it, as it needs just the id.
            void reload()
            void run('pinterest', async () => {
              // Pins that couldn't be loaded don't stop the fill. With two of five failed, the
              // slides draw on the collection and a warning names 2 afterwards.
              const left =
                failed.length > 0 ? t('{n} Bilder konnten nicht geladen werden.', { n: failed.length }) : ''
              return { source: 'collection', collectionId: collection.id, left }
            })
          }}
        />
      )}
    </section>
  )
}

/**
 * One tile of the panel. Its picture is a spinner while busy, else the mosaic of `photos`, else
 * the icon.
 */
function OptionButton({
  first = false,
  label,
  hint,
  photos,
  icon,
  busy,
  disabled,
  expanded,
  onClick,
}: {
  first?: boolean
  label: string
  hint: string
  photos?: readonly string[]
  icon?: IconNode
  busy: boolean
  disabled: boolean
  /**
   * Given for a tile that opens something below it. Left undefined, React omits `aria-expanded`,
   * so the other tiles aren't announced as collapsed.
   */
  expanded?: boolean
  onClick: () => void
}): JSX.Element {
  return (
    <button
      type="button"
      className={first ? 'image-limit-option image-limit-first' : 'image-limit-option'}
      aria-expanded={expanded}
      aria-busy={busy || undefined}
      disabled={disabled}
      onClick={onClick}
    >
      <span className="image-limit-picture" aria-hidden="true">
        {busy || !photos ? (
          <span className="picture-choice-mark">{busy ? <Spinner /> : icon && <Icon icon={icon} />}</span>
        ) : (
          <span className="picture-mosaic">
            {photos.map((photo) => (
              <img key={photo} src={photo} alt="" loading="lazy" />
            ))}
          </span>
        )}
      </span>
      <strong>{label}</strong>
      <small>{hint}</small>
    </button>
  )
}
