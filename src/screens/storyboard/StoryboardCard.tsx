/*
 * Draws one editable slide of a storyboard: its picture, role, two lines of text and image idea,
 * with a menu to rewrite, reorder or remove it. The card's content stays with the parent: the
 * fields report a partial change through `onChange`, and moves are reported as gaps between cards,
 * whether they come from the menu or the keyboard. Dragging reports just its start and end here;
 * the list works out where the card lands. `ImageIdea` keeps one piece of local state, whether its
 * text is being edited.
 */
import { ArrowDown, ArrowUp, Ellipsis, Image, Sparkles, Tag, Trash, TriangleAlert } from 'lucide'
import { type JSX, type KeyboardEvent, type ReactNode, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import {
  IMAGE_IDEA_LENGTH,
  MIN_CARDS,
  type PublicCard,
  STORYBOARD_ROLES,
  type StoryboardRole,
} from '../../models/storyboard/storyboard-cards.ts'

/**
 * German source texts, which pass through `t` before they are shown.
 */
const ROLE_LABELS: Readonly<Record<StoryboardRole, string>> = {
  hook: 'Hook',
  body: 'Inhalt',
  cta: 'Abschluss',
}

interface StoryboardCardProps {
  card: PublicCard
  index: number
  total: number
  picture: ReactNode
  /** It is written anew. */
  busy: boolean
  /** Something else is: nothing can be written anew now. */
  locked: boolean
  /** Its words can only be read and copied. */
  readOnly: boolean
  /**
   * The side of this card on which a dragged card would land, if any.
   */
  drop: 'before' | 'after' | undefined
  dragged: boolean
  onChange: (change: Partial<PublicCard>) => void
  onRewrite: () => void
  /** Into the gap before the card with that index. */
  onMove: (slot: number) => void
  onRemove: () => void
  onSelect: () => void
  onDrag: (dragged: boolean) => void
}

/** One slide of the plan. Everything on it is edited in place. */
export function StoryboardCard({
  card,
  index,
  total,
  picture,
  busy,
  locked,
  readOnly,
  drop,
  dragged,
  onChange,
  onRewrite,
  onMove,
  onRemove,
  onSelect,
  onDrag,
}: StoryboardCardProps): JSX.Element {
  const { t } = useLocale()
  const n = index + 1
  // A role without a label of its own is shown as body.
  const role = t(ROLE_LABELS[card.role] ?? ROLE_LABELS.body)
  const keyPressed = (event: KeyboardEvent<HTMLElement>) => {
    // Keys pressed in a text field or on a button bubble up to the card as well, and there Alt
    // with an arrow belongs to the text. So the card itself has to have the focus.
    if (readOnly || event.target !== event.currentTarget || !event.altKey) return
    // Gaps, not positions: the card at index 2 has gap 2 before it and gap 3 behind it, and
    // neither would move it. One place forward is gap 1, one place back is gap 4.
    const [before, after] = [index - 1, index + 2]
    const slot = { ArrowLeft: before, ArrowUp: before, ArrowRight: after, ArrowDown: after }[event.key]
    // Other keys give undefined. The first card gives -1 towards the front and the last one `total
    // + 1` towards the end, so both stop here.
    if (slot === undefined || slot < 0 || slot > total) return
    // In some browsers, Alt with the left arrow would otherwise go back a page.
    event.preventDefault()
    onMove(slot)
    // Kept in a variable because `currentTarget` is cleared once the event has been handled,
    // before the frame callback runs. The scrolling waits a frame so that the list can take its
    // new order first.
    const moved = event.currentTarget
    requestAnimationFrame(() => moved.scrollIntoView({ block: 'nearest' }))
  }
  return (
    <li
      className="storyboard-card"
      aria-label={t('Slide {n}', { n })}
      aria-busy={busy}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys that move a card need it focused
      tabIndex={0}
      data-drop={drop}
      data-dragged={dragged || undefined}
      onKeyDown={keyPressed}
      onFocus={onSelect}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the menu and the keys move it as well */}
      <div
        className="storyboard-picture"
        title={readOnly ? undefined : t('Ziehen zum Umsortieren')}
        draggable={!readOnly}
        onDragStart={(event) => {
          event.dataTransfer.effectAllowed = 'move'
          // Some browsers start a drag only with data on it. `CardList` goes by its own drag state
          // and doesn't read this.
          event.dataTransfer.setData('text/plain', String(index))
          onDrag(true)
        }}
        onDragEnd={() => onDrag(false)}
      >
        {picture}
      </div>
      <div>
        <p className="storyboard-role">
          {n} · {role}
          {card.tooClose && (
            <Chip size="sm" tone="attention" icon={TriangleAlert} title={t('Nah am Original formuliert')}>
              {t('Zu nah')}
            </Chip>
          )}
        </p>
        <textarea
          className="storyboard-text storyboard-text-title"
          rows={1}
          maxLength={150}
          aria-label={t('Text auf Slide {n}', { n })}
          placeholder={t('Text auf der Slide')}
          readOnly={readOnly}
          value={card.title}
          onChange={(event) => onChange({ title: event.target.value })}
        />
        <textarea
          className="storyboard-text"
          rows={1}
          maxLength={600}
          aria-label={t('Zweite Zeile von Slide {n}', { n })}
          placeholder={t('Zweite Zeile (optional)')}
          readOnly={readOnly}
          value={card.body}
          onChange={(event) => onChange({ body: event.target.value })}
        />
      </div>
      <ImageIdea card={card} n={n} readOnly={readOnly} onChange={(imageIdea) => onChange({ imageIdea })} />
      {!readOnly && (
        <div className="storyboard-tools">
          <IconButton
            icon={Sparkles}
            label={t('Slide {n} neu schreiben', { n })}
            busy={busy}
            disabled={locked}
            onClick={onRewrite}
          />
          <MenuButton
            label={t('Mehr zu Slide {n}', { n })}
            width={280}
            items={() => [
              { label: t('Neu schreiben'), icon: Sparkles, disabled: locked, onSelect: onRewrite },
              {
                label: t('Rolle'),
                icon: Tag,
                submenu: STORYBOARD_ROLES.map((known) => ({
                  label: t(ROLE_LABELS[known]),
                  radio: true,
                  checked: card.role === known,
                  onSelect: () => onChange({ role: known }),
                })),
              },
              '-',
              {
                label: t('Eine Position nach vorne'),
                icon: ArrowUp,
                shortcut: '⌥←',
                disabled: index === 0,
                onSelect: () => onMove(index - 1),
              },
              {
                label: t('Eine Position nach hinten'),
                icon: ArrowDown,
                shortcut: '⌥→',
                disabled: index === total - 1,
                // Two on, as with the keys: the gap at `index + 1` is the one directly behind this
                // card.
                onSelect: () => onMove(index + 2),
              },
              '-',
              {
                label: t('Entfernen'),
                icon: Trash,
                danger: true,
                disabled: total <= MIN_CARDS,
                onSelect: onRemove,
              },
            ]}
          >
            <Icon icon={Ellipsis} />
          </MenuButton>
        </div>
      )}
    </li>
  )
}

