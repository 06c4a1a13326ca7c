import {
  CalendarDays,
  ChartNoAxesColumn,
  Compass,
  GalleryVerticalEnd,
  House,
  type IconNode,
  LayoutTemplate,
} from 'lucide'
import type { PageId } from '../../models/navigation/app-pages.ts'

export const PAGE_ICONS: Partial<Record<PageId, IconNode>> = {
  workspace: House,
  discover: Compass,
  resources: LayoutTemplate,
  library: GalleryVerticalEnd,
  plan: CalendarDays,
  results: ChartNoAxesColumn,
}
