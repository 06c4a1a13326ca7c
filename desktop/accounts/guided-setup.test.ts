import { expect, test } from 'vitest'
import { protonInboxReached, protonSignupPage, protonUrl } from './guided-setup.ts'

const addresses = {
  'https://account.proton.me/mail/signup?plan=free': { isTheirs: true, isSignup: true, isInbox: false },
  'https://account.proton.me/login': { isTheirs: true, isSignup: false, isInbox: false },
  'https://mail.proton.me/u/0/inbox': { isTheirs: true, isSignup: false, isInbox: true },
  'https://mail.proton.me/Login': { isTheirs: true, isSignup: false, isInbox: false },
  'https://mail.proton.me.example.com/inbox': { isTheirs: false, isSignup: false, isInbox: false },
  'https://notproton.me/': { isTheirs: false, isSignup: false, isInbox: false },
  'http://mail.proton.me/inbox': { isTheirs: false, isSignup: false, isInbox: false },
}
for (const [address, expected] of Object.entries(addresses)) {
  test(`${address} is read for what it is`, () =>
    expect({
      isTheirs: protonUrl(address),
      isSignup: protonSignupPage(address),
      isInbox: protonInboxReached(address),
    }).toEqual(expected))
}
