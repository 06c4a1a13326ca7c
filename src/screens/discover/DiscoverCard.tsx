/*
 * Draws one slideshow of the results as a card: its pictures, origin, title, analysis tags, facts
 * and the button for an own version. The components here hold no state; what they show comes in by
 * props, and clicks go back out through callbacks. Pictures, title and the more-actions menu share
 * one inspect handler, so they open the same post. The facts row gets the whole props object and
 * formats counts with the metric function that was handed in, keeping unknown ones apart from a
 * true zero.
 */
import './DiscoverCard.css'
import { Bookmark, GalleryVerticalEnd, Heart, Play } from 'lucide'
import type { JSX, ReactNode } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { iconPicture } from '../../kit/icon-picture.ts'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { unlessDoubled } from '../../kit/unless-doubled.ts'
import type { TextValues } from '../../locales/translate.ts'
import { textForm } from '../../models/core/text.ts'
import { conceptLabel, isConcept } from '../../models/discover/concept-types.ts'
import type { DiscoveryPost } from '../../models/discover/discovery-answer.ts'
import { slidePreviews } from '../../models/references/reference-media.ts'
import type { StatusRecord, StatusState } from '../../models/status/status-types.ts'
import { analysisTags } from './card-facts.ts'
import { MoreActionsMenu } from './MoreActionsMenu.tsx'
import { MissingPicture, SlideCarousel } from './SlideCarousel.tsx'
import type { SecondMetric } from './view-state.ts'

/**
 * Short words for the chip, by state. The record's own label, with its values filled in, moves to
 * the chip's tooltip, and it steps in as the chip's text if a state has no entry here. The Record
 * type makes the compiler ask for an entry when StatusState gains a member.
 */
const CREATION_STATUS_LABELS: Readonly<Record<StatusState, string>> = {
  succeeded: 'Entwurf fertig',
  running: 'Wird erstellt',
  waiting: 'Wartet',
  'needs-you': 'Braucht dich',
  failed: 'Fehlgeschlagen',
  cancelled: 'Gestoppt',
  uncertain: 'Bitte prüfen',
}

/**
 * Built once when the module loads and shared by all cards; Fact uses them as CSS background
 * images.
 */
const PICTURES = {
  slides: iconPicture(GalleryVerticalEnd),
  views: iconPicture(Play),
  likes: iconPicture(Heart),
  saves: iconPicture(Bookmark),
}

export interface DiscoverCardProps {
  post: DiscoveryPost
  title: string
  concept: string
  /** Null while a count is unknown. */
  views: number | null
  saves: number | null
  likes: number | null
  /** 0 when unknown. */
  slides: number
  /**
   * Gates both the carousel and the adapt button. Without it, the card shows a placeholder that
   * still opens the post.
   */
  hasPreview: boolean
  saved: boolean
  /** Found by the search that runs or has just run, and by none before it. */
  isNew: boolean
  /**
   * Anything but 'likes', undefined included, shows the saves.
   */
  secondMetric?: SecondMetric
  /** Of the own version that is made from this post. */
  remixStatus: StatusRecord | null
  metric: (value: number | null) => string
  priority?: boolean
  menu?: ReactNode
  onInspect: (post: DiscoveryPost) => void
  onAdapt: (post: DiscoveryPost) => void
  onToggleSave: () => void
}

