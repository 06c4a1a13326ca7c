/*
 * Builds the bar above the editor from the shared editor state: the title, the save status, undo
 * and redo, the design check and the menus for leaving, exporting and publishing. It changes
 * nothing in the slides itself; each button passes its wish on to a command or a callback from the
 * props. The width of the window and the kind of device decide which entries the menus hold, so an
 * action that finds no room in one place can be offered in another.
 */
import './EditorHeader.css'
import {
  ArrowLeft,
  ChevronDown,
  Clapperboard,
  Download,
  Ellipsis,
  ExternalLink,
  Eye,
  FolderOpen,
  Keyboard,
  Lightbulb,
  ListChecks,
  Redo2,
  Undo2,
} from 'lucide'
import type { JSX } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { AssistantSlot } from '../../features/frame/AssistantSlot.tsx'
import { Button } from '../../kit/Button.tsx'
import { isTouchScreen, useMediaQuery, usePhoneLayout } from '../../kit/floating/media-queries.ts'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import type { MenuItem } from '../../kit/menu-items.ts'
import { MenuButton } from '../../kit/menus.tsx'
import { draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import { leadToTools } from './editor-shortcuts.ts'
import { PHONE_EDITOR, useEditor } from './editor-state.ts'
import { DownloadDraft, SaveNews, SaveStatusChip } from './editor-status.tsx'
import { undoLabel } from './undo-label.ts'

/** Title, undo, and the ways out of the editor. */
export function EditorHeader(): JSX.Element {
  const { t, locale } = useLocale()
  const isPhone = usePhoneLayout()
  // Separate from isPhone: this one follows the editor's own breakpoint and decides about the
  // extra download entry, while isPhone also shortens the publish label.
  const isNarrow = useMediaQuery(PHONE_EDITOR)
  const editor = useEditor()
  const { props, state, history, commands } = editor
  const title = draftDisplayTitle({ title: props.savedTitle, slides: props.slides })
  // The name of the step goes into the button's label. When there is none, the plain label is
  // used.
  const undoName = undoLabel(history.undoMeta, { t, locale })
  const redoName = undoLabel(history.redoMeta, { t, locale })
  // Its key is also the key of the status element, so each flash gets a new element and the same
  // label twice in a row still counts as news.
  const flash = state.historyFlash
  // Until a check result is there, this is 0 and the button for the hints stays hidden.
  const points = editor.checks.status?.points.length ?? 0
  // The source may lack an address or hold something other than text. The menu entry for the
  // original is then left out.
  const originalUrl = typeof props.source?.url === 'string' ? props.source.url : ''

  // Shared by the hint button and the menu entry, so that both open the same tab.
  const showPost = () => {
    commands.openTab('more')
    leadToTools()
  }

  // One entry for two menus, so the label and the lock stay the same in both. It is disabled
  // during an export, which keeps a second one from being started here.
  const download: MenuItem = {
    label: t(props.exporting ? 'Download wird vorbereitet …' : 'Alle Slides herunterladen'),
    icon: Download,
    disabled: props.exporting,
    onSelect: () => void props.exportSlides(),
  }
  // An entry whose condition fails leaves false in the list, which the type of the items allows.
  // This way the order can be read straight from the list.
  const moreItems: MenuItem[] = [
    { label: t('Entwürfe öffnen'), icon: FolderOpen, onSelect: props.onDrafts },
    { label: t('Idee bearbeiten'), icon: Lightbulb, onSelect: () => props.setStep('brief') },
    originalUrl !== '' && {
      label: t('Original ansehen'),
      icon: ExternalLink,
      // The opened page gets no handle on this window and is not told where the visitor came from.
      onSelect: () => void window.open(originalUrl, '_blank', 'noopener,noreferrer'),
    },
    // With the page enlarged, there is no room for its own menu.
    isNarrow && !(isPhone && runsOnPhone()) && download,
    '-',
    { label: t('Beitrag & Design-Check'), icon: ListChecks, onSelect: showPost },
    !isTouchScreen() && {
      label: t('Tastenkürzel'),
      icon: Keyboard,
      shortcut: '?',
      onSelect: () => commands.update({ shortcutsOpen: true }),
    },
  ]
  // On a phone only the download is left in this menu.
  const exportItems: MenuItem[] = [
    // Videos are made on the computer only.
    !runsOnPhone() && {
      label: t('Video erstellen'),
      hint: t('Für Shorts, Reels und X'),
      icon: Clapperboard,
      onSelect: commands.openVideo,
    },
    download,
  ]
  return (
    <header className="editor-head">
      <IconButton icon={ArrowLeft} label={t('Zurück')} tipSide="bottom" onClick={props.onLibrary} />
      <button type="button" className="editor-title" title={t('Entwürfe öffnen')} onClick={props.onDrafts}>
        <h1>{title}</h1>
        <Icon icon={ChevronDown} size={14} />
      </button>
      <SaveNews status={props.autosave.status} />
      {props.cloud ? (
        <DownloadDraft {...props} />
      ) : (
        <SaveStatusChip {...props.autosave} isUploading={props.uploading > 0} />
      )}
      <span className="editor-head-gap" />
      <span className="editor-flash" role="status" key={flash?.key}>
        {flash?.label}
      </span>
      <span className="editor-head-wide">
        <IconButton
          icon={Undo2}
          label={undoName ? t('Rückgängig: {action}', { action: undoName }) : t('Rückgängig')}
          aria-keyshortcuts="Control+Z Meta+Z"
          keys={['⌘Z']}
          tipSide="bottom"
          disabled={!history.canUndo}
          onClick={commands.undo}
        />
        <IconButton
          icon={Redo2}
          label={redoName ? t('Wiederholen: {action}', { action: redoName }) : t('Wiederholen')}
          aria-keyshortcuts="Control+Shift+Z Meta+Shift+Z"
          keys={['⇧⌘Z']}
          tipSide="bottom"
          disabled={!history.canRedo}
          onClick={commands.redo}
        />
        <span className="editor-head-line" />
      </span>
      {points > 0 && (
        <Button
          look="plain"
          className="editor-post-status"
          title={t('Design-Check: {count} Hinweise', { count: points })}
          aria-label={t('Design-Check: {count} Hinweise', { count: points })}
          onClick={showPost}
        >
          <b>{points}</b> <span>{t('Design-Check')}</span>
        </Button>
      )}
      <AssistantSlot />
      <span className="editor-head-wide">
        <IconButton icon={Eye} label={t('Vorschau öffnen')} tipSide="bottom" onClick={commands.openPreview} />
      </span>
      <MenuButton
        items={moreItems}
        label={t('Weitere Entwurfsaktionen')}
        title={t('Weitere Entwurfsaktionen')}
      >
        <Icon icon={Ellipsis} />
      </MenuButton>
      <MenuButton
        items={exportItems}
        label={t('Exportieren')}
        className="button button-neutral editor-export"
      >
        <span className="button-label">{t('Exportieren')}</span>
        <Icon icon={ChevronDown} />
      </MenuButton>
      <Button
        look="primary"
        disabled={props.cloud}
        title={props.cloud ? t('Öffne Radarez auf deinem Mac, um Beiträge zu planen.') : undefined}
        onClick={() => {
          // Comes before the request, so that publishing is asked for only after settle has been
          // called.
          commands.settle()
          // A number that grows, not a flag: each click gives a new value, 0 becomes 1 and then 2,
          // so a second request is a change as well and nobody has to reset it.
          commands.update({ publishRequest: state.publishRequest + 1 })
        }}
      >
        {t(isPhone ? 'Posten …' : 'Veröffentlichen …')}
      </Button>
    </header>
  )
}
