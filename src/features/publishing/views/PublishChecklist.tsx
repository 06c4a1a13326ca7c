import './PublishChecklist.css'
import { Circle, TriangleAlert } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import type { DesignBlocker } from '../../../models/publishing/design-blockers.ts'
import type { ChecklistItem, PublishFix } from '../publish-blockers.ts'

const fixLabels: Partial<Record<PublishFix['kind'], string>> = {
  'focus-title': 'Ergänzen',
  'open-caption': 'Ergänzen',
  connect: 'Verbinden',
  signin: 'Anmelden',
  'focus-channels': 'Auswählen',
  'focus-confirm': 'Bestätigen',
  'reload-status': 'Neu laden',
  deselect: 'Abwählen',
  'open-music': 'Ansehen',
  'open-film': 'Im Video-Studio ändern',
  edit: 'Bearbeiten',
  'leave-picture': 'Ohne neues Bild weiter',
  'open-slide': 'Zur Slide',
  'write-copy': 'Mit KI erstellen',
  'design-autofix': 'Automatisch beheben',
}

/** What is still missing, each with the button that settles it. */
export function PublishChecklist({
  items,
  onFix,
}: {
  items: readonly ChecklistItem[]
  onFix: (fix: PublishFix) => void
}): JSX.Element {
  const { t } = useLocale()
  const blockers = items.filter(({ tone }) => tone === 'blocker').length
  const isWaiting = items.some(({ tone }) => tone === 'waiting')
  const head =
    blockers === 1
      ? t('Noch 1 Punkt bis zum Veröffentlichen')
      : blockers > 1
        ? t('Noch {count} Punkte bis zum Veröffentlichen', { count: blockers })
        : isWaiting
          ? t('Gleich bereit')
          : t('Bereit zum Veröffentlichen')
  return (
    <section className="publish-checklist" aria-label={t('Vor dem Veröffentlichen')}>
      <p className="publish-checklist-head">
        {head}
        <InfoTip id="publish.checklist" placement="bottom" />
      </p>
      <ul>
        {items.map((item) => (
          <li
            key={item.id}
            data-tone={item.tone}
            data-passing={(item.tone === 'waiting' && !item.fix) || undefined}
          >
            <span className="publish-checklist-mark">
              {item.tone === 'waiting' ? (
                <Spinner size={16} />
              ) : (
                <Icon icon={item.tone === 'warning' ? TriangleAlert : Circle} size={16} />
              )}
            </span>
            <span className="publish-checklist-text">
              {t(item.label, item.values)}
              {'slides' in item && <DesignFindings item={item} />}
            </span>
            <Fixes item={item} onFix={onFix} />
          </li>
        ))}
      </ul>
    </section>
  )
}

function Fixes({ item, onFix }: { item: ChecklistItem; onFix: (fix: PublishFix) => void }) {
  const { t } = useLocale()
  const { fix } = item
  const secondary = 'secondary' in item ? item.secondary : null
  const ownLabel = 'fixLabel' in item ? item.fixLabel : undefined
  const label = fix && (ownLabel ?? fixLabels[fix.kind])
  return (
    <>
      {secondary && (
        <Button look="plain" size="compact" onClick={() => onFix(secondary)}>
          {t((secondary.kind !== 'open-slide' && fixLabels[secondary.kind]) || 'Ansehen')}
        </Button>
      )}
      {label && (
        <Button size="compact" onClick={() => onFix(fix)}>
          {t(label)}
        </Button>
      )}
    </>
  )
}

function DesignFindings({ item: { slides, issues } }: { item: DesignBlocker }) {
  const { t } = useLocale()
  const [number = 1] = slides
  const where =
    slides.length === 1 ? t('Slide {number}', { number }) : t('Slides {list}', { list: slides.join(', ') })
  const findings = [...new Set(issues.map(({ label, values }) => t(label, values as Record<string, string>)))]
  return <small>{[where, ...findings.slice(0, 2)].join(' · ')}</small>
}