/** A slideshow that works out there, and the way to a version of one's own. */
export function DiscoverCard(props: DiscoverCardProps): JSX.Element {
  const { post, title, concept, hasPreview, saved, remixStatus, priority, menu } = props
  const { t } = useLocale()
  const inspect = () => props.onInspect(post)
  // An empty list picks the placeholder button, so a post that is flagged as having a preview but
  // yields no slides doesn't end in an empty carousel.
  const previews = hasPreview ? slidePreviews(post) : []
  const tags = analysisTags(post)
  const handle = textForm(post.handle).replace(/^@/, '')
  // Only work under way counts. After 'failed', 'cancelled' or 'succeeded', the button offers an
  // own version again, as long as there is a preview.
  const isMade = remixStatus?.state === 'running' || remixStatus?.state === 'waiting'
  return (
    <article className="discover-card" data-concept={concept || undefined}>
      <div className="discover-card-media">
        {previews.length > 0 ? (
          <SlideCarousel slides={previews} title={title} onOpen={inspect} priority={priority} />
        ) : (
          <button
            type="button"
            className="carousel-open"
            aria-label={t('Slideshow ansehen: {title}', { title })}
            onClick={inspect}
          >
            <MissingPicture title={t('Vorschau noch nicht geladen')} />
          </button>
        )}
        <span className="discover-card-save" data-saved={saved || undefined}>
          <IconButton
            icon={Bookmark}
            onPicture
            size="compact"
            iconSize={16}
            label={t(saved ? 'Aus Merkliste entfernen' : 'Merken')}
            aria-pressed={saved}
            onClick={unlessDoubled(props.onToggleSave)}
          />
        </span>
      </div>
      <p className="discover-card-origin">
        {concept && (
          <span className="discover-card-concept">
            <i style={{ background: `var(--concept-${isConcept(concept) ? concept : 'other'})` }} />
            {t(conceptLabel(concept))}
          </span>
        )}
        {handle && <span className="discover-card-handle">@{handle}</span>}
      </p>
      <button type="button" className="discover-card-title" title={title} onClick={inspect}>
        <span>{title}</span>
      </button>
      {tags.length > 0 && (
        <p className="discover-card-tags" title={t('Aus der Analyse')}>
          {tags.map((tag) => t(tag)).join(' · ')}
        </p>
      )}
      <Facts {...props} />
      {remixStatus?.state && (
        <StatusChip
          size="sm"
          status={{ ...remixStatus, label: CREATION_STATUS_LABELS[remixStatus.state] ?? remixStatus.label }}
          title={t(remixStatus.label, remixStatus.values as TextValues)}
        />
      )}
      <footer>
        <Button
          size="compact"
          busy={isMade}
          disabled={!hasPreview}
          title={t(hasPreview ? 'Eigene Version mit gleicher Struktur erstellen' : 'Originalvorschau fehlt')}
          onClick={() => props.onAdapt(post)}
        >
          {t(isMade ? 'Wird erstellt' : hasPreview ? 'Eigene Version' : 'Vorschau fehlt')}
        </Button>
        <MoreActionsMenu post={post} menu={menu} onInspect={inspect} />
      </footer>
    </article>
  )
}

/**
 * Views keep their place even when unknown, shown as a dash, while the slide count goes at 0 and
 * the second metric goes at null. With views null, likes 0 and secondMetric 'likes', the row gives
 * '—' and the formatted 0.
 */
function Facts({ isNew, slides, views, saves, likes, secondMetric, metric }: DiscoverCardProps): JSX.Element {
  const { t } = useLocale()
  const second =
    secondMetric === 'likes'
      ? { picture: PICTURES.likes, name: 'Likes', value: likes }
      : { picture: PICTURES.saves, name: 'Speicherungen', value: saves }
  return (
    <p className="discover-card-facts">
      {isNew && <strong>{t('Neu')}</strong>}
      {slides > 0 && (
        <Fact picture={PICTURES.slides} name={t('Slides')} title={t('{count} Slides', { count: slides })}>
          {slides}
        </Fact>
      )}
      <Fact picture={PICTURES.views} name={t('Aufrufe')}>
        {views === null ? '—' : metric(views)}
      </Fact>
      {second.value !== null && (
        <Fact picture={second.picture} name={t(second.name)}>
          {metric(second.value)}
        </Fact>
      )}
    </p>
  )
}

/**
 * A background picture says nothing to a screen reader, so role img with a label made of value and
 * name, such as '11 Slides', speaks for it. The tooltip falls back to the name when no title is
 * given.
 */
function Fact({
  picture,
  name,
  title = name,
  children,
}: {
  picture: string
  name: string
  title?: string
  children: string | number
}): JSX.Element {
  return (
    <span
      className="discover-fact"
      role="img"
      aria-label={`${children} ${name}`}
      title={title}
      style={{ backgroundImage: picture }}
    >
      {children}
    </span>
  )
}
