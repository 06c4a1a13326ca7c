import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ignoreStrayPresses } from '../../../kit/stray-presses.ts'
import type { WaitingIdea } from '../../../models/creator/waiting-idea.ts'
import { WaitingIdeas } from './WaitingIdeas.tsx'

const written = ['Regentage', 'Nachtzüge', 'Waldwege'].map((topic) => ({ id: topic, topic }) as WaitingIdea)

function Waiting() {
  const [ideas, setIdeas] = useState(written)
  const drop = (gone: WaitingIdea) => setIdeas(ideas.filter((idea) => idea !== gone))
  return <WaitingIdeas ideas={ideas} onTake={drop} onRemove={drop} />
}

test('a double click on an idea from the phone takes or removes that one, not the next in its place', async () => {
  ignoreStrayPresses()
  await render(<Waiting />)
  await page.getByRole('button', { name: 'Regentage' }).dblClick()
  await expect.element(page.getByRole('listitem')).toHaveLength(2)
  await page.getByRole('button', { name: 'Idee entfernen' }).first().dblClick()
  await expect.element(page.getByRole('listitem')).toHaveLength(1)
})
