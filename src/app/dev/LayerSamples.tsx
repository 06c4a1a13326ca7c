/*
 * Offers buttons that open the layers lying above the page: dialogs, toasts, popovers, sheets and
 * menus. Dialogs, popover and sheet are controlled by local state, so they show while that state
 * says so and must report closing through onClose. Toasts and the context menu are started by a
 * function call instead, with no state kept here. The actions only close, toggle or do nothing; no
 * draft, brand or account is touched.
 */
import { Copy, Ellipsis, Trash2 } from 'lucide'
import { type ReactNode, useRef, useState } from 'react'
import { Button } from '../../kit/Button.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { openContextMenu } from '../../kit/context-menu.ts'
import { BottomSheet } from '../../kit/floating/BottomSheet.tsx'
import { Popover } from '../../kit/floating/Popover.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { InPlaceQuestion } from '../../kit/InPlaceQuestion.tsx'
import { Modal } from '../../kit/Modal.tsx'
import type { MenuItem } from '../../kit/menu-items.ts'
import { MenuButton } from '../../kit/menus.tsx'
import { QuickOpen } from '../../kit/QuickOpen.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { showToast, type ToastTone } from '../../kit/toast-stack.ts'
import { draftCard } from '../../models/drafts/draft-card.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { RAIL_PAGES } from '../../models/navigation/app-pages.ts'
import { DevPart } from './DevPart.tsx'
import { sampleDraft } from './sample-drafts.ts'

export function LayerSamples() {
  return (
    <div className="dev-parts">
      <DevPart title="Dialogs">
        <Dialogs />
      </DevPart>
      <DevPart title="Toasts">
        <ToastButtons />
      </DevPart>
      <DevPart title="Popover, sheet, info tip">
        <FloatingSamples />
      </DevPart>
      <DevPart title="Menus">
        <Menus />
      </DevPart>
    </div>
  )
}

/**
 * Each name is also the button's caption and its data-dialog attribute, so renaming one changes
 * both.
 */
type DialogName = 'small' | 'question' | 'form' | 'wide' | 'confirm' | 'busy' | 'quick'

function Dialogs() {
  // A single value rather than a flag per dialog, so two can never be open together. Null means
  // that none is.
  const [open, setOpen] = useState<DialogName | null>(null)
  const close = () => setOpen(null)
  // The Record type demands an entry for each DialogName, which also justifies the cast of the
  // keys below. The elements are created on each render, but only the chosen one is placed in the
  // page. The form, wide and busy dialogs thus mount when opened and lose their state when closed,
  // so each opening starts afresh.
  const dialogs: Record<DialogName, ReactNode> = {
    small: (
      <Modal title="What’s new" subtitle="Version 3.0" className="w420" onClose={close}>
        <p>Slides are drawn as they are posted.</p>
      </Modal>
    ),
    question: (
      <Modal
        title="Image collection"
        onClose={close}
        actions={<InPlaceQuestion confirmLabel="Delete collection" onConfirm={close} onCancel={close} />}
      >
        <p>The question stands where the button was.</p>
      </Modal>
    ),
    form: <FormDialog onClose={close} />,
    wide: <WideDialog onClose={close} />,
    confirm: (
      <ConfirmDialog
        title="Delete for good?"
        confirmLabel="Delete for good"
        icon={Trash2}
        error="Das Konto konnte nicht entfernt werden."
        onCancel={close}
        onConfirm={close}
      >
        “One bag. Ten days.” and its 7 slides will be deleted from this Mac. Published posts stay online.
      </ConfirmDialog>
    ),
    busy: <BusyDialog onClose={close} />,
    quick: (
      <QuickOpen
        drafts={drafts.map((draft) => ({ ...draft, ...draftCard(draft) }))}
        navigation={RAIL_PAGES}
        onNavigate={close}
        onDraft={close}
        onSettings={close}
        onCreate={close}
        onClose={close}
      />
    ),
  }
  return (
    <div className="dev-row">
      {(Object.keys(dialogs) as DialogName[]).map((name) => (
        <Button key={name} data-dialog={name} onClick={() => setOpen(name)}>
          {name}
        </Button>
      ))}
      {open && dialogs[open]}
    </div>
  )
}

/**
 * Three drafts for the quick dialog. The index picks both picture and day: index 2 gives core-03
 * and the 22nd, so the last entry is the newest. Both patterns put a single digit after a fixed
 * one, so they hold for nine entries at most. The list may stand below Dialogs because it is read
 * at render time, after the module has loaded.
 */
const drafts = [
  '5 quiet habits that fixed my mornings',
  'A slow Sunday in eight pictures',
  'One bag. Ten days.',
].map(
  (title, index) =>
    ({ ...sampleDraft(title, `core-0${index + 1}`), updatedAt: `2026-10-2${index}T08:00:00Z` }) as Draft,
)

/**
 * The dialog counts as dirty as long as the name isn't empty, so clearing the field makes it clean
 * again. Cancel and Save name call onClose directly, which unmounts the form, and the typed name
 * is kept nowhere.
 */
function FormDialog({ onClose }: { onClose: () => void }) {
  const [name, setName] = useState('')
  return (
    <Modal
      title="Rename brand"
      subtitle="Type something, then close: you are asked first."
      dirty={name !== ''}
      initialFocus="input"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button look="primary" onClick={onClose}>
            Save name
          </Button>
        </>
      }
    >
      <TextField label="Name" value={name} onChange={setName} />
    </Modal>
  )
}

