import { expect, test } from 'vitest'
import { nameComputer } from './computer-name.ts'

const cases = [
  ['en', "It stays in your Mac's Keychain.", "It stays in your computer's Keychain."],
  ['en', 'Your Mac is asleep. Is it your Mac?', 'Your computer is asleep. Is it your computer?'],
  ['de', 'Im Schlüsselbund deines Macs.', 'Im Schlüsselbund deines Computers.'],
  ['en', 'Keys stay in the macOS Keychain.', 'Keys stay in the system Keychain.'],
  ['de', 'Schlüssel bleiben im macOS-Schlüsselbund.', 'Schlüssel bleiben im System-Schlüsselbund.'],
] as const
for (const [locale, text, named] of cases) {
  test(`away from a Mac: ${named}`, () => expect(nameComputer(text, locale)).toBe(named))
}
