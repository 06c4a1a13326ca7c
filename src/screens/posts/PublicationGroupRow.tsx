/*
 * Draws one post of the library as a list item and offers the steps that can be taken on it. The
 * row gets a group of send attempts, derives one overall status from the latest attempt set
 * against the earlier ones, and merges the channel rows of all attempts into three fixed channel
 * cells. The trash object comes from the library and is shared by its rows, so selection, pending
 * state and errors are common to them; local state covers just the unfolded history and the
 * question before trashing. The buttons have two sets, one for the trash view and one for the
 * active view.
 */
import { ArrowUpRight, ChevronDown, Ellipsis, SquarePen, Trash2 } from 'lucide'
import { type JSX, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { DraftOpening, OpenPublication } from '../../features/frame/screen-props.ts'
import {
  livePostAddress,
  plannedFor,
  type ResultRow,
  resultRows,
} from '../../features/publications/channel-rows.ts'
import { PostStepButtons } from '../../features/publications/PostStepButtons.tsx'
import { stepLabel } from '../../features/publications/step-labels.ts'
import type { PublicationResult } from '../../features/results/results-format.ts'
import { Button } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import type { TextValues } from '../../locales/translate.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { displayDate } from '../../models/drafts/draft-presentation.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { postSteps } from '../../models/publishing/post-steps.ts'
import { publicationDisplayMedia } from '../../models/publishing/publication-groups.ts'
import { publicationStatus, troubledChannels } from '../../models/status/publication-status.ts'
import { needsAttention } from '../../models/status/status-states.ts'
import { PublicationResultNumbers } from './PublicationResultNumbers.tsx'
import type { SentGroup } from './PublishedLibrary.tsx'
import { isActiveAttempt, type useLibraryTrash } from './use-library-trash.ts'

/**
 * title already carries its fallback text, and trash is the one object created by the library, not
 * a state of this row.
 */
interface PublicationGroupRowProps {
  group: SentGroup
  title: string
  /**
   * Undefined when the post has no draft or its draft is in the trash; the cover then has no
   * artwork to fall back on.
   */
  draft: DraftCard | undefined
  /** What the latest attempt that became posts achieved. */
  results: readonly PublicationResult[]
  trash: ReturnType<typeof useLibraryTrash>
  inTrash: boolean
  onResult: OpenPublication
  /**
   * Left out together with the draft. The menu then has no entry for opening it, and the step
   * buttons get no way to renew.
   */
  onDraft?: (opening?: DraftOpening) => void
}

/**
 * The planned time wins over anything recorded. Without one, the first filled value of startedAt,
 * createdAt and updatedAt is shown, so an attempt that never started still has a date.
 */
const timeOf = (attempt: ListedPublication, t: ReturnType<typeof useLocale>['t']) =>
  plannedFor(attempt, t) || displayDate(attempt.startedAt || attempt.createdAt || attempt.updatedAt)

/**
 * Typed as unknown so that includes accepts any state, even the undefined of a row without status,
 * which simply does not match.
 */
const OUT_OR_READY: readonly unknown[] = ['succeeded', 'running', 'uncertain', 'waiting']

/** The channels of the latest attempt, and those on which an earlier one may be live, or to which it has yet to go. */
function latestRows(latest: ListedPublication, others: readonly ListedPublication[]): ResultRow[] {
  // The field is cleared on a copy, because the attempt itself is shared with the group and is
  // still used elsewhere in the row.
  const rowsOf = (attempt: ListedPublication) => resultRows({ ...attempt, republishAvailableChannels: null })
  // For these two attempt states all channel rows are kept, whatever the state of the single row.
  // For other attempts just the rows with a state in OUT_OR_READY pass.
  const isOpen = ({ status }: ListedPublication) => status === 'scheduled' || status === 'youtube-only'
  const further = others.flatMap((attempt) =>
    rowsOf(attempt).filter(({ status }) => OUT_OR_READY.includes(status?.state) || isOpen(attempt)),
  )
  // The order matters: the cells take the first row found for their channel. If the latest attempt
  // failed on TikTok and an earlier one succeeded there, the cell shows the failure; a channel
  // found just in the earlier attempt still gets its state.
  return [...rowsOf(latest), ...further]
}

/** One post with the state of each channel; earlier attempts fold out. */
export function PublicationGroupRow(props: PublicationGroupRowProps): JSX.Element {
  const { group, title, draft, results, trash, inTrash, onResult } = props
  const { t } = useLocale()
  const { latest, latestState, occurrences, reviewOccurrences } = group
  const [open, setOpen] = useState(false)
  const { images, slideCount } = publicationDisplayMedia(group)
  // Compared by identity, so latest has to be the very object from occurrences. A copy would leave
  // the latest attempt among its own predecessors.
  const others = occurrences.filter((attempt) => attempt !== latest)
  // Read with the earlier attempts in view, unlike the entries of the unfolded history, which
  // judge each attempt alone.
  const told = publicationStatus(latest, others)
  const { status } = told
  // The latest attempt explains itself in the line above, so it is taken out of the count when it
  // is in review. With three attempts in review, the latest among them, the note speaks of 2; with
  // the latest as the only one it is 0 and the note stays away.
  const earlier = reviewOccurrences.length - (latestState.group === 'review' ? 1 : 0)
  // Active attempts cannot be ticked, so a post with nothing but active attempts has an empty list
  // and a disabled checkbox.
  const removable = occurrences.filter((attempt) => !isActiveAttempt(attempt)).map(({ id }) => id)
  // The length check is needed because every is true for an empty list, which would show a post
  // without removable attempts as selected. A partly selected post counts as not selected.
  const isSelected = removable.length > 0 && removable.every((id) => trash.selected.includes(id))
  const rows = latestRows(latest, others)
  // Undefined when the group has no images; the draft's artwork then takes its place, or the cover
  // stays empty.
  const [cover] = images
  // Stays falsy unless the latest attempt is in review and its status gives a reason or detail,
  // and then the whole paragraph is dropped.
  const why = latestState.group === 'review' && (status.reason || status.detail)
  return (
    <li className="sent-row">
      <div className="sent-main">
        {inTrash && (
          <Checkbox
            checked={isSelected}
            disabled={trash.pending || removable.length === 0}
            label={`${isSelected ? t('Auswahl aufheben') : t('Auswählen')}: ${title}`}
            onChange={(on) => {
              // The post's own ids are taken out first in both cases, so ticking a partly selected
              // post adds no duplicates. With a and x selected and a and b removable, ticking
              // gives x, a, b and unticking gives x. The name hides the outer others, which holds
              // attempts, not ids.
              const others = trash.selected.filter((id) => !removable.includes(id))
              trash.select(on ? [...others, ...removable] : others)
            }}
          />
        )}
        <span className="sent-cover">
          {cover ? (
            <ThumbnailImage src={cover} sizes="40px" alt={t('Vorschau: {title}', { title })} />
          ) : (
            draft && <DraftArtwork draft={draft} />
          )}
        </span>
        <div className="sent-text">
          <h3>
            <button type="button" title={t('Veröffentlichung öffnen')} onClick={() => onResult(latest.id)}>
              {title}
            </button>
          </h3>
          {why && (
            <p>{[troubledChannels(told), t(why, status.values as TextValues)].filter(Boolean).join(': ')}</p>
          )}
          <p>
            {timeOf(latest, t)} ·{' '}
            {slideCount > 0 ? t('{count} Slides', { count: slideCount }) : t('Veröffentlichung')}
            {occurrences.length > 1 && (
              <button
                type="button"
                className="sent-unfold"
                aria-expanded={open}
                onClick={() => setOpen(!open)}
              >
                {occurrences.length} {t('Versuche')} <Icon icon={ChevronDown} size={12} />
              </button>
            )}
          </p>
          {earlier > 0 && !inTrash && (
            <p className="sent-earlier">
              {earlier === 1
                ? t('Ein früherer Versuch muss geprüft werden')
                : t('{v0} frühere Versuche müssen geprüft werden', { v0: earlier })}
            </p>
          )}
          {!inTrash && <PublicationResultNumbers results={results} />}
        </div>
        <ul className="sent-channels" aria-label={t('Kanalstatus')}>
          {['tiktok', 'instagram', 'youtube'].map((channel) => (
            <ChannelCell key={channel} channel={channel} row={rows.find((row) => row.channel === channel)} />
          ))}
        </ul>
        <span className="sent-whole">
          <StatusChip status={status} />
        </span>
        <Actions {...props} />
      </div>
      {open && (
        <ol className="sent-attempts" aria-label={t('Verlauf dieses Beitrags')}>
          {occurrences.map((attempt, index) => (
            <li key={attempt.id}>
              <span>
                {index === 0 ? t('Letzter Versuch') : t('Versuch {v0}', { v0: occurrences.length - index })}
              </span>
              <span>{timeOf(attempt, t)}</span>
              <StatusChip size="sm" status={publicationStatus(attempt).status} />
              <Button look="plain" size="compact" onClick={() => onResult(attempt.id)}>
                {t('Details')}
              </Button>
            </li>
          ))}
        </ol>
      )}
    </li>
  )
}

/**
 * A channel without a row, or with a row that has no status, reads as not chosen. The label on the
 * list item repeats the state in words for screen readers.
 */
function ChannelCell({ channel, row }: { channel: string; row: ResultRow | undefined }) {
  const { t } = useLocale()
  // Any id other than the first two becomes YouTube, which holds as long as the row passes just
  // its three fixed channels.
  const name = { tiktok: 'TikTok', instagram: 'Instagram' }[channel] ?? 'YouTube'
  const status = row?.status
  // An empty address means there is no link to draw.
  const address = row ? livePostAddress(row) : ''
  return (
    <li
      aria-label={`${name}: ${status ? t(status.label, status.values as TextValues) : t('Nicht ausgewählt')}`}
    >
      <ChannelLogo id={channel} small />
      {status ? <StatusChip size="sm" status={status} hidePlatform /> : <span>{t('Nicht ausgewählt')}</span>}
      {address && (
        <a
          href={address}
          target="_blank"
          rel="noreferrer"
          aria-label={t('{v0}-Beitrag öffnen', { v0: name })}
        >
          <Icon icon={ArrowUpRight} size={14} />
        </a>
      )}
    </li>
  )
}

/**
 * Both hooks run before the early return for the trash, since React needs the same hooks in the
 * same order when inTrash changes.
 */
function Actions({ group, title, trash, inTrash, onResult, onDraft }: PublicationGroupRowProps) {
  const { t } = useLocale()
  const [asks, setAsks] = useState(false)
  const { latest, latestState, occurrences } = group
  // Restoring, trashing and purging from the row act on all attempts of the group, whereas the
  // checkbox covers the inactive ones.
  const ids = occurrences.map(({ id }) => id)
  if (inTrash) {
    // Purging is blocked only when no attempt is inactive; one finished attempt is enough to
    // enable the button.
    const allActive = occurrences.every(isActiveAttempt)
    return (
      <div className="sent-actions">
        <Button size="compact" disabled={trash.pending} onClick={() => trash.change(ids, false)}>
          {t('Wiederherstellen')}
        </Button>
        {trash.canPurge && (
          <Button
            look="danger"
            size="compact"
            disabled={trash.pending || allActive}
            title={allActive ? t('Eine laufende Veröffentlichung kann nicht gelöscht werden.') : undefined}
            onClick={() => trash.askPurge(ids, [group], () => title)}
          >
            {t('Endgültig entfernen')}
          </Button>
        )}
      </div>
    )
  }
  // Either the group's own sorting or the latest attempt's status read alone is enough to ask for
  // the user.
  const needsYou = latestState.group === 'review' || needsAttention(publicationStatus(latest).status)
  // The first step decides which button stands out. An empty list falls back to trash, which
  // matches none of the cases below and leaves the plain details button.
  const [first = 'trash'] = postSteps(latest)
  // These steps can be done from the row itself. Reconnecting counts among them except on a phone.
  const actsHere =
    needsYou && (first === 'plan' || first === 'renew' || (first === 'reconnect' && !runsOnPhone()))
  // The single button then opens the result page under the name of the step. Since actsHere
  // already takes reconnect elsewhere, that step gets here just on a phone.
  const opensPage = needsYou && !actsHere && ['look', 'continue', 'reconnect'].includes(first)
  // One attempt that may not be trashed holds back the whole post, because the move covers all
  // ids. The first such attempt also picks the hint: a scheduled one asks to lift the date, any
  // other is reported as running.
  const held = occurrences.find((post) => !postSteps(post).includes('trash'))
  return (
    <div className="sent-actions">
      {actsHere && (
        <PostStepButtons
          post={latest}
          most={1}
          size="compact"
          quiet
          onOpen={onResult}
          onRenew={
            onDraft &&
            (({ slotAt, channels, renews }) => onDraft({ publish: true, planAt: slotAt, channels, renews }))
          }
        />
      )}
      <Button
        look={needsYou && !actsHere ? 'neutral' : 'plain'}
        size="compact"
        onClick={() => onResult(latest.id)}
      >
        {t(opensPage ? stepLabel(first, latest) : 'Details')}
      </Button>
      <MenuButton
        label={t('Weitere Aktionen für {name}', { name: title })}
        items={[
          onDraft && { label: t('Entwurf öffnen'), icon: SquarePen, onSelect: () => onDraft() },
          {
            label: t('In den Papierkorb'),
            icon: Trash2,
            danger: true,
            disabled: held !== undefined,
            hint:
              held &&
              t(
                held.status === 'scheduled'
                  ? 'Hebe zuerst den Termin auf.'
                  : 'Eine laufende Veröffentlichung kann nicht gelöscht werden.',
              ),
            // Nothing moves yet; the change is made when the dialog is confirmed.
            onSelect: () => setAsks(true),
          },
        ]}
      >
        <Icon icon={Ellipsis} size={16} />
      </MenuButton>
      {asks && (
        <ConfirmDialog
          title={t('In den Papierkorb verschieben?')}
          summary={t('„{title}“ in den Papierkorb verschieben', { title })}
          confirmLabel={t('In den Papierkorb')}
          busyLabel={t('Wird verschoben …')}
          busy={trash.pending}
          error={trash.error}
          onCancel={() => {
            // Cancelling is the one place that closes the question. Confirming leaves it open, so
            // the dialog can show the pending state and an error for as long as the row is drawn.
            setAsks(false)
            // The next post is asked about without the refusal of this one.
            trash.keep()
          }}
          onConfirm={() => trash.change(ids, true)}
        >
          <strong>{title}</strong>
          <br />
          {t('Verschiebt den Eintrag nur in Radarez. Plattformen und Nachweise bleiben, wie sie sind.')}
        </ConfirmDialog>
      )}
    </div>
  )
}
