import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { dropWishesBut, usePageWish, wishFor } from './page-wishes.ts'
import { setActiveWorkspace } from './workspace-scope.ts'

let taken: string[]

function Discover({ ready = true }: { ready?: boolean }) {
  usePageWish('discover', (wish) => {
    if (ready && 'search' in wish) taken.push(wish.search)
    return ready
  })
  return null
}

beforeEach(() => {
  taken = []
  vi.useFakeTimers({ toFake: ['Date'] })
})
afterEach(() => {
  vi.useRealTimers()
  setActiveWorkspace(null)
  dropWishesBut('')
})

const ask = (search: string) => wishFor('discover', { search, start: false })

const ways = [
  {
    name: 'an open page takes it at once',
    async walk() {
      await render(<Discover />)
      ask('tea')
    },
    takes: ['tea'],
  },
  {
    name: 'a page that opens later takes the newest, and once',
    async walk() {
      ask('coffee')
      ask('tea')
      const { unmount } = await render(<Discover />)
      await unmount()
      await render(<Discover />)
    },
    takes: ['tea'],
  },
  {
    name: 'it waits for a page that can’t take it yet',
    async walk() {
      const { rerender } = await render(<Discover ready={false} />)
      ask('tea')
      await rerender(<Discover />)
    },
    takes: ['tea'],
  },
  {
    name: 'whoever goes elsewhere wants it no more',
    async walk() {
      ask('tea')
      dropWishesBut('plan')
      await render(<Discover />)
    },
    takes: [],
  },
  {
    name: 'another brand never gets it',
    async walk() {
      ask('tea')
      setActiveWorkspace({ id: 'other', name: '' })
      await render(<Discover />)
    },
    takes: [],
  },
  {
    name: 'after two minutes it is forgotten',
    async walk() {
      ask('tea')
      vi.setSystemTime(Date.now() + 120_000)
      await render(<Discover />)
    },
    takes: [],
  },
]
for (const { name, walk, takes } of ways) {
  test(`what a page is asked for: ${name}`, async () => {
    await walk()
    await expect.poll(() => taken).toEqual(takes)
  })
}
