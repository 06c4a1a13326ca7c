import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { usePostChoices } from './kept-choices.ts'

test('what was chosen for a post is forgotten with it, also where the planned one that it began from still waits', async () => {
  const atHand = { purpose: 'renews planned', renewed: ['tiktok'] }
  const { result, act, unmount } = await renderHook(() => usePostChoices('deck', atHand))
  const chosen = { accounts: { tiktok: 'second' } }
  await act(() => result.current.pick(chosen))
  await unmount()
  const back = await renderHook(() => usePostChoices('deck', atHand))
  expect(back.result.current.picked).toMatchObject(chosen)
  await back.act(() => back.result.current.forget())
  expect(back.result.current.picked.accounts).toEqual({})
})
