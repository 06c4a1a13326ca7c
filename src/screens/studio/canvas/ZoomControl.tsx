/*
 * Shows how far the canvas is zoomed and changes it in steps or through a menu. It keeps no state:
 * the value, the checked item and the actions all come from `view`.
 */
import { Minus, Plus } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import type { MenuItem } from '../../../kit/menu-items.ts'
import { MenuButton } from '../../../kit/menus.tsx'
import { percentText } from '../../../models/core/display-values.ts'
import type { CanvasViewport } from './canvas-viewport.ts'

export function ZoomControl({ view, native }: { view: CanvasViewport; native: boolean }): JSX.Element {
  const { t } = useLocale()
  // While fitted, the word is shown in place of the percentage.
  const value = view.isFit ? t('Einpassen') : percentText(view.percent)
  // At most one item is checked. A fit that comes to exactly 100 % checks only the first, and at
  // 150 % none is checked. `fit` and `actual` are handed over detached from `view`, so they must
  // not rely on `this`.
  const items: MenuItem[] = [
    {
      label: t('Einpassen'),
      radio: true,
      checked: view.isFit,
      shortcut: native ? '⇧1' : '⌘0',
      onSelect: view.fit,
    },
    {
      label: percentText(100),
      radio: true,
      checked: !view.isFit && view.percent === 100,
      shortcut: '⇧0',
      onSelect: view.actual,
    },
    {
      label: percentText(200),
      radio: true,
      checked: !view.isFit && view.percent === 200,
      onSelect: () => view.setPercent(200),
    },
  ]
  return (
    <div className="zoom-control" role="group" aria-label={t('Vergrößerung')}>
      <IconButton
        size="compact"
        icon={Minus}
        label={t('Ansicht verkleinern')}
        keys={['⌘', '−']}
        onClick={view.zoomOut}
      />
      <MenuButton
        items={items}
        label={t('Vergrößerung: {value}', { value })}
        className="zoom-value"
        side="top"
        align="center"
      >
        {value}
      </MenuButton>
      <IconButton
        size="compact"
        icon={Plus}
        label={t('Ansicht vergrößern')}
        keys={['⌘', '+']}
        onClick={view.zoomIn}
      />
    </div>
  )
}
