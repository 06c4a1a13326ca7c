import {
  AlignHorizontalDistributeCenter,
  AlignVerticalDistributeCenter,
  BringToFront,
  ClipboardPaste,
  Copy,
  CopyPlus,
  FlipVertical2,
  Group,
  Layers,
  Lock,
  LockOpen,
  Palette,
  RotateCw,
  Scan,
  SendToBack,
  Trash,
  Ungroup,
} from 'lucide'
import type { useLocale } from '../../../clients/LocaleProvider.tsx'
import { shortcut } from '../../../clients/platform.ts'
import { openContextMenu } from '../../../kit/context-menu.ts'
import { isTouchScreen } from '../../../kit/floating/media-queries.ts'
import type { MenuItem } from '../../../kit/menu-items.ts'
import { LAYER_TYPE_LABELS, ROLE_LABELS } from '../../../models/editor/change-descriptions.ts'
import {
  elementBoxes,
  isBaseId,
  isElementLocked,
  layerOf,
  moveLayerBy,
} from '../../../models/editor/slide-elements.ts'
import { stickerStylePatch } from '../../../models/slide/stickers.ts'
import type { Editor, EditorCommands } from '../editor-state.ts'
import { elementClipboard, elementsPayload } from '../element-clipboard.ts'
import { canPasteStyle } from '../style-copy.ts'
import { ALIGN_ACTIONS } from './align-actions.ts'

const TURN_BUTTON = '.stage-chrome-button'

type Translate = ReturnType<typeof useLocale>['t']

function alignItems(commands: EditorCommands, t: Translate): MenuItem[] {
  return ALIGN_ACTIONS.map(({ label, icon, horizontal, vertical }) => ({
    label: t(label),
    icon,
    keepOpen: true,
    onSelect: () => commands.align(horizontal, vertical),
  }))
}

/** A heading or text without words has nothing that could be copied. */
function copyItems(
  { slide, canAddLayer, commands }: Pick<Editor, 'slide' | 'canAddLayer' | 'commands'>,
  ids: readonly string[],
  t: Translate,
): MenuItem[] {
  const isEmpty = !elementsPayload(slide, ids)
  return [
    {
      label: t('Duplizieren'),
      icon: CopyPlus,
      shortcut: shortcut('D'),
      disabled: !canAddLayer || isEmpty,
      onSelect: commands.duplicateSelection,
    },
    // Only the keyboard pastes it.
    !isTouchScreen() && {
      label: t('Kopieren'),
      icon: Copy,
      shortcut: shortcut('C'),
      disabled: isEmpty,
      onSelect: commands.copySelection,
    },
  ]
}

/** What can be done with the selected element. */
export function selectionMenu(
  {
    slide,
    selectedId,
    layer,
    canAddLayer,
    commands,
  }: Pick<Editor, 'slide' | 'selectedId' | 'layer' | 'canAddLayer' | 'commands'>,
  t: Translate,
): MenuItem[] {
  const isLocked = selectedId !== null && isElementLocked(slide, selectedId)
  const sticker = layer?.type === 'image' ? layer : null
  const toggle = (changes: object) => {
    commands.seal()
    if (sticker) commands.updateLayer(sticker.id, stickerStylePatch(sticker, changes))
  }
  return [
    ...copyItems({ slide, canAddLayer, commands }, selectedId ? [selectedId] : [], t),
    { label: t('Stil kopieren'), icon: Palette, shortcut: shortcut('⌥C'), onSelect: commands.copyStyle },
    {
      label: t('Stil einfügen'),
      icon: ClipboardPaste,
      shortcut: shortcut('⌥V'),
      disabled: !selectedId || !canPasteStyle(slide, selectedId, elementClipboard.style),
      onSelect: commands.pasteStyle,
    },
    {
      label: t(isLocked ? 'Position entsperren' : 'Position sperren'),
      icon: isLocked ? LockOpen : Lock,
      shortcut: '⌥⇧L',
      onSelect: () => commands.toggleLock(),
    },
    sticker && {
      label: t('Vertikal spiegeln'),
      icon: FlipVertical2,
      onSelect: () => toggle({ flipY: !sticker.flipY }),
    },
    sticker &&
      slide.design && {
        label: t(sticker.behindText ? 'Vor den Text' : 'Hinter den Text'),
        icon: Layers,
        onSelect: () => toggle({ behindText: !sticker.behindText }),
      },
    layer && {
      label: t('Nach vorne'),
      icon: BringToFront,
      shortcut: shortcut(']'),
      disabled: moveLayerBy(slide, layer.id, 1) === slide,
      onSelect: () => commands.moveLayer(1),
    },
    layer && {
      label: t('Nach hinten'),
      icon: SendToBack,
      shortcut: shortcut('['),
      disabled: moveLayerBy(slide, layer.id, -1) === slide,
      onSelect: () => commands.moveLayer(-1),
    },
    '-',
    {
      label: t('An der Slide ausrichten'),
      icon: Scan,
      disabled: isLocked,
      submenu: alignItems(commands, t),
    },
    '-',
    { label: t('Löschen'), icon: Trash, shortcut: '⌫', danger: true, onSelect: commands.removeSelection },
  ]
}

