import { beforeEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { BrandState } from '../../clients/state-reader.ts'
import { scopedStorage } from '../../clients/workspace-scope.ts'
import { draftCard } from '../../models/drafts/draft-card.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { AppController } from '../controller/app-types.ts'
import { createApp } from '../controller/create-app.ts'
import { dropUnsaved, stashUnsavedDraft } from './unsaved-drafts.ts'
import { useKeptCards } from './use-kept-cards.ts'

beforeEach(() => localStorage.clear())

function Titles({ app }: { app: AppController }) {
  return useKeptCards(app).map(({ title, keptHere }) => `${title}${keptHere ? ' (here)' : ''}`)
}

test('a list shows what only this device knows until the service has it', async () => {
  const draft = { id: 'd1', title: 'Old', updatedAt: '1', slides: [{ title: 'Old', body: '' }] } as Draft
  const app = createApp({ id: 'main', name: 'Loma' })
  app.update({ brandState: { drafts: [draftCard(draft)] } as unknown as BrandState })
  const { container } = await render(<Titles app={app} />)
  const device = scopedStorage(localStorage, 'main')
  stashUnsavedDraft(device, { ...draft, title: 'New' })
  await expect.poll(() => container.textContent).toBe('New (here)')
  const [[key, kept] = []] = Object.entries(localStorage)
  dropUnsaved(device, 'd1')
  await expect.poll(() => container.textContent).toBe('Old')

  // Another window keeps its edits on the same device, and saves them.
  const other = document.body.appendChild(document.createElement('iframe')).contentWindow!
  other.localStorage.setItem(String(key), String(kept))
  await expect.poll(() => container.textContent).toBe('New (here)')
  other.localStorage.setItem(String(key), '[]')
  await expect.poll(() => container.textContent).toBe('Old')
})
