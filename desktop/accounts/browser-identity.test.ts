import { expect, test } from 'vitest'
import { chromeUserAgent, permissionAllowed, pinterestLoginZoom } from './browser-identity.ts'

test('the agent is that of an ordinary Chrome on the same system', () => {
  const ours =
    'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 Radarez/3.0.2 Chrome/140.0.1.2 Electron/45.8.2 Safari/537.36'
  const tail = 'AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36'
  expect(chromeUserAgent(ours)).toBe(`Mozilla/5.0 (X11; Linux x86_64) ${tail}`)
  expect(chromeUserAgent('Radarez', '140.0.1.2')).toBe(
    `Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) ${tail}`,
  )
  expect(() => chromeUserAgent('Radarez')).toThrow('Chromium version unknown.')
})

const captcha = 'https://www.google.com/recaptcha/api2/anchor'
const pins = 'https://www.pinterest.com/login/'
const questions = [
  { permission: 'storage-access', requestingUrl: captcha, topUrl: pins, allowed: true },
  { permission: 'notifications', requestingUrl: captcha, topUrl: pins, allowed: false },
  { permission: 'storage-access', requestingUrl: captcha, topUrl: 'https://www.tiktok.com/', allowed: false },
  {
    permission: 'storage-access',
    requestingUrl: 'https://www.google.com:8443/recaptcha/',
    topUrl: pins,
    allowed: false,
  },
  {
    permission: 'storage-access',
    requestingUrl: 'https://www.google.com/recaptchas',
    topUrl: pins,
    allowed: false,
  },
]
for (const { allowed, ...question } of questions) {
  test(`${question.permission} for ${question.requestingUrl} on ${question.topUrl} is ${allowed ? 'granted' : 'denied'}`, () =>
    expect(permissionAllowed(question)).toBe(allowed))
}

test('the sign-in card of the picture platform shrinks until it fits', () => {
  const zoom = (width: number, height: number, address = pins) =>
    pinterestLoginZoom(address, { width, height })
  expect([zoom(900, 546), zoom(500, 400), zoom(1400, 900)]).toEqual([0.76, 0.67, 1])
  expect(zoom(500, 400, 'https://www.pinterest.com/pin/1/')).toBe(1)
})
