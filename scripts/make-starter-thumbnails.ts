// Makes the small pictures beside the starter photos: run it after adding or changing a photo.

import { mkdir, readdir } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import sharp from 'sharp'

const photos = fileURLToPath(new URL('../public/ui/starter/', import.meta.url))
const thumbnails = `${photos}thumbs/`
// Sharp on a card of 180 pixels on a dense screen.
const WIDTH = 360

await mkdir(thumbnails, { recursive: true })
for (const name of await readdir(photos)) {
  if (!name.endsWith('.jpg')) continue
  await sharp(photos + name)
    .resize({ width: WIDTH })
    .jpeg({ quality: 74, mozjpeg: true })
    .toFile(thumbnails + name)
}
