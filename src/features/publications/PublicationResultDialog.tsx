/*
 * Finds one publication in the stored history and shows it as a result card, either in a modal or
 * as a page of its own. The current id starts from the prop and moves on when posting again yields
 * a new attempt, which is then reported to the owner. What is shown normally comes from the
 * history list; while a channel is being resumed, the newer answer for the same id takes its
 * place. The draft belonging to the publication decides whether the card offers editing or
 * restoring.
 */
import './PublicationResultDialog.css'
import { ArrowLeft } from 'lucide'
import { type JSX, useEffect, useEffectEvent, useState } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import {
  invalidatePublicationHistory,
  usePublicationHistory,
} from '../../clients/publication-history-client.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import type { DraftOpener } from '../frame/screen-props.ts'
import { PublicationResultCard } from './PublicationResultCard.tsx'
import { type NotResumed, useResume } from './use-resume.ts'

interface PublicationResultDialogProps {
  publicationId: string
  onClose: () => void
  /** Another attempt shows here now: ways back lead to that one. */
  onAttempt?: (publicationId: string) => void
  /** A page of its own, with a way back. */
  fullPage?: boolean
  /** Those in the trash, too. */
  drafts?: readonly DraftCard[]
  onDraft?: DraftOpener
  /** Takes a draft out of the trash. */
  onRestore?: (draft: DraftCard) => Promise<unknown>
}

/** What became of one publication. It follows the stored state, and a new attempt that is started here. */
export default function PublicationResultDialog({
  publicationId,
  onClose,
  onAttempt,
  fullPage = false,
  drafts = [],
  onDraft,
  onRestore,
}: PublicationResultDialogProps): JSX.Element {
  const { t } = useLocale()
  const workspaceId = activeWorkspaceId()
  const { publications, ready, error, refresh } = usePublicationHistory({ workspaceId })
  const [currentId, setCurrentId] = useState(publicationId)
  // A new id from the owner replaces an attempt that was started here.
  useEffect(() => setCurrentId(publicationId), [publicationId])
  // Reads the latest prop and callback without making them dependencies of the effect below. If
  // the owner moves from A to B, that effect does not run while the current id is still A, so A is
  // not reported back. Once the id is B, it equals the prop and nothing is reported.
  const tellOfAttempt = useEffectEvent((id: string) => {
    if (id !== publicationId) onAttempt?.(id)
  })
  useEffect(() => tellOfAttempt(currentId), [currentId])
  /** Known before the list says so: what a continued channel answered. */
  const [newest, setNewest] = useState<ListedPublication | null>(null)
  const [notResumed, setNotResumed] = useState<NotResumed>()
  const { resuming, resume } = useResume({ show: setNewest, fail: setNotResumed })
  const isStarting = resuming.includes(currentId)

  const isSending = publications.some(({ status }) => status === 'publishing')
  // The clearing sits in the cleanup, so it happens when sending goes from true to false, or on
  // unmounting. A failure that comes up while nothing is being sent therefore stays visible until
  // a later sending ends.
  useEffect(() => {
    // Once that one has ended, it keeps no other waiting.
    if (isSending) return () => setNotResumed(undefined)
  }, [isSending])

  const listed = publications.find(({ id }) => id === currentId)
  // The direct answer counts only during the start and only for this id. Afterwards the list
  // decides again, so an old answer cannot hide newer stored state.
  const shown = (isStarting && newest?.id === currentId ? newest : listed) ?? null
  /** Asked for once more: a post that was just made may not be listed yet. */
  const [goneId, setGoneId] = useState('')
  const isMissing = ready && !shown
  // The flag drops an answer that arrives after the id has changed or the view has closed. Keeping
  // the id instead of a boolean means that a post found gone says nothing about the next one
  // shown.
  useEffect(() => {
    if (!isMissing) return
    let isCurrent = true
    refresh()
      .then((list) => isCurrent && !list.some(({ id }) => id === currentId) && setGoneId(currentId))
      // The list asks again by itself, and says so.
      .catch(() => {})
    return () => {
      isCurrent = false
    }
  }, [isMissing, currentId, refresh])
  // The lookup includes the trash, and the next line leaves out trashed drafts. The card can thus
  // be offered editing or restoring, but not both.
  const stored = drafts.find(({ id }) => id === shown?.draftId)
  const draft = stored?.trashedAt ? undefined : stored
  const message = isStarting ? 'Konten werden geprüft, dann wird gesendet …' : ''
  // Stays empty while a post is shown or the answer is still open; without a post, that is when
  // the skeleton appears. A post confirmed as gone takes precedence over a connection error.
  const state = shown
    ? ''
    : ready && goneId === currentId
      ? 'Diesen Beitrag gibt es nicht mehr.'
      : error
        ? 'Verbindung unterbrochen. Dein gespeicherter Status lädt gleich automatisch neu.'
        : ''

  async function restore(draft: DraftCard): Promise<void> {
    // The history is invalidated only after the restore has succeeded; a rejected restore skips
    // that step.
    await onRestore?.(draft)
    // The post can be sent again.
    invalidatePublicationHistory(workspaceId)
  }

  async function checkAccount(channel: string, profileId: string): Promise<void> {
    const desktop = desktopBridge()
    if (profileId && desktop?.openAccountProfile) {
      // The stored target is spread first, so the channel, profile and workspace given here
      // override fields of the same name. A missing target adds nothing. Without a profile id or
      // that bridge method, the account is opened by channel alone, and without a bridge nothing
      // happens.
      const target = shown?.accountTargets?.[channel]
      await desktop.openAccountProfile({ ...target, platform: channel, profileId, workspaceId })
    } else await desktop?.openAccount?.(channel)
  }

  // Built once for both frames, so the modal and the page differ only in their surroundings and in
  // the heading level of the card.
  const content = (
    <>
      {shown ? (
        <PublicationResultCard
          job={shown}
          isPage={fullPage}
          isStarting={isStarting}
          onCheckAccount={checkAccount}
          onEdit={draft && onDraft ? () => onDraft(draft) : undefined}
          onRestoreDraft={stored?.trashedAt && onRestore ? () => void restore(stored) : undefined}
          onRenew={
            draft && onDraft
              ? ({ slotAt, channels, renews }) =>
                  onDraft(draft, { publish: true, planAt: slotAt, channels, renews })
              : undefined
          }
          notResumed={notResumed?.of === currentId ? notResumed : undefined}
          onResumeChannel={isStarting ? undefined : (channel) => void resume(shown, channel)}
          onRepublishResult={({ id }) => {
            // An answer without an id leaves the present attempt on screen. A new id that is not
            // listed yet counts as missing, which triggers the refresh above.
            if (id) setCurrentId(id)
          }}
        />
      ) : (
        !state && (
          <div role="status" aria-label={t('Ergebnisse werden geladen …')}>
            <Skeleton className="result-loading" />
          </div>
        )
      )}
      {(message || state) && (
        <p className="result-message" role="status">
          {t(message || state)}
        </p>
      )}
    </>
  )
  if (!fullPage) {
    return (
      <Modal
        title={t('Veröffentlichung')}
        className="w720"
        onClose={onClose}
        actions={<Button onClick={onClose}>{t('Schließen')}</Button>}
      >
        {content}
      </Modal>
    )
  }
  return (
    <div className="result-page">
      <nav aria-label={t('Pfad')}>
        <Button look="plain" icon={ArrowLeft} onClick={onClose}>
          {t('Beiträge')}
        </Button>
      </nav>
      {content}
    </div>
  )
}
