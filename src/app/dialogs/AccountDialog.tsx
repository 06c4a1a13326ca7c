import './AccountDialog.css'
import { ChevronRight, ImageOff } from 'lucide'
import { useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { OutsideLink } from '../../kit/TextLink.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { compactNumber, formatShortDateTime, percentText } from '../../models/core/display-values.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { previewFiles } from '../../models/references/reference-media.ts'
import { type AccountVerdict, verdict } from '../../models/research/account-verdict.ts'
import { useAppState } from '../controller/app-store.ts'
import type { AppController, AppDialog } from '../controller/app-types.ts'
import { useBrandPart } from '../controller/use-brand-part.ts'

const VERDICTS: Readonly<Record<AccountVerdict['status'], string>> = {
  passed: 'Passt',
  near: 'Fast passend',
  failed: 'Passt nicht',
  unknown: 'Noch offen',
}

interface AccountDialogProps {
  app: AppController
  dialog: Extract<AppDialog, { kind: 'account' }>
}

const numberOf = (value: unknown) => (typeof value === 'number' ? value : null)

/** A creator whose posts were captured. */
export function AccountDialog({ app, dialog }: AccountDialogProps) {
  const { t } = useLocale()
  const { account } = dialog
  const filters = useAppState(app, (state) => state.filters)
  const posts = (useBrandPart(app, 'posts') ?? []).filter(({ handle }) => handle === account.handle)
  const [tab, setTab] = useState(dialog.tab)
  const rating = verdict(account, filters)
  const filter = { ...rating, label: t(rating.label), reason: t(rating.reason) }
  const { closeDialog, inspectPost } = app.commands
  const share = numberOf(account.slideshowShare)
  const address = textForm(account.sourceUrl)
  const { source, observedAt, windowDays } = account
  return (
    <Modal
      title={`@${textForm(account.handle)}`}
      wide
      onClose={closeDialog}
      actions={
        <>
          {/^https:\/\//.test(address) && <OutsideLink href={address}>{t('Profil auf TikTok')}</OutsideLink>}
          <Button look="primary" onClick={closeDialog}>
            {t('Schließen')}
          </Button>
        </>
      }
    >
      <div className="account-summary">
        <dl>
          <div>
            <dt>{t('Follower')}</dt>
            <dd>{compactNumber(numberOf(account.followers))}</dd>
          </div>
          <div>
            <dt>{t('Slideshow-Anteil')}</dt>
            <dd>{percentText(share)}</dd>
          </div>
          <div>
            <dt>{t('Aufrufe')}</dt>
            <dd>{compactNumber(numberOf(account.views))}</dd>
          </div>
        </dl>
        <Chip>
          {t(VERDICTS[rating.status])}
          {rating.status === 'near' && ` · ${percentText(rating.margin)}`}
        </Chip>
      </div>
      {source !== 'demo' && (
        <p className="account-source">
          {t('Quelle: {source} · erfasst {date} · {range}', {
            source: textForm(source) || '—',
            date: formatShortDateTime(textForm(observedAt)),
            range: periodName(windowDays, t),
          })}
        </p>
      )}
      <Segmented
        label={t('Ansicht')}
        options={[
          { value: 'posts', label: t('Beiträge') },
          { value: 'details', label: t('Messdetails') },
        ]}
        value={tab}
        onChange={setTab}
      />
      {tab === 'details' ? (
        <pre className="account-details">
          {JSON.stringify({ source, observedAt, windowDays, filter }, null, 2)}
        </pre>
      ) : posts.length === 0 ? (
        <p className="account-source">{t('Noch keine Beiträge für dieses Konto gespeichert.')}</p>
      ) : (
        <ul className="account-posts">
          {posts.map((post) => (
            <li key={textForm(post.id)}>
              <CreatorPost post={post} onInspect={() => void inspectPost(post as ReferencePost)} />
            </li>
          ))}
        </ul>
      )}
    </Modal>
  )
}

function periodName(days: unknown, t: ReturnType<typeof useLocale>['t']): string {
  if (typeof days !== 'number') return t('Zeitraum unbekannt')
  return days === 0 ? t('Stichprobe geladener Beiträge') : t('{n} Tage', { n: days })
}

function CreatorPost({ post, onInspect }: { post: JsonRecord; onInspect: () => void }) {
  const { t } = useLocale()
  const [failed, setFailed] = useState('')
  const preview = previewFiles(post)[0]?.url
  return (
    <button type="button" onClick={onInspect}>
      {preview && failed !== preview ? (
        <ThumbnailImage src={preview} sizes="96px" onError={() => setFailed(preview)} />
      ) : (
        <span className="account-no-picture" role="img" aria-label={t('Keine Vorschau gespeichert')}>
          <Icon icon={ImageOff} />
        </span>
      )}
      <span className="account-post-text">
        <span>{textForm(post.caption) || textForm(post.id)}</span>
        <small>{t(textForm(post.format) || 'Format unbekannt')}</small>
      </span>
      {compactNumber(numberOf(post.views))}
      <Icon icon={ChevronRight} />
    </button>
  )
}
