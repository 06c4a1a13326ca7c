import './StarterTemplateGrid.css'
import { Check } from 'lucide'
import { useState } from 'react'
import { aiBilling, useAiSetup } from '../../clients/ai-setup.ts'
import { askOnce } from '../../clients/ask-once.ts'
import { isWrittenOn } from '../../clients/draft-reads.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Pills } from '../../kit/Pills.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useIsShown } from '../../kit/use-problem.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { normalizeContentLanguage, shownLanguageName } from '../../models/language/content-language.ts'
import { type StarterCard, starterCatalog } from '../../models/starter/starter-gallery.ts'
import { STARTER_NICHES, type StarterNicheId } from '../../models/starter/starter-niches.ts'
import { StarterCover } from './StarterCover.tsx'

const NOT_OPENED = 'Die Vorlage konnte nicht geöffnet werden.'

interface StarterTemplateGridProps {
  /** The language of the slideshows to be made. */
  contentLanguage: string
  /** Stands in the templates' texts. */
  brand?: string
  /** So many cards show before the rest is asked for. */
  limit?: number
  /** Small cards in one row, for a page that is about something else. */
  compact?: boolean
  /** Receives the new slideshow. */
  onOpen?: (draft: Draft) => void
  /** Given where a template is only chosen: nothing is made of it then. */
  onSelect?: (card: StarterCard) => void
  /** Ids of the chosen templates. */
  selected?: readonly string[]
}

/** The built-in templates. A click makes one into a slideshow of the brand. */
export function StarterTemplateGrid({
  contentLanguage,
  brand = '',
  limit = Number.POSITIVE_INFINITY,
  compact = false,
  onOpen,
  onSelect,
  selected = [],
}: StarterTemplateGridProps) {
  const { t, locale } = useLocale()
  const [niche, setNiche] = useState<StarterNicheId | 'all'>('all')
  const [expanded, setExpanded] = useState(false)
  const [opening, setOpening] = useState('')
  const [failure, setFailure] = useState<{ card: StarterCard; message: string } | null>(null)

  const cards = starterCatalog({ contentLanguage, uiLanguage: locale, brand })
  const inNiche = niche === 'all' ? cards : cards.filter((card) => card.niche === niche)
  const shown = niche === 'all' && !expanded ? inNiche.slice(0, limit) : inNiche
  const niches = Object.entries(STARTER_NICHES)
    .filter(([id]) => cards.some((card) => card.niche === id))
    .map(([id, label]) => ({ value: id as StarterNicheId, label: label[locale] }))

  const isShown = useIsShown()

  async function open(card: StarterCard): Promise<void> {
    if (opening) return
    setOpening(card.id)
    setFailure(null)
    try {
      const request = { id: card.id, language: contentLanguage }
      const draft = await askOnce<Draft>('starter-templates/use', request, {
        failure: NOT_OPENED,
        mostTries: 1,
        isUsed: isWrittenOn,
      })
      // Whoever went elsewhere finds it among the drafts.
      if (isShown.current) onOpen?.(draft)
    } catch (error) {
      setFailure({ card, message: (error instanceof Error && error.message) || NOT_OPENED })
    } finally {
      setOpening('')
    }
  }

  return (
    <section className="starter-templates" aria-labelledby="starter-templates-title">
      <header className="starter-templates-head">
        <h2 id="starter-templates-title">{t('Startvorlagen')}</h2>
        <OpeningNote contentLanguage={contentLanguage} />
        <Pills
          quiet
          label={t('Themen')}
          options={[{ value: 'all', label: t('Alle') }, ...niches]}
          value={niche}
          onChange={setNiche}
        />
      </header>
      {failure && (
        <ErrorBanner
          className="banner-in-sight"
          title={t(failure.message)}
          action={
            <Button size="compact" onClick={() => void open(failure.card)}>
              {t('Erneut versuchen')}
            </Button>
          }
        >
          {t('Deine Entwürfe sind sicher.')}
        </ErrorBanner>
      )}
      <ul
        className={compact ? 'starter-templates-grid starter-templates-compact' : 'starter-templates-grid'}
        aria-busy={opening !== ''}
      >
        {shown.map((card) => (
          <li key={card.id}>
            <DeckCard
              picture={<StarterCover card={card} language={contentLanguage} />}
              corner={<CardMark opening={opening === card.id} selected={selected.includes(card.id)} />}
              title={card.title}
              openLabel={onSelect ? undefined : t('{title} öffnen', { title: card.title })}
              selected={onSelect && selected.includes(card.id)}
              meta={t('{niche} · {count} Slides', { niche: card.nicheLabel, count: card.slideCount })}
              onOpen={() => (onSelect ? onSelect(card) : void open(card))}
            />
          </li>
        ))}
      </ul>
      {shown.length < inNiche.length && (
        <Button className="starter-templates-more" onClick={() => setExpanded(true)}>
          {t('Alle {count} zeigen', { count: inNiche.length })}
        </Button>
      )}
    </section>
  )
}

function CardMark({ opening, selected }: { opening: boolean; selected: boolean }) {
  const { t } = useLocale()
  if (!opening && !selected) return null
  return (
    <span className="starter-templates-mark on-picture">
      {opening ? <Spinner label={t('Wird geladen …')} /> : <Icon icon={Check} />}
    </span>
  )
}

/** What opening a template costs: nothing, unless its texts have to be translated. */
function OpeningNote({ contentLanguage }: { contentLanguage: string }) {
  const { t, locale } = useLocale()
  const setup = useAiSetup()
  const code = normalizeContentLanguage(contentLanguage)
  const note =
    !code || code === 'de' || code === 'en'
      ? t('Sofort bearbeitbar')
      : t(
          aiBilling(setup) === 'subscription'
            ? 'Wird beim Öffnen auf {language} übersetzt · 1 KI-Anfrage über dein ChatGPT-Abo'
            : 'Wird beim Öffnen auf {language} übersetzt · 1 Textaufruf über deinen API-Key',
          { language: shownLanguageName(code, locale) },
        )
  return <p className="starter-templates-note">{note}</p>
}
