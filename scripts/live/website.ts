import { setTimeout as wait } from 'node:timers/promises'
import type { PageAnswer } from '../../tests/support/platform-pages.ts'

export const WEBSITE = 'teehaus-loma.de'

const mark = (color: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><circle cx="32" cy="32" r="28" fill="${color}"/></svg>`

/** A small shop's own site, to fill in a brand from. What it says can be changed, as by its owner. */
export function createWebsite() {
  const site = {
    name: 'Teehaus Loma',
    about: 'Tee für ruhige Morgen, von Hand gemischt in Freiburg und in drei Tagen bei dir.',
    color: '#2f6b4f',
    lang: 'de',
    delayMs: 0,
    isDown: false,
  }
  return {
    site,
    async answer(path: string): Promise<string | PageAnswer | undefined> {
      await wait(site.delayMs)
      if (site.isDown) return { breaksOff: true }
      if (path === '/logo.svg') return { type: 'image/svg+xml', body: mark(site.color) }
      if (path !== '/') return undefined
      return `<!doctype html><html lang="${site.lang}"><title>${site.name} | Tee</title>
        <meta name="description" content="${site.about}"><meta name="theme-color" content="${site.color}">
        <link rel="icon" type="image/svg+xml" href="/logo.svg">
        <h1>${site.name}</h1><p>${site.about} ${site.about}</p></html>`
    },
  }
}
