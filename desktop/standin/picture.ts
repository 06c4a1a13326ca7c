import sharp from 'sharp'
import { type BaseWindow, BrowserWindow, type View, WebContentsView } from './views.ts'

/** What a person would see of the window: its visible views in their order, as a PNG. */
export async function pictureOf(window: BaseWindow): Promise<Buffer> {
  if (window instanceof BrowserWindow) return window.webContents.picture()
  const { width, height } = window.getContentBounds()
  const visible = window.contentView.children.filter((view) => view.getVisible())
  const layers = await Promise.all(visible.map((view) => layerOf(view, { width, height })))
  return sharp({ create: { width, height, channels: 3, background: '#0a0a0a' } })
    .composite(layers.flat())
    .png()
    .toBuffer()
}

async function layerOf(view: View, { width, height }: { width: number; height: number }) {
  if (!(view instanceof WebContentsView) || !view.webContents) return []
  const { x, y, ...size } = view.getBounds()
  const seen = { width: Math.min(size.width, width - x), height: Math.min(size.height, height - y) }
  if (seen.width < 1 || seen.height < 1) return []
  const picture = await sharp(await view.webContents.picture())
    .resize({ ...seen, fit: 'cover', position: 'left top' })
    .toBuffer()
  return [{ input: picture, left: x, top: y }]
}
