import { X } from 'lucide'
import { useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { LibraryRepair, LostThing } from '../../clients/state-reader.ts'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { IconButton } from '../../kit/IconButton.tsx'

const SEEN = 'radarez:library-repair-seen'

const LOST_BESIDE_SLIDESHOWS: readonly [LostThing, string][] = [
  ['publications', 'Veröffentlichungen'],
  ['pictures', 'Bilder'],
  ['automations', 'Automationen'],
  ['settings', 'Einstellungen'],
  ['other', 'Sonstiges'],
]

/** Tells once what became of a library that was damaged, is gone, or may be a copy. */
export default function RepairNotice({ repair }: { repair: LibraryRepair }) {
  const { t } = useLocale()
  const [seen, setSeen] = useState(() => readSeen())
  if (seen === repair.id) return null
  const { damage, isOlderCopy, begunAt } = repair
  const close = () => {
    setSeen(repair.id)
    try {
      localStorage.setItem(SEEN, repair.id)
    } catch {
      // It then shows again.
    }
  }
  return (
    <ErrorBanner
      tone="warning"
      className="app-error"
      title={t(
        begunAt
          ? 'Deine Bibliothek war nicht an ihrem Platz.'
          : damage
            ? 'Deine Bibliothek war beschädigt und wurde gerettet.'
            : 'Vielleicht ist das nicht der neueste Stand deiner Bibliothek.',
      )}
      action={<IconButton icon={X} label={t('Hinweis schließen')} onClick={close} />}
    >
      {isOlderCopy &&
        t(
          'Geplantes und Automationen warten im Plan auf dich. Prüfe zuerst, was schon rausgegangen ist, und ob Radarez noch auf einem anderen Computer postet.',
        )}{' '}
      {damage && <Losses {...damage} />}
      {begunAt &&
        t(
          'Radarez hat eine leere begonnen. Hast du eine Sicherung, beende Radarez und lege sie an diese Stelle: {file}',
          { file: begunAt },
        )}
    </ErrorBanner>
  )
}

function Losses({ lost, kept: file, isCut }: NonNullable<LibraryRepair['damage']>) {
  const { t } = useLocale()
  const count = lost.drafts ?? 0
  const things = LOST_BESIDE_SLIDESHOWS.flatMap(([thing, name]) =>
    lost[thing] ? `${t(name)} (${lost[thing]})` : [],
  )
  return (
    <>
      {isCut
        ? t(
            'Der Datei fehlt ein Teil, und damit vielleicht auch Slideshows. Hast du eine vollständige Kopie, beende Radarez und ersetze damit library.sqlite im Datenordner.',
          )
        : count > 0
          ? t('{count} Slideshows waren nicht mehr lesbar, alle anderen sind da.', { count })
          : t('Alle Slideshows sind da.')}{' '}
      {things.length > 0 && !isCut && `${t('Es fehlen: {things}.', { things: things.join(', ') })} `}
      {t('Die beschädigte Datei liegt noch im Datenordner: {file}', { file })}
    </>
  )
}

function readSeen(): string | null {
  try {
    return localStorage.getItem(SEEN)
  } catch {
    return null
  }
}
