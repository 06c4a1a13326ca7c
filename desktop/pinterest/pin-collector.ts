import type { PageReport } from '../../src/models/pinterest/pinterest-dom.ts'

/** Runs inside the page and only reads. */
function collectPinterestDom(): PageReport {
  const signInParts = [
    ...['fullPageSignupModal', 'signup', 'login-modal'].map((name) => `[data-test-id="${name}"]`),
    'form[action*="login"] input[type="password"]',
    '[role="dialog"] input[type="password"]',
  ]
  const links = [...document.querySelectorAll('a[href*="/pin/"]')]
  return {
    url: location.href,
    records: links.flatMap((link) => {
      const image = link.querySelector('img')
      if (!image) return []
      const attribute = (name: string) => image.getAttribute(name) ?? ''
      return {
        href: link.getAttribute('href') ?? '',
        src: image.currentSrc || attribute('src') || attribute('data-src'),
        srcset: attribute('srcset') || attribute('data-srcset'),
        alt: image.alt,
        width: image.naturalWidth || Number(attribute('width')) || 0,
        height: image.naturalHeight || Number(attribute('height')) || 0,
      }
    }),
    loginWall: document.querySelector(signInParts.join(', ')) !== null,
  }
}

export const COLLECTOR_SOURCE = `(${collectPinterestDom})()`
