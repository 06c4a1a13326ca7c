import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { BrandWebsiteReview } from './BrandWebsiteReview.tsx'

test('the logo that a brand has may stay, whatever its website shows', async () => {
  const apply = vi.fn(async () => {})
  const analysis = { proposal: { name: 'Loma' }, logos: [{ url: '/brand/found.png' }] }
  await render(
    <BrandWebsiteReview
      analysis={analysis}
      current={{ brand: 'Meins', logo: '/brand/own.png' }}
      onApply={apply}
      onClose={() => {}}
    />,
  )
  await page.getByRole('radio', { name: 'Logo 2' }).click()
  await page.getByRole('button', { name: 'Speichern' }).click()
  expect(apply).toHaveBeenCalledWith({ brand: 'Loma', name: 'Loma' })
})

test('a brand keeps its logo, and shows it, where its website has none', async () => {
  const notices = ['Kein Logo gefunden. Der Anfangsbuchstabe bleibt.']
  await render(
    <BrandWebsiteReview
      analysis={{ proposal: { name: 'Loma' }, logos: [], notices }}
      current={{ brand: 'Meins', logo: '/brand/own.png' }}
      onApply={async () => {}}
      onClose={() => {}}
    />,
  )
  await expect.element(page.getByRole('radio', { name: 'Logo 1' })).toBeChecked()
  await expect.element(page.getByText('Der Anfangsbuchstabe bleibt.')).not.toBeInTheDocument()
})
