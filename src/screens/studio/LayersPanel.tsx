/*
 * Lists the current slide's layers as rows that can be selected, hidden, locked and dragged into a
 * new order. The panel holds no copy of the slide: rows are derived from it on each render, and
 * changes go out through the editor's commands. Only the drag is local state. A row reports its id
 * when a drag starts, the list turns the pointer's height into a slot, the matching row shows a
 * mark, and the drop hands the reordered layers to the commands. Base rows stay out of the
 * ordering.
 */
import './LayersPanel.css'
import { Eye, EyeOff, GripVertical, Lock, LockOpen, Plus, Shapes, Type } from 'lucide'
import { type DragEvent, type JSX, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { dropIndex } from '../../kit/move-item.ts'
import { thumbnailUrl } from '../../kit/thumbnail-url.ts'
import { useEditor } from './editor-state.ts'
import { type LayerRow, layerRows, moveLayerInRows } from './layer-rows.ts'

/** Everything on the slide, from front to back: to select, hide, lock and order. */
export function LayersPanel(): JSX.Element {
  const { t } = useLocale()
  const { slide, selectedId, multi, canAddLayer, commands } = useEditor()
  const list = useRef<HTMLDivElement>(null)
  // Null while no row of this list is dragged, so files or text dragged in from elsewhere are
  // ignored. The slot is the gap the layer would go into, and null while the pointer is outside
  // the list.
  const [drag, setDrag] = useState<{ id: string; slot: number | null } | null>(null)
  const rows = layerRows(slide)
  // Slots count within these rows. Base rows carry no data-layer attribute, so this list and the
  // boxes measured in draggedOver line up index by index.
  const layers = rows.filter((row) => !row.base)

  const draggedOver = (event: DragEvent) => {
    if (!drag) return
    // Without this the browser takes the list for no drop target and fires no drop on it.
    event.preventDefault()
    const boxes = [...list.current!.querySelectorAll('[data-layer]')].map((row) =>
      row.getBoundingClientRect(),
    )
    const slot = dropIndex(boxes, event.clientY)
    // dragover keeps firing while the pointer rests, so state is set only when the slot changes.
    if (slot !== drag.slot) setDrag({ ...drag, slot })
  }
  const dropped = (event: DragEvent) => {
    if (!drag) return
    event.preventDefault()
    setDrag(null)
    if (drag.slot === null) return
    const moved = moveLayerInRows(slide.layers, drag.id, drag.slot)
    // Getting the same array back means that nothing moved, and then no command is sent.
    if (moved !== slide.layers) commands.reorderLayers(moved)
  }
  // A gap is drawn on the row below it, and the gap under the last row on that last row. With
  // three layers, slots 0 to 2 put 'before' on the row of that number, and slot 3 puts 'after' on
  // row 2. Base rows have position -1 and get no mark.
  const markOf = (row: LayerRow) => {
    const position = layers.indexOf(row)
    if (position < 0 || drag?.slot == null) return undefined
    if (position === drag.slot) return 'before'
    return drag.slot === layers.length && position === layers.length - 1 ? 'after' : undefined
  }
  return (
    <section aria-label={t('Ebenen')}>
      <div className="layers-add">
        <Button
          size="compact"
          icon={Plus}
          disabled={!canAddLayer}
          title={t('Text hinzufügen')}
          onClick={() => commands.addText()}
        >
          {t('Text')}
        </Button>
        <Button
          size="compact"
          icon={Plus}
          disabled={!canAddLayer}
          title={t('Element hinzufügen')}
          onClick={() => commands.openTab('elements')}
        >
          {t('Element')}
        </Button>
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: layers are also ordered by keyboard, with the shortcuts */}
      <div
        ref={list}
        className="layer-rows"
        onDragOver={draggedOver}
        onDragLeave={(event) => {
          // dragleave also bubbles up when the pointer passes from row to row; relatedTarget is
          // then still inside the list, and the slot has to stay.
          const isInside = event.currentTarget.contains(event.relatedTarget as Node | null)
          if (drag && !isInside) setDrag({ ...drag, slot: null })
        }}
        onDrop={dropped}
      >
        {rows.map((row) => (
          <Row
            key={row.id}
            row={row}
            isSelected={row.id === selectedId || multi.includes(row.id)}
            mark={markOf(row)}
            onDrag={(id) => setDrag(id ? { id, slot: null } : null)}
          />
        ))}
      </div>
    </section>
  )
}

function Row({
  row,
  isSelected,
  mark,
  onDrag,
}: {
  row: LayerRow
  /**
   * True for the main selection and for each layer of a multiple one, while aria-pressed below
   * follows the main one alone.
   */
  isSelected: boolean
  mark: string | undefined
  onDrag: (id: string | null) => void
}): JSX.Element {
  const { t } = useLocale()
  const { selectedId, commands } = useEditor()
  const { id, base, visible, locked } = row
  const label = t(row.label)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: what is dragged can also be moved by keyboard
    <div
      className="layer-row"
      data-layer={base ? undefined : ''}
      data-selected={isSelected || undefined}
      data-hidden={!visible || undefined}
      data-mark={mark}
      draggable={!base}
      onDragStart={(event) => {
        // Some browsers start no drag unless data is set. The drop itself takes the id from the
        // panel's state.
        event.dataTransfer.setData('text/plain', id)
        event.dataTransfer.effectAllowed = 'move'
        onDrag(id)
      }}
      onDragEnd={() => onDrag(null)}
    >
      <span className="layer-grip">{!base && <Icon icon={GripVertical} size={14} />}</span>
      <button
        type="button"
        className="layer-choose"
        aria-pressed={id === selectedId}
        onClick={() => {
          commands.focusElement(id)
          commands.update({ tab: 'layers' })
        }}
      >
        <span className="element-mark">
          {row.src ? (
            <img src={thumbnailUrl(row.src, 64)} alt="" />
          ) : (
            <Icon icon={row.type === 'text' ? Type : Shapes} size={14} />
          )}
        </span>
        <span className="element-text">
          <b>{row.preview || (row.type === 'text' ? t('Leerer Text') : label)}</b>
          {row.type === 'text' && <small>{label}</small>}
        </span>
      </button>
      <IconButton
        size="compact"
        icon={locked ? Lock : LockOpen}
        label={t(locked ? 'Position entsperren' : 'Position sperren')}
        aria-pressed={locked}
        onClick={() => commands.toggleLock(id)}
      />
      <IconButton
        size="compact"
        icon={visible ? Eye : EyeOff}
        label={t(visible ? 'Ausblenden' : 'Einblenden')}
        aria-pressed={!visible}
        onClick={() => commands.setVisible(id, !visible)}
      />
    </div>
  )
}
