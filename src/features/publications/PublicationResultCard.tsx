/*
 * Shows one publication attempt as a card: a verdict with counts at the top, a row for each
 * channel, then the follow-up actions and a fold-out with technical details. The job is turned
 * into rows once, and the same rows feed the head, the list, the button for posting again and the
 * details, so these parts agree with each other. The steps derived from the job decide which
 * buttons for the whole post appear, and whether they stand above or below the rows. The card
 * stores nothing about the publication and hands actions to its callbacks; only the note beside
 * the copy button is local state.
 */
import './PublicationResultCard.css'
import {
  ChevronRight,
  CircleCheck,
  CircleQuestionMark,
  CircleSlash,
  Clock,
  Hand,
  type IconNode,
} from 'lucide'
import { type JSX, type ReactNode, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { copyText } from '../../kit/copy-text.ts'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { getFormattingLocale } from '../../locales/translate.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { postSteps } from '../../models/publishing/post-steps.ts'
import { publicationDiagnostics } from '../../models/publishing/publication-diagnostics.ts'
import { publicationHistoryState } from '../../models/publishing/publication-history.ts'
import { ChannelResultRow, needsLook } from './ChannelResultRow.tsx'
import { plannedFor, type ResultRow, resultCounts, resultRows, resultSummary } from './channel-rows.ts'
import { PostAgain } from './PostAgain.tsx'
import { CHANNEL_STEPS, PostStepButtons, type PostStepButtonsProps } from './PostStepButtons.tsx'

export interface PublicationResultCardProps {
  job: ListedPublication
  /** Its verdict is the title of a page. */
  isPage?: boolean
  onDetails?: () => void
  onBack?: () => void
  /** The dialog around it has the buttons for the whole post. */
  inDialog?: boolean
  /** Opens the account a channel was posted with. What comes of it stands below the button. */
  onCheckAccount?: (channel: string, profileId: string) => Promise<unknown>
  /** Opens the draft. */
  onEdit?: () => void
  /** Takes the draft out of the trash. */
  onRestoreDraft?: () => void
  /** Opens the draft to be published in its present version. */
  onRenew?: PostStepButtonsProps['onRenew']
  /** Its accounts are being checked, and then it goes out: nothing else may begin with it. */
  isStarting?: boolean
  /** Sends to a channel that was never sent to. */
  onResumeChannel?: (channel: string) => void
  /** The channel on which that failed last, and why. */
  notResumed?: { channel: string; why: string }
  /**
   * Receives the publication that came out of posting again, so that the owner can switch to it.
   */
  onRepublishResult?: (publication: ListedPublication) => void
}

/** One attempt: what is live, what is unclear, and the safe next step for each channel. */
export function PublicationResultCard(props: PublicationResultCardProps): JSX.Element {
  const { job, onDetails, onBack, onRestoreDraft, onRepublishResult, isStarting = false } = props
  // Editing is withheld during a start. The row list passes this value after spreading the props,
  // and that order matters: the other way round, the original callback would win and rows could
  // still open the draft.
  const onEdit = isStarting ? undefined : props.onEdit
  const { t } = useLocale()
  const rows = resultRows(job)
  // The first row that needs a look is the only one marked as next. The mark compares object
  // identity, so it has to come from this same array and not from a second call to resultRows.
  const next = rows.find(needsLook)
  // Becomes false inside a dialog or during a start, and React then renders nothing in either of
  // the two places below. The sentence about stopping on the Mac appears only on a phone, and only
  // when stopping is the first step.
  const postButtons = !props.inDialog && !isStarting && (
    <div className="result-steps">
      <PostStepButtons post={job} onRenew={props.onRenew} />
      {runsOnPhone() && postSteps(job)[0] === 'stop' && <p>{t('Stoppen geht in Radarez auf deinem Mac.')}</p>}
    </div>
  )
  // What resolves it comes first.
  const isForChannels = next !== undefined && CHANNEL_STEPS.includes(postSteps(job)[0])
  // The key makes React build the card's contents anew when another attempt is shown. Without it,
  // an opened details section and its copy note would carry over from the previous attempt.
  return (
    <article className="result-card" key={job.id}>
      <Head job={job} rows={rows} heading={props.isPage ? 'h1' : 'h2'} />
      {!isForChannels && postButtons}
      <ul className="result-rows">
        {rows.map((row) => (
          <ChannelResultRow key={row.channel} row={row} isNext={row === next} {...props} onEdit={onEdit} />
        ))}
      </ul>
      {isForChannels && postButtons}
      <footer className="result-foot">
        {postSteps(job).includes('again') && (
          <PostAgain
            job={job}
            rows={rows}
            disabled={isStarting}
            lacksDraft={props.isPage && !props.onEdit && !onRestoreDraft}
            onResult={onRepublishResult}
          />
        )}
        {onEdit && (
          <Button look="plain" onClick={onEdit}>
            {t('Entwurf öffnen')}
          </Button>
        )}
        {onRestoreDraft && (
          <Button look="plain" onClick={onRestoreDraft}>
            {t('Entwurf wiederherstellen')}
          </Button>
        )}
        <Details job={job} rows={rows} />
      </footer>
      {(onDetails || onBack) && (
        <div className="result-foot">
          {onDetails && <Button onClick={onDetails}>{t('Details ansehen')}</Button>}
          {onBack && <Button onClick={onBack}>{t('Zurück zum aktuellen Entwurf')}</Button>}
        </div>
      )}
    </article>
  )
}

/**
 * Looked up by the tone of the history state. The keys are plain strings, so the type checker does
 * not report a tone that has no entry; Head falls back to the question mark for it.
 */
const verdictIcons: Readonly<Record<string, IconNode>> = {
  confirmed: CircleCheck,
  progress: Clock,
  waiting: Clock,
  review: CircleQuestionMark,
  stopped: Hand,
  history: CircleSlash,
}

/**
 * An empty TikTok title falls through to the general one. The result can be an empty string, so a
 * caller that needs visible text adds its own fallback, as Head does.
 */
export const titleOfPublication = ({ tiktokTitle, title }: ListedPublication): string =>
  tiktokTitle || title || ''

/**
 * Uses the locale of the formatter settings and the time zone of the device. The h23 cycle comes
 * after the style so that it holds for each caller: five past midnight reads 00:05, not 24:05 or
 * 12:05. A string that is no valid date makes format throw, so callers check for a missing time
 * first.
 */
const formatTime = (time: string, style: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat(getFormattingLocale(), { ...style, hourCycle: 'h23' }).format(new Date(time))

function Head({
  job,
  rows,
  heading: Heading,
}: {
  job: ListedPublication
  rows: readonly ResultRow[]
  heading: 'h1' | 'h2'
}) {
  const { t } = useLocale()
  const { images = [], imageHashes = [] } = job
  // An attempt that has not started is dated by its creation.
  const sentAt = job.startedAt ?? job.createdAt
  const { label, tone } = publicationHistoryState(job)
  const summary = resultSummary(job, rows)
  const { live, toCheck, failed, withPlatform } = resultCounts(rows)
  // Hashes count when no images are there: 0 images and 5 hashes still give 5 slides, though
  // without a cover picture.
  const slides = images.length || imageHashes.length
  // True only when no channel counts as current and at least one row is historical. With no rows
  // at all, the facts say instead that no channels are stored.
  const isEarlier =
    summary.current.length === 0 && rows.some(({ projection }) => projection.kind === 'historical')
  // Entries without a value are filtered out before joining, so no stray separator appears. A
  // planned time takes precedence over the sent time. With 3 current channels and 2 confirmed, the
  // last fact reads as 2 of 3.
  const facts = [
    slides > 0 && t('{count} Slides', { count: slides }),
    plannedFor(job, t) || (sentAt && formatTime(sentAt, { dateStyle: 'medium', timeStyle: 'short' })),
    isEarlier
      ? t('Frühere Veröffentlichung')
      : summary.current.length > 0
        ? t('{v0} von {v1} Kanälen bestätigt', { v0: summary.confirmed, v1: summary.current.length })
        : t('Keine Kanäle gespeichert'),
  ]
  // Drives both the list of current activity and the spinner. The spinner also needs the progress
  // tone; with that tone and no active row, the clock icon stands there.
  const underWay = rows.filter(({ projection }) => projection.active)
  const [cover] = images
  return (
    <header className="result-head">
      <DeckCard
        single={slides < 2}
        picture={cover && <ThumbnailImage src={cover} sizes="72px" alt={t('Gespeicherte erste Slide')} />}
      />
      <div className="result-verdict">
        <p>{titleOfPublication(job) || t('Gespeicherter Beitrag')}</p>
        <Heading data-tone={tone}>
          {tone === 'progress' && underWay.length > 0 ? (
            <Spinner size={24} />
          ) : (
            <Icon icon={verdictIcons[tone] ?? CircleQuestionMark} size={24} />
          )}
          {t(label)}
        </Heading>
        <p role="status">
          {facts.filter(Boolean).join(' · ')}
          {underWay.length > 0 && (
            <span className="result-current">
              {t('Aktuell:')}{' '}
              {underWay.map(({ name, projection }) => `${name}: ${t(projection.status)}`).join(' · ')}
            </span>
          )}
        </p>
        {job.hasEarlierTexts && <p>{t('Diesem Beitrag fehlt deine letzte Textänderung.')}</p>}
      </div>
      {live + toCheck + failed > 0 && (
        <dl className="result-counts">
          <Count value={live}>{t('live')}</Count>
          <Count value={toCheck}>
            {t('zu prüfen')} {withPlatform > 0 && <InfoTip id="publish.statusTiles" />}
          </Count>
          <Count value={failed}>{t('fehlgeschlagen')}</Count>
        </dl>
      )}
    </header>
  )
}

function Count({ value, children }: { value: number; children: ReactNode }) {
  // Zero sets the attribute, and other values give undefined so that it is left out. A plain false
  // would be written as the text "false", and a style rule testing for the attribute's presence
  // would still match.
  return (
    <div data-none={value === 0 || undefined}>
      <dt>{children}</dt>
      <dd>{value}</dd>
    </div>
  )
}

function Details({ job, rows }: { job: ListedPublication; rows: readonly ResultRow[] }) {
  const { t } = useLocale()
  // Holds the untranslated text and is translated on rendering, so it follows a change of
  // language.
  const [note, setNote] = useState('Ohne Zugangsdaten, Bilder oder Beitragstexte.')
  const { captions = {}, createdAt, youtubeMusic, music, error } = job
  // Only one text is shown: the TikTok caption, then the Instagram one, then the caption of the
  // job. Empty strings are skipped, too.
  const caption = captions.tiktok || captions.instagram || job.caption
  // The label stored on the job itself wins, then YouTube music, then the other music entry, each
  // with its label before its title.
  const track =
    job.youtubeMusicLabel || youtubeMusic?.label || youtubeMusic?.title || music?.label || music?.title
  // Channels that were not selected are left out. For the others, a phase replaces the status and
  // an error follows it: phase "upload" with error "timeout" reads "upload · timeout".
  const taken = rows.filter(({ state }) => state.status !== 'not-selected')
  async function copy(): Promise<void> {
    // The result of copying decides the note, so a refused clipboard points the reader to the
    // details on screen.
    const copied = await copyText(publicationDiagnostics(job))
    setNote(copied ? 'Diagnose kopiert.' : 'Kopieren nicht möglich. Nutze die angezeigten Details.')
  }
  return (
    <details className="result-details">
      <summary>
        <Icon icon={ChevronRight} size={14} />
        {t('Beschreibung & technische Details')}
      </summary>
      <div>
        <p className="result-diagnostics">
          <Button size="compact" onClick={() => void copy()}>
            {t('Diagnose kopieren')}
          </Button>
          <span role="status">{t(note)}</span>
        </p>
        {caption && <p className="result-caption">{caption}</p>}
        {createdAt && (
          <p>
            {t('Erstellt am')} {formatTime(createdAt, { dateStyle: 'full', timeStyle: 'medium' })}
          </p>
        )}
        {track && (
          <p>
            {t('Musik:')} {track}
          </p>
        )}
        <p>
          {t('Versuch-ID:')} {job.id}
        </p>
        {error && <p>{t(error)}</p>}
        {taken.map(({ channel, name, state }) => (
          <p key={channel}>
            {name}:{' '}
            {[state.phase || state.status, state.error]
              .filter((text) => text)
              .map((text) => t(text ?? ''))
              .join(' · ')}
            {state.updatedAt &&
              ` · ${formatTime(state.updatedAt, { dateStyle: 'short', timeStyle: 'medium' })}`}
          </p>
        ))}
      </div>
    </details>
  )
}
