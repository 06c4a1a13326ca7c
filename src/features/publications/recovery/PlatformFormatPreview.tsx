import './PlatformFormatPreview.css'
import { type JSX, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Segmented } from '../../../kit/Segmented.tsx'
import { platformName } from '../../../models/publishing/channel-capabilities.ts'
import type { ListedPreview, ListedPublication } from '../../../models/publishing/listed-publication.ts'

const TABS = ['tiktok', 'instagram', 'youtube']

function previewsOf(job: ListedPublication): Record<string, ListedPreview> {
  const { images = [], platformPreviews = {}, youtube } = job
  const portrait = { width: 1080, height: 1920, images }
  const isReel = (job.instagramMediaType ?? job.channels?.instagram?.mediaType) === 'reel'
  return {
    tiktok: portrait,
    instagram: { ...portrait, height: isReel ? 1920 : 1350 },
    ...(platformPreviews as Record<string, ListedPreview>),
    ...(youtube && { youtube: portrait }),
  }
}

/** The pictures exactly as they were approved, in each platform's format. */
export function PlatformFormatPreview({ job }: { job: ListedPublication }): JSX.Element | null {
  const { t } = useLocale()
  const [chosen, setChosen] = useState('tiktok')
  const previews = previewsOf(job)
  const tabs = TABS.filter((id) => (id === 'youtube' ? previews.youtube : job.channels?.[id]))
  const shown = tabs.includes(chosen) ? chosen : tabs[0]
  if (!shown) return null
  const { width = 1080, height = 1920, images = [] } = previews[shown] ?? {}
  const instagram = previews.instagram?.height === 1920 ? t('Reel · 9:16') : `${t('Karussell')} · 4:5`
  const name = platformName(shown)
  return (
    <section className="format-preview" aria-label={t('Plattformformate')}>
      <Segmented
        compact
        onPanel
        label={t('Plattformvorschau wählen')}
        value={shown}
        options={tabs.map((id) => ({
          value: id,
          label: `${platformName(id)} · ${id === 'instagram' ? instagram : '9:16'}`,
        }))}
        onChange={setChosen}
      />
      <p>
        {name} · {width} × {height} {t('Pixel')} · {t('{count} Slides', { count: images.length })}.{' '}
        {shown === 'youtube'
          ? t('Gespeicherte Bilder des Videos.')
          : t('Gespeicherte Bilder dieser Veröffentlichung.')}
      </p>
      <ul>
        {images.map((image, index) => (
          <li key={image}>
            <a
              href={image}
              target="_blank"
              rel="noreferrer"
              aria-label={t('{label}-Freigabevorschau Slide {index}', { label: name, index: index + 1 })}
            >
              <img
                src={image}
                alt={`${name}: Slide ${index + 1}`}
                loading={index === 0 ? 'eager' : 'lazy'}
                decoding="async"
                style={{ aspectRatio: `${width} / ${height}` }}
              />
            </a>
          </li>
        ))}
      </ul>
    </section>
  )
}
