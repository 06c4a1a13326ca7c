import { ICON_CATALOG } from './icon-geometry.ts'
import { DEFAULT_ICON_NAME, type IconData, isIconName } from './icons.ts'

// Apart from the icons' names: what opens a slideshow needs those, but draws nothing yet.

export function iconData(name: unknown): IconData {
  return ICON_CATALOG[isIconName(name) ? name : DEFAULT_ICON_NAME]
}

export function iconNodes(name: unknown): IconData['node'] {
  return iconData(name).node
}
