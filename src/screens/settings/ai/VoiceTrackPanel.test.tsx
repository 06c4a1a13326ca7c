import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { LocaleProvider } from '../../../clients/LocaleProvider.tsx'
import { speak } from '../../../clients/voice-tracks.ts'
import { VoiceTrackPanel } from './VoiceTrackPanel.tsx'

afterEach(() => vi.unstubAllGlobals())

test('why a paid voice failed is told to whoever comes back, and not again once they have read it', async () => {
  vi.stubGlobal('fetch', async (url: string) => {
    return String(url).includes('ai/voice')
      ? Response.json({ error: 'Quota used up.' }, { status: 402 })
      : Response.json({})
  })
  const open = () =>
    render(
      <LocaleProvider>
        <VoiceTrackPanel configured />
      </LocaleProvider>,
    )
  await expect(speak({ text: 'Warm bread.', voiceId: 'v', model: '' })).rejects.toThrow()

  const first = await open()
  await expect.element(first.getByText('Quota used up.')).toBeVisible()
  await first.unmount()

  const second = await open()
  await expect.element(second.getByRole('textbox')).toHaveValue('Warm bread.')
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(second.getByText('Quota used up.').query()).toBeNull()
})

test('a paid voice stays when the next one fails, also for whoever looked elsewhere meanwhile', async () => {
  const asset = { url: '/api/ai/assets/first.mp3', name: 'First' }
  let answer = () => Response.json({ asset }, { status: 201 })
  vi.stubGlobal('fetch', async () => answer())
  await speak({ text: 'Warm bread.', voiceId: 'v', model: '' })
  answer = () => Response.json({ error: 'Quota used up.' }, { status: 402 })
  await expect(speak({ text: 'Warm rolls.', voiceId: 'v', model: '' })).rejects.toThrow()

  const open = () =>
    render(
      <LocaleProvider>
        <VoiceTrackPanel configured />
      </LocaleProvider>,
    )
  const panel = await open()
  await expect.element(panel.getByText('Quota used up.')).toBeVisible()
  await expect.element(panel.getByRole('link')).toHaveAttribute('href', asset.url)

  answer = () => Response.json({ error: 'Too many requests.' }, { status: 429 })
  await panel.getByRole('button').last().click()
  await expect.element(panel.getByText('Too many requests.')).toBeVisible()
  await expect.element(panel.getByRole('link')).toHaveAttribute('href', asset.url)

  // It says other words than those that are still to be spoken.
  await panel.unmount()
  const later = await open()
  await expect.element(later.getByRole('textbox')).toHaveValue('Warm rolls.')
  expect(later.getByRole('status').element().textContent).not.toMatch(/erstellt|created/)
})

test('an account without a voice is told so, and what helps', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ configured: true, voices: [] }))
  const panel = await render(
    <LocaleProvider>
      <VoiceTrackPanel configured />
    </LocaleProvider>,
  )
  await panel.getByRole('button').first().click()
  await expect.element(panel.getByText(/ElevenLabs.*„Voices“|ElevenLabs.*“Voices”/)).toBeVisible()
})
