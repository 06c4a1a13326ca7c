import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { getFormattingLocale } from '../locales/translate.ts'
import { LocaleProvider, useLocale } from './LocaleProvider.tsx'

const shown = new Set<string>()

function Notice() {
  const { t, setLocale } = useLocale()
  shown.add(`${t('Abbrechen')} ${getFormattingLocale()}`)
  return (
    <button type="button" onClick={() => setLocale('en')}>
      {t('Abbrechen')}
    </button>
  )
}

test('texts and dates change their language together', async () => {
  localStorage.setItem('radarez:locale', 'de')
  await render(
    <LocaleProvider>
      <Notice />
    </LocaleProvider>,
  )
  await page.getByRole('button', { name: 'Abbrechen' }).click()
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toBeVisible()
  expect([...shown]).toEqual(['Abbrechen de-DE', 'Cancel en-US'])
})