function ImageIdea({
  card,
  n,
  readOnly,
  onChange,
}: {
  card: PublicCard
  n: number
  readOnly: boolean
  onChange: (imageIdea: string) => void
}): JSX.Element {
  const { t } = useLocale()
  // Swaps the button for a text field, which goes again when it loses the focus. The text isn't
  // kept here but reported as it is typed, so leaving the field loses nothing.
  const [editing, setEditing] = useState(false)
  const label = t('Bildidee von Slide {n} bearbeiten', { n })
  // An idea that still equals the proposal doesn't count as the person's own: the field opens
  // empty, and the button shows a general label instead.
  const ownIdea = card.imageIdea === card.proposedIdea ? '' : card.imageIdea
  const idea = ownIdea || t(card.still ? 'Bild: nach dem Original' : 'Bildidee')
  return (
    <div className="storyboard-idea-cell">
      <Icon icon={Image} />
      {editing ? (
        <textarea
          className="storyboard-idea"
          rows={2}
          maxLength={IMAGE_IDEA_LENGTH}
          aria-label={label}
          value={ownIdea}
          autoFocus
          // What is typed goes on where the idea ends.
          onFocus={({ currentTarget }) =>
            currentTarget.setSelectionRange(IMAGE_IDEA_LENGTH, IMAGE_IDEA_LENGTH)
          }
          onChange={(event) => onChange(event.target.value)}
          onBlur={() => setEditing(false)}
        />
      ) : (
        <button
          type="button"
          className="storyboard-idea"
          aria-label={label}
          disabled={readOnly}
          onClick={() => setEditing(true)}
        >
          {idea}
        </button>
      )}
    </div>
  )
}
