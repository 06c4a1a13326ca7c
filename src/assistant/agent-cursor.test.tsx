import { expect, test, vi } from 'vitest'
import { moveAgentCursor } from './agent-cursor.ts'

test('the assistant goes on at once where nobody sees its pointer: each of its pauses takes a second there', async () => {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.body.innerHTML = '<button>Next</button>'
  const pauses = vi.spyOn(window, 'setTimeout')
  await moveAgentCursor('button')
  expect(pauses).not.toHaveBeenCalled()
})
