import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { publishBrandContentLanguage, useBrandContentLanguage } from './brand-content-language.ts'

let renders = 0
function Language() {
  const { setting, language } = useBrandContentLanguage()
  renders += 1
  return <p>{`${setting} is ${language}`}</p>
}

test('a view follows the language of the open brand', async () => {
  const screen = await render(<Language />)
  await expect.element(screen.getByText('auto is en')).toBeVisible()
  publishBrandContentLanguage('DE')
  await expect.element(screen.getByText('de is de')).toBeVisible()
  const before = renders
  publishBrandContentLanguage('de')
  publishBrandContentLanguage('xx')
  await expect.element(screen.getByText('auto is en')).toBeVisible()
  expect(renders).toBe(before + 1)
})
