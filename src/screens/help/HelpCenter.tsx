import './HelpCenter.css'
import {
  ArrowLeft,
  ArrowRight,
  ArrowUpRight,
  Bot,
  Compass,
  Gauge,
  type IconNode,
  ImageOff,
  LifeBuoy,
  MessageCircle,
  Send,
  Share2,
  Sparkles,
} from 'lucide'
import { type JSX, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { routeOf } from '../../clients/page-history.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { HELP_EVENT, helpGuideFromHash, helpHash, openHelpGuide } from '../../kit/help-tips.ts'
import { Icon } from '../../kit/Icon.tsx'
import { PageHead } from '../../kit/PageHead.tsx'
import { SearchField } from '../../kit/SearchField.tsx'
import { guideById, HELP_GROUPS, HELP_GUIDES, type HelpGuide, searchGuides } from './guides.ts'

const GUIDE_ICONS: Readonly<Record<string, IconNode>> = {
  'first-slideshow': Sparkles,
  'viral-remix': Compass,
  automation: Bot,
  assistant: MessageCircle,
  channels: Share2,
  'publishing-status': Send,
  'image-limit': ImageOff,
  'chatgpt-usage': Gauge,
}

/** The guides. The address names the open one, so that tips and the history lead to it. */
export default function HelpCenter(): JSX.Element {
  const [selected, setSelected] = useState(() => helpGuideFromHash())
  useEffect(() => {
    const open = (event: Event) => setSelected((event as CustomEvent<{ guide: string | null }>).detail.guide)
    const follow = () => {
      if (routeOf(location.hash) === 'help') setSelected(helpGuideFromHash())
    }
    window.addEventListener(HELP_EVENT, open)
    window.addEventListener('hashchange', follow)
    return () => {
      window.removeEventListener(HELP_EVENT, open)
      window.removeEventListener('hashchange', follow)
    }
  }, [])

  const open = (guide: string | null) => {
    if (guide) return openHelpGuide(guide)
    setSelected(null)
    location.hash = helpHash()
  }
  return <Guides selected={selected} onOpen={open} />
}

interface GuidesProps {
  /** The guide that shows; all of them without one. */
  selected: string | null
  onOpen: (guide: string | null) => void
}

export function Guides({ selected, onOpen }: GuidesProps): JSX.Element {
  const [query, setQuery] = useState('')
  const guide = guideById(selected)
  return guide ? (
    <GuideDetail guide={guide} onOpen={onOpen} />
  ) : (
    <GuideList query={query} onQuery={setQuery} onOpen={onOpen} />
  )
}

interface GuideListProps extends Pick<GuidesProps, 'onOpen'> {
  query: string
  onQuery: (query: string) => void
}

function GuideList({ query, onQuery, onOpen }: GuideListProps): JSX.Element {
  const { t } = useLocale()
  const found = searchGuides(query, t)
  return (
    <div className="help-page">
      <PageHead
        title={t('Hilfe')}
        sub={t(
          'Kurze Anleitungen für die wichtigsten Abläufe – mit genau den Namen, die du in der App siehst.',
        )}
        actions={
          <SearchField
            className="help-search"
            label={t('Anleitungen durchsuchen')}
            placeholder={t('Suchen, z. B. Limit, Autopilot, Instagram')}
            value={query}
            onChange={onQuery}
          />
        }
      />
      {found.length === 0 && (
        <EmptyState
          role="status"
          art={null}
          title={t('Keine Anleitung gefunden')}
          text={t('Versuch ein anderes Wort.')}
        />
      )}
      {HELP_GROUPS.map(({ id, label }) => {
        const guides = found.filter(({ group }) => group === id)
        return (
          guides.length > 0 && (
            <section key={id} className="help-group">
              <h2>{t(label)}</h2>
              {guides.map((guide) => (
                <GuideCard key={guide.id} guide={guide} onOpen={onOpen} />
              ))}
            </section>
          )
        )
      })}
    </div>
  )
}

interface GuideProps extends Pick<GuidesProps, 'onOpen'> {
  guide: HelpGuide
}

function GuideCard({ guide, onOpen }: GuideProps): JSX.Element {
  const { t } = useLocale()
  const { id, title, summary, steps, minutes } = guide
  return (
    <button type="button" className="help-row" onClick={() => onOpen(id)}>
      <Icon icon={GUIDE_ICONS[id] ?? LifeBuoy} size={18} />
      <span>
        <strong>{t(title)}</strong>
        <span>{t(summary)}</span>
      </span>
      <small>{t('{count} Schritte · {minutes} Min.', { count: steps.length, minutes })}</small>
    </button>
  )
}

function GuideDetail({ guide, onOpen }: GuideProps): JSX.Element {
  const { t } = useLocale()
  const { id, group, title, summary, steps, tips, links = [] } = guide
  const head = useRef<HTMLHeadingElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each guide is read from its title
  useEffect(() => head.current?.focus(), [id])
  const related = HELP_GUIDES.filter((other) => other.group === group && other.id !== id)
  return (
    <article className="help-guide" aria-labelledby="help-guide-title">
      <Button look="plain" icon={ArrowLeft} className="help-back" onClick={() => onOpen(null)}>
        {t('Alle Anleitungen')}
      </Button>
      <header>
        <h1 ref={head} id="help-guide-title" tabIndex={-1}>
          {t(title)}
        </h1>
        <p>{t(summary)}</p>
      </header>
      <ol className="help-steps">
        {steps.map((step) => (
          <li key={step.title}>
            <strong>{t(step.title)}</strong>
            <p>{t(step.text)}</p>
          </li>
        ))}
      </ol>
      {tips.length > 0 && (
        <section className="help-tips" aria-labelledby="help-guide-tips">
          <h2 id="help-guide-tips">{t('Gut zu wissen')}</h2>
          <ul>
            {tips.map((tip) => (
              <li key={tip}>{t(tip)}</li>
            ))}
          </ul>
        </section>
      )}
      <div className="help-more">
        {links.map(({ label, href }) => (
          <Button
            key={href}
            trailing={ArrowUpRight}
            onClick={() => window.open(href, '_blank', 'noopener,noreferrer')}
          >
            {t(label)}
          </Button>
        ))}
        {related.map((other) => (
          <Button key={other.id} trailing={ArrowRight} onClick={() => onOpen(other.id)}>
            {t(other.title)}
          </Button>
        ))}
      </div>
    </article>
  )
}
