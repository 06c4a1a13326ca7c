/*
 * Draws a fixed board of kit controls in three columns of titled parts, so that their looks can be
 * compared side by side. Samples that react to input keep their values in their own useState, so
 * typing in one redraws that sample alone and its values are gone once the board unmounts. Hover
 * and focus depend on pointer and keyboard, so they are imitated with the classes show-hover and
 * show-focus. The menu, the toasts and the confirmation stand in the page flow instead of being
 * opened. Drafts and statuses come from sampleDraft and makeStatus, and many handlers are empty or
 * left out.
 */
import './ControlsBoard.css'
import { ArrowDown, ArrowUp, Copy, Plus, Trash2, X } from 'lucide'
import { type ReactNode, useState } from 'react'
import { Button, type ButtonLook } from '../../kit/Button.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { KeyCap } from '../../kit/KeyCap.tsx'
import { MenuItems } from '../../kit/MenuItems.tsx'
import type { MenuItem } from '../../kit/menu-items.ts'
import { Segmented } from '../../kit/Segmented.tsx'
import { SkeletonDecks } from '../../kit/Skeleton.tsx'
import { Switch } from '../../kit/Switch.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { ToastItem } from '../../kit/toasts.tsx'
import { makeStatus } from '../../models/status/status.ts'
import { STATUS_STATES } from '../../models/status/status-states.ts'
import { ActivitySample } from './ActivitySample.tsx'
import { sampleDraft } from './sample-drafts.ts'

/** One look at the most common controls and their states. */
export function ControlsBoard() {
  return (
    <div className="controls-board">
      <div>
        <Part title="Buttons">
          <Buttons />
        </Part>
        <Part title="Fields">
          <Fields />
        </Part>
        <Part title="Choices">
          <Choices />
        </Part>
        <Part title="The seven states of work">
          <States />
        </Part>
      </div>
      <div>
        <Part title="Empty state">
          <EmptyState
            title="Your saved list is still empty"
            text="Save slideshows with the bookmark on a card."
            action={<Button>Go to Discover</Button>}
          />
        </Part>
        <Part title="Loading">
          <SkeletonDecks label="Loading" />
        </Part>
        <Part title="Error">
          <ErrorBanner
            title="The slideshows couldn’t be loaded"
            action={<Button size="compact">Try again</Button>}
          >
            Your saved slideshows are safe. Try again in a moment.
          </ErrorBanner>
        </Part>
        <div className="controls-board-menus">
          <Part title="Menu">
            <Menu />
          </Part>
          <Part title="Tooltip">
            <div className="ds3-tooltip">
              Search
              <span className="ds3-tooltip-keys">
                <KeyCap>⌘</KeyCap>
                <KeyCap>K</KeyCap>
              </span>
            </div>
          </Part>
        </div>
      </div>
      <div>
        <Part title="Activity">
          <ActivitySample />
        </Part>
        <Part title="Toasts">
          <Toasts />
        </Part>
        <Part title="Confirmation">
          <Confirmation />
        </Part>
      </div>
    </div>
  )
}

/**
 * The title becomes an h2, and the h3 inside Confirmation nests under it.
 */
function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="controls-board-part">
      <h2>{title}</h2>
      {children}
    </section>
  )
}

/** Shows the input inside as if it had the focus. */
function FocusedInput({ children }: { children: ReactNode }) {
  // React calls this with the element on mount and with null on unmount, hence the optional
  // chaining. The function is new on each render, so React also detaches and attaches it again
  // whenever the sample around it redraws, which puts the class back if a new className from React
  // has wiped it. Adding a class that is already there changes nothing. Only the first input found
  // inside is marked.
  const show = (element: HTMLDivElement | null) =>
    element?.querySelector('input')?.classList.add('show-focus')
  return (
    <div ref={show} className="controls-board-focused">
      {children}
    </div>
  )
}

/**
 * Each pair gives the look and the caption for one run of five buttons. Four looks make twenty
 * buttons below the five state names.
 */
const looks: [ButtonLook, string][] = [
  ['primary', 'Create'],
  ['neutral', 'Preview'],
  ['plain', 'Later'],
  ['danger', 'Delete'],
]

function Buttons() {
  // The buttons must keep the order of the state names: rest, hover, focus, busy, disabled.
  // flatMap puts them all directly into the same div as the names, with no wrapper per look. As
  // flattened siblings they need keys that are unique across looks, so the key joins both parts,
  // as in primary-rest and danger-busy. A further state needs a name in the first list and a
  // button in the second.
  return (
    <div className="controls-board-buttons">
      {['Rest', 'Hover', 'Focus', 'Busy', 'Disabled'].map((state) => (
        <small key={state}>{state}</small>
      ))}
      {looks.flatMap(([look, text]) => [
        <Button key={`${look}-rest`} look={look}>
          {text}
        </Button>,
        <Button key={`${look}-hover`} look={look} className="show-hover">
          {text}
        </Button>,
        <Button key={`${look}-focus`} look={look} className="show-focus">
          {text}
        </Button>,
        <Button key={`${look}-busy`} look={look} busy>
          {text}
        </Button>,
        <Button key={`${look}-disabled`} look={look} disabled>
          {text}
        </Button>,
      ])}
    </div>
  )
}

