import { useEffect, useState } from 'react'

const WIDTH = 216
const HEIGHT = 384
const MOST = 80

const copies = new Map<string, Promise<string>>()

/** A picture too soft to be taken for the new one; empty when it can't be had. */
function blurredPreview(address: string): Promise<string> {
  const known = copies.get(address)
  if (known) return known
  const copy = blur(address).catch(() => '')
  copies.set(address, copy)
  const [oldest] = copies.keys()
  if (copies.size > MOST && oldest) copies.delete(oldest)
  return copy
}

async function blur(address: string): Promise<string> {
  const picture = new Image()
  picture.src = address
  await picture.decode()
  const canvas = document.createElement('canvas')
  canvas.width = WIDTH
  canvas.height = HEIGHT
  const context = canvas.getContext('2d')!
  // A little larger: the blur leaves no soft edge.
  const scale = Math.max(WIDTH / picture.naturalWidth, HEIGHT / picture.naturalHeight) * 1.12
  const width = picture.naturalWidth * scale
  const height = picture.naturalHeight * scale
  context.filter = 'blur(9px) saturate(1.1)'
  context.drawImage(picture, (WIDTH - width) / 2, (HEIGHT - height) / 2, width, height)
  return canvas.toDataURL('image/jpeg', 0.72)
}

/** Soft copies of the pictures, all at once as soon as they are there. */
export function useBlurredPreviews(addresses: readonly string[], enabled: boolean): readonly string[] {
  const key = enabled ? addresses.join('\n') : ''
  const [blurred, setBlurred] = useState<readonly string[]>([])
  useEffect(() => {
    if (!key) return
    let isWanted = true
    Promise.all(key.split('\n').map(blurredPreview)).then((all) => isWanted && setBlurred(all))
    return () => {
      isWanted = false
    }
  }, [key])
  return key ? blurred : []
}