function severalMenu({ slide, multi, canAddLayer, commands }: Editor, t: Translate): MenuItem[] {
  const layers = slide.layers.filter(({ id }) => multi.includes(id))
  const isGrouped = layers.some(({ groupId }) => groupId)
  const movable = elementBoxes(slide, multi).filter(({ locked }) => !locked).length
  return [
    ...copyItems({ slide, canAddLayer, commands }, multi, t),
    isGrouped
      ? {
          label: t('Gruppierung aufheben'),
          icon: Ungroup,
          shortcut: shortcut('⇧G'),
          onSelect: commands.ungroup,
        }
      : {
          label: t('Gruppieren'),
          icon: Group,
          shortcut: shortcut('G'),
          disabled: layers.length < 2,
          onSelect: commands.group,
        },
    '-',
    { label: t('Ausrichten'), icon: Scan, disabled: movable === 0, submenu: alignItems(commands, t) },
    {
      label: t('Horizontal verteilen'),
      icon: AlignHorizontalDistributeCenter,
      disabled: movable < 3,
      onSelect: () => commands.distribute('x'),
    },
    {
      label: t('Vertikal verteilen'),
      icon: AlignVerticalDistributeCenter,
      disabled: movable < 3,
      onSelect: () => commands.distribute('y'),
    },
    '-',
    { label: t('Löschen'), icon: Trash, shortcut: '⌫', danger: true, onSelect: commands.removeSelection },
  ]
}

/** The menu of an element, or of all that are selected together with it, where it was right-clicked. */
export function openElementMenu(
  editor: Editor,
  id: string,
  { clientX, clientY }: { clientX: number; clientY: number },
  t: Translate,
): void {
  const isOneOfSeveral = editor.multi.includes(id)
  if (!isOneOfSeveral && editor.selectedId !== id) editor.commands.select(id)
  const selected = { ...editor, selectedId: id, layer: layerOf(editor.slide, id) }
  const name = LAYER_TYPE_LABELS[selected.layer?.type ?? 'text']
  // A finger takes the handle itself.
  const turn: MenuItem = !isTouchScreen() && {
    label: t('{label} drehen', { label: t(isBaseId(id) ? ROLE_LABELS[id] : name) }),
    icon: RotateCw,
    disabled: isElementLocked(editor.slide, id),
    // Arrow keys turn it there. The menu gives the focus back first.
    onSelect: () => setTimeout(() => document.querySelector<HTMLElement>(TURN_BUTTON)?.focus()),
  }
  const items = isOneOfSeveral ? severalMenu(editor, t) : [turn, ...selectionMenu(selected, t)]
  openContextMenu(clientX, clientY, items, t('Weitere Aktionen'))
}
