import { Ellipsis, ExternalLink, Eye } from 'lucide'
import { type JSX, type ReactNode, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Popover } from '../../kit/floating/Popover.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { textForm } from '../../models/core/text.ts'
import { discoveryMatchEvidence, type MatchEvidence } from '../../models/discover/discover-filters.ts'
import type { DiscoveryPost } from '../../models/discover/discovery-answer.ts'

/** What else can be done with a found post. */
export function MoreActionsMenu({
  post,
  menu,
  onInspect,
}: {
  post: DiscoveryPost
  /** Stands above the actions. */
  menu?: ReactNode
  onInspect: () => void
}): JSX.Element {
  const { t } = useLocale()
  const button = useRef<HTMLButtonElement>(null)
  /** Hundreds of cards have a menu; hardly any is ever opened. */
  const [state, setState] = useState<'unused' | 'open' | 'closed'>('unused')
  const open = state === 'open'
  const close = () => setState('closed')
  const address = textForm(post.url)
  return (
    <>
      <IconButton
        ref={button}
        size="compact"
        icon={Ellipsis}
        label={t('Weitere Aktionen')}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setState(open ? 'closed' : 'open')}
      />
      {state !== 'unused' && (
        <Popover
          open={open}
          anchor={button}
          side="top"
          align="end"
          width={260}
          label={t('Weitere Aktionen')}
          className="card-menu"
          exclusive
          onClose={close}
        >
          {menu}
          <button
            type="button"
            className="menu-item"
            onClick={() => {
              close()
              onInspect()
            }}
          >
            <Icon icon={Eye} />
            {t('Ansehen')}
          </button>
          {/^https:\/\//.test(address) && (
            <a className="menu-item" href={address} target="_blank" rel="noreferrer" onClick={close}>
              <Icon icon={ExternalLink} />
              {t('Auf TikTok öffnen')}
            </a>
          )}
        </Popover>
      )}
    </>
  )
}

const verdicts: Readonly<Record<MatchEvidence['kind'], string>> = {
  all: 'Keine Themenbegrenzung',
  related: 'Ähnliches Thema zugelassen',
  'topic-family': 'Passender Themenbegriff erkannt',
  'all-concepts': 'Gesuchte Begriffe erkannt',
  none: 'Kein Bezug zum Thema gefunden',
}

/** Why a search found a post. Its texts are only read when somebody asks. */
export function MatchReason({
  post,
  query,
  includeRelated,
}: {
  post: DiscoveryPost
  query: string
  includeRelated: boolean
}): JSX.Element | null {
  const { t } = useLocale()
  const [open, setOpen] = useState(false)
  if (!query.trim()) return null
  return (
    <details className="match-reason" onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>{t('Warum dieser Treffer?')}</summary>
      {open && <Reason evidence={discoveryMatchEvidence(post, query, { includeRelated })} />}
    </details>
  )
}

function Reason({ evidence: { query, kind, terms, sources } }: { evidence: MatchEvidence }): JSX.Element {
  const { t } = useLocale()
  return (
    <div>
      <p>
        {t('Für „')}
        {query}“
      </p>
      <strong>{t(verdicts[kind])}</strong>
      {terms.length > 0 && <p>{terms.join(' · ')}</p>}
      {sources.map(({ label, excerpt }) => (
        <figure key={excerpt}>
          <figcaption>{t(label)}</figcaption>
          <blockquote>{excerpt}</blockquote>
        </figure>
      ))}
      <small>
        {t(
          'Abgleich mit gespeichertem Text und Hashtags. Bilder wurden dafür nicht neu analysiert. Aufrufe zählen separat.',
        )}
      </small>
    </div>
  )
}
