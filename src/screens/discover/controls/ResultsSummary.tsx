import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { LinkButton } from '../../../kit/TextLink.tsx'
import { getFormattingLocale } from '../../../locales/translate.ts'
import { textForm } from '../../../models/core/text.ts'
import type { DiscoveryAnswer } from '../../../models/discover/discovery-answer.ts'
import { type ResultsSource, searchDateLabel } from '../results-source.ts'
import type { DiscoverPage } from '../use-discover-view.ts'
import { canSearchPlatform, type Research } from '../use-research.ts'

interface SummaryProps {
  page: DiscoverPage
  research: Research
  answer: DiscoveryAnswer | null
  source: ResultsSource
}

/** How many slideshows there are, what they are about, and how old the search is. */
export function ResultsSummary(props: SummaryProps): JSX.Element {
  const { answer, research, source } = props
  const { t } = useLocale()
  const query = research.appliedQuery.trim()
  // The one post of a link is told of before it has pictures.
  const count = (source === 'link' ? answer?.counts.found : answer?.total) ?? 0
  // While a search runs or waits, the field and its progress name the topic.
  const isNamed = query !== '' && !research.researching
  const subject: Partial<Record<ResultsSource, string>> = {
    bookmarks: t('gemerkte Slideshows', { count }),
    all: t('Slideshows aus allen Themen', { count }),
    link: t('Slideshow aus deinem Link'),
  }
  const found = isNamed
    ? t('Slideshows für „{query}“', { query, count })
    : t('Slideshows gefunden', { count })
  // What is still being read has no number to show.
  const isCounted = (source !== 'link' && !research.task.active) || count > 0
  return (
    <p className="discover-summary" aria-live="polite">
      {answer && (
        <>
          {isCounted && (
            <>
              <strong>{count}</strong> {subject[source] ?? found}
            </>
          )}
          <Age {...props} />
        </>
      )}
    </p>
  )
}

function Age({ page, research, answer, source }: SummaryProps): JSX.Element | null {
  const { t } = useLocale()
  const locale = getFormattingLocale()
  const { earlierTab, job } = research
  if (source === 'running') return null
  if (source === 'fresh') {
    const at = earlierTab ? earlierTab.at : Date.parse(textForm(job?.updatedAt || job?.createdAt))
    const date = at > 0 ? searchDateLabel(at, { locale, t }) : ''
    return <span>{date ? t('Neue Suche · {date}', { date }) : t('Neue Suche')}</span>
  }
  if (source === 'link') {
    return (
      <span>
        {t('Gelesener Link')}{' '}
        <LinkButton onClick={() => page.change({ linkFocus: '' })}>{t('Alle Slideshows zeigen')}</LinkButton>
      </span>
    )
  }
  if (source !== 'saved' || !answer || (answer.items.length === 0 && !answer.counts.matches)) return null
  const newest = Math.max(...answer.items.map(({ observedAt }) => Date.parse(textForm(observedAt)) || 0))
  const date = newest > 0 ? searchDateLabel(newest, { locale, t, absolute: true }) : ''
  return (
    <span title={t('Suchen findet neue Slideshows auf TikTok.')}>
      {date ? t('Gespeicherte Ergebnisse vom {date}', { date }) : t('Gespeicherte Ergebnisse')}{' '}
      {canSearchPlatform(page.state, research) && (
        <LinkButton onClick={() => void research.start(research.appliedQuery)}>{t('Neu suchen')}</LinkButton>
      )}
    </span>
  )
}