function WideDialog({ onClose }: { onClose: () => void }) {
  // Send now stays disabled until this is ticked, and unticking disables it again. Schedule does
  // not depend on it.
  const [agreed, setAgreed] = useState(false)
  // The fourteen fields make the content long. Their value is fixed and onChange is empty, so
  // typing has no effect. The index can serve as key because the list never changes its order or
  // length.
  return (
    <Modal
      wide
      parted
      title="Publish"
      onClose={onClose}
      actions={
        <>
          <div className="modal-note">
            <Checkbox checked={agreed} onChange={setAgreed}>
              Content, rights and accounts checked: I may publish these images and texts on the selected
              accounts.
            </Checkbox>
          </div>
          <Button size="main">Schedule</Button>
          <Button size="main" look="primary" disabled={!agreed}>
            Send now
          </Button>
        </>
      }
    >
      {Array.from({ length: 14 }, (_, index) => (
        <TextField key={index} label={`Line ${index + 1}`} value="" onChange={() => {}} />
      ))}
    </Modal>
  )
}

function BusyDialog({ onClose }: { onClose: () => void }) {
  const [busy, setBusy] = useState(false)
  // Confirming does not close at once: busy goes on, and three seconds later onClose removes the
  // dialog from Dialogs. Busy is never set back, since the next opening mounts a new dialog that
  // starts with false.
  const work = () => {
    setBusy(true)
    setTimeout(onClose, 3000)
  }
  return (
    <ConfirmDialog
      title="Remove account?"
      confirmLabel="Remove"
      busyLabel="Removing …"
      busy={busy}
      onCancel={onClose}
      onConfirm={work}
    >
      Takes three seconds, and can’t be closed meanwhile.
    </ConfirmDialog>
  )
}

function ToastButtons() {
  // Written out by hand, because a type has no values at runtime. A new tone gets a button only
  // when it is added here.
  const tones: ToastTone[] = ['info', 'ok', 'warn', 'error', 'running']
  // The duration is left out for the tones. The last button passes Infinity, for a toast that does
  // not leave by itself.
  return (
    <div className="dev-row">
      {tones.map((tone) => (
        <Button
          key={tone}
          data-toast={tone}
          onClick={() =>
            showToast({
              message: 'Fertig · Entwurf bereit',
              title: '5 quiet habits',
              tone,
              action: { label: 'Ansehen', onClick: () => {} },
            })
          }
        >
          {tone}
        </Button>
      ))}
      <Button onClick={() => showToast({ message: 'Bleibt, bis du es schließt.', duration: Infinity })}>
        stays
      </Button>
    </div>
  )
}

function FloatingSamples() {
  // Popover and sheet have a flag each, so one does not close the other. The popover's button
  // toggles its flag, while the sheet's button only opens.
  const [popover, setPopover] = useState(false)
  const [sheet, setSheet] = useState(false)
  // Handed to the popover as the ref object and not as an element, because current is still null
  // during the first render.
  const opener = useRef<HTMLButtonElement>(null)
  return (
    <div className="dev-row">
      <Button ref={opener} onClick={() => setPopover(!popover)}>
        Popover, a sheet on phones
      </Button>
      <Popover open={popover} anchor={opener} label="Options" sheetOnPhone onClose={() => setPopover(false)}>
        <div style={{ padding: 16 }}>
          <Button onClick={() => setPopover(false)}>Done</Button>
        </div>
      </Popover>
      <Button onClick={() => setSheet(true)}>Sheet</Button>
      <BottomSheet open={sheet} title="Slides" onClose={() => setSheet(false)}>
        Pull the grip down, press Escape or press beside it.
      </BottomSheet>
      <span>
        Safe zone
        <InfoTip id="design.safeZone" />
      </span>
      <span>
        Photos
        <InfoTip id="automation.photos" placement="bottom" />
      </span>
    </div>
  )
}

function Menus() {
  const [zones, setZones] = useState(true)
  // One list serves both menu buttons and the context menu. It is rebuilt on each render, so the
  // tick at Zones follows the state after a choice. Carousel and Reel have fixed ticks and no
  // onSelect, so choosing them changes nothing here.
  const items: MenuItem[] = [
    { label: 'Duplicate', icon: Copy, shortcut: '⌘D' },
    { label: 'Not now', disabled: true },
    {
      label: 'Format',
      submenu: [
        { label: 'Carousel', radio: true, checked: true },
        { label: 'Reel', hint: 'A video of your slides', radio: true, checked: false },
      ],
    },
    { label: 'Zones', checked: zones, keepOpen: true, onSelect: () => setZones(!zones) },
    '-',
    { label: 'Delete', icon: Trash2, danger: true },
  ]
  return (
    <div className="dev-row">
      <MenuButton label="More" title="More" items={items}>
        <Icon icon={Ellipsis} />
      </MenuButton>
      <MenuButton label="Export" className="button button-neutral" items={items}>
        Export
      </MenuButton>
      <Button
        onContextMenu={(event) => {
          // Without this the browser's own context menu would open as well.
          event.preventDefault()
          // clientX and clientY are measured from the viewport's edge, not from the button or the
          // scrolled page.
          openContextMenu(event.clientX, event.clientY, items, 'Slide 3')
        }}
      >
        Press me with the right button
      </Button>
    </div>
  )
}
