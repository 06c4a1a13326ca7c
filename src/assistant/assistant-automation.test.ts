/*
 * Checks that the default closing text follows the language requested for the automation, not the
 * brand's German or the interface's English.
 */
import { expect, test } from 'vitest'
import { assistantAutomationInput } from './assistant-automation.ts'

test.each([
  ['de', 'Mehr in Loma'],
  ['en', 'More in Loma'],
  ['fr', 'Loma'],
])('an automation of a German brand in "%s" ends its posts with "%s"', (language, text) => {
  const workspace = { brand: 'Loma', contentLanguage: 'de' } as const
  const input = assistantAutomationInput({ language }, { workspace, locale: 'en', timezone: 'UTC' })
  expect(input).toMatchObject({ language, cta: { text } })
})
