import {
  AlignCenterHorizontal,
  AlignCenterVertical,
  AlignEndHorizontal,
  AlignEndVertical,
  AlignStartHorizontal,
  AlignStartVertical,
  type IconNode,
} from 'lucide'
import type { HorizontalAlign, VerticalAlign } from './snapping.ts'

interface AlignAction {
  label: string
  icon: IconNode
  horizontal: HorizontalAlign | null
  vertical: VerticalAlign | null
}

export const ALIGN_ACTIONS: readonly AlignAction[] = [
  { label: 'Links ausrichten', icon: AlignStartVertical, horizontal: 'left', vertical: null },
  { label: 'Horizontal zentrieren', icon: AlignCenterVertical, horizontal: 'center', vertical: null },
  { label: 'Rechts ausrichten', icon: AlignEndVertical, horizontal: 'right', vertical: null },
  { label: 'Oben ausrichten', icon: AlignStartHorizontal, horizontal: null, vertical: 'top' },
  { label: 'Vertikal zentrieren', icon: AlignCenterHorizontal, horizontal: null, vertical: 'middle' },
  { label: 'Unten ausrichten', icon: AlignEndHorizontal, horizontal: null, vertical: 'bottom' },
]
