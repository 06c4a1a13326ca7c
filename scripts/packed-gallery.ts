import type { Plugin } from 'vite'
import { root } from './import-graph.ts'

export const GALLERY = `${root}src/models/starter/gallery-templates.ts`

/** Puts the finished list of covers in place of the module that makes it from all starter templates. */
export function packedGallery(): Plugin {
  return {
    name: 'packed-gallery',
    apply: 'build',
    async load(id) {
      if (id !== GALLERY) return
      const { GALLERY_TEMPLATES } = await import(`file://${id}`)
      const list = JSON.stringify(GALLERY_TEMPLATES)
      return `export const GALLERY_TEMPLATES = JSON.parse(${JSON.stringify(list)})`
    },
  }
}