function Fields() {
  // The counter takes its number from this text on each render: the starting text gives 21. No
  // limit is passed with it.
  const [topic, setTopic] = useState('calm morning routines')
  const [name, setName] = useState('Loma')
  // The error on this field is a constant and nothing checks the value, so the message stays
  // whatever is typed.
  const [key, setKey] = useState('sk-…4f2a')
  return (
    <div className="controls-board-fields">
      <TextField label="Brand name" value={name} onChange={setName} />
      <FocusedInput>
        <TextField
          label="What do you post about?"
          counter={{ used: topic.length }}
          value={topic}
          onChange={setTopic}
        />
      </FocusedInput>
      <TextField label="API key" error="This key was not accepted." value={key} onChange={setKey} />
      <TextField label="Handle" disabled value="@loma.mornings" onChange={() => {}} />
    </div>
  )
}

function Choices() {
  // The type argument keeps the state to the two option values. Without it TypeScript would infer
  // plain string.
  const [format, setFormat] = useState<'carousel' | 'reel'>('carousel')
  // Shared by the switch "On" and the checkboxes "Agreed" and "Focused", so toggling one moves all
  // three. The state below does the same for "Off" and "Open". The labels therefore describe the
  // starting position only.
  const [on, setOn] = useState(true)
  const [off, setOff] = useState(false)
  return (
    <div className="controls-board-row">
      <Segmented
        label="Format"
        options={[
          { value: 'carousel', label: 'Carousel' },
          { value: 'reel', label: 'Reel' },
        ]}
        value={format}
        onChange={setFormat}
      />
      <Switch label="On" checked={on} onChange={setOn} />
      <Switch label="Off" checked={off} onChange={setOff} />
      <Checkbox label="Agreed" checked={on} onChange={setOn} />
      <Checkbox label="Open" checked={off} onChange={setOff} />
      <FocusedInput>
        <Checkbox label="Focused" checked={on} onChange={setOn} />
      </FocusedInput>
    </div>
  )
}

function States() {
  // Built once per render and drawn twice, in the normal and in the small size. The state serves
  // as React key, so STATUS_STATES must not repeat a value. The chips follow that list by
  // themselves, while the number in the part's title is plain text in ControlsBoard and has to be
  // changed by hand.
  const statuses = STATUS_STATES.map((state) => makeStatus(state))
  return (
    <div className="controls-board-states">
      <div>
        {statuses.map((status) => (
          <StatusChip key={status.state} status={status} />
        ))}
      </div>
      <div className="controls-board-small">
        {statuses.map((status) => (
          <StatusChip key={status.state} status={status} size="sm" />
        ))}
      </div>
      <DeckCard
        picture={<DraftArtwork draft={sampleDraft('Save this for tomorrow morning', 'core-01')} />}
        chip={<StatusChip status={makeStatus('needs-you')} onPicture />}
      />
    </div>
  )
}

/**
 * Entries are either objects or the string '-', which divides the groups. None has an onSelect, so
 * choosing one triggers nothing here.
 */
const menuItems: MenuItem[] = [
  { type: 'heading', label: 'Slide 3' },
  { label: 'Duplicate slide', icon: Copy, shortcut: '⌘D' },
  { label: 'Insert empty slide after', icon: Plus },
  '-',
  { label: 'Move forward', icon: ArrowUp, shortcut: '⌥↑' },
  { label: 'Move back', icon: ArrowDown, shortcut: '⌥↓' },
  '-',
  { label: 'Delete slide', icon: Trash2, shortcut: '⌫', danger: true },
]

function Menu() {
  // With open fixed and an empty onClose, a request to close changes nothing and the menu stays on
  // the board. The div around it supplies the popover classes, as no Popover is involved.
  return (
    <div className="ds3-popover ds3-menu">
      <MenuItems open label="Slide 3" initial="none" items={menuItems} onClose={() => {}} />
    </div>
  )
}

function Toasts() {
  // Fields that both toasts have in common. They are spread first, so a toast can override one by
  // naming it after the spread. The items are rendered directly and never go through showToast, so
  // each needs an id of its own written out here.
  const shared = { duration: 7000, token: 1, createdAt: 0 }
  return (
    <>
      <ToastItem
        toast={{
          ...shared,
          id: 'dev-done',
          tone: 'ok',
          message: 'Fertig · Entwurf bereit',
          title: '5 quiet habits',
          action: { label: 'Ansehen', onClick: () => {} },
        }}
      />
      <ToastItem
        toast={{
          ...shared,
          id: 'dev-error',
          tone: 'error',
          message: 'Das Konto konnte nicht entfernt werden.',
        }}
      />
    </>
  )
}

/** As the dialog shows it, but standing still in the page. */
function Confirmation() {
  // Plain markup with the dialog's class names, not ConfirmDialog itself, so a change to that
  // component's structure has to be repeated here. The buttons have no handlers, and Cancel wears
  // show-focus to look like the focused one.
  return (
    <div className="modal confirm-dialog controls-board-confirm">
      <header className="modal-head">
        <div className="modal-titles">
          <h3 className="modal-title">Delete for good?</h3>
        </div>
        <IconButton icon={X} label="Close" />
      </header>
      <div className="modal-content">
        <div className="confirm-dialog-text">
          “One bag. Ten days.” and its 7 slides will be deleted from this Mac. Published posts stay online.
        </div>
      </div>
      <footer className="modal-actions">
        <Button className="show-focus">Cancel</Button>
        <Button look="danger-filled">Delete for good</Button>
      </footer>
    </div>
  )
}
