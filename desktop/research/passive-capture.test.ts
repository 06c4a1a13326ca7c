import { expect, test } from 'vitest'
import { itemFrom } from './api-items.ts'
import { createResearchApiStore } from './passive-capture.ts'

const site = 'https://www.tiktok.com'
const searchFor = (keyword: string) => `${site}/api/search/item/full/?keyword=${keyword}`
const gridOf = (order: number) => `${site}/api/post/item_list/?post_item_list_request_type=${order}`
const idOf = (number: number) => String(7_300_000_000 + number)
const anItem = (number: number, fields: object = {}) => ({
  id: idOf(number),
  author: { uniqueId: 'Maker' },
  stats: { playCount: 100 * number },
  imagePost: { images: [{ imageURL: { urlList: ['https://cdn.example/1.jpeg'] } }] },
  ...fields,
})

test('a post is read from every form in which the platform sends it', () => {
  const older = {
    aweme_info: {
      aweme_id: '7300000001',
      author: { unique_id: '@Old.One' },
      statistics: { play_count: '12', digg_count: -1, comment_count: null, share_count: '' },
      image_post_info: {
        images: [
          { display_image: { url_list: ['https://cdn.example/a.heic~x', 'https://cdn.example/a.jpeg'] } },
          { display_image: { url_list: ['https://cdn.example/b.avif?x'] } },
        ],
      },
      is_top: 1,
    },
  }
  expect(itemFrom(older)).toMatchObject({
    id: '7300000001',
    handle: 'old.one',
    views: 12,
    likes: null,
    comments: null,
    shares: null,
    slides: ['https://cdn.example/a.jpeg'],
    photo: true,
    pinned: true,
  })
  expect(itemFrom(anItem(1, { stats: { diggCount: 5 } }))).toBeNull()
  expect(itemFrom(anItem(1, { id: '12' }))).toBeNull()
})

test.each([
  { title: 'Sleep', desc: 'Sleep better #sleep', caption: 'Sleep better #sleep' },
  { title: 'Sleep', desc: 'Sleepless nights', caption: 'Sleep\nSleepless nights' },
  { title: 'Sleep', desc: '', caption: 'Sleep' },
])('a title that its description repeats is read once: $caption', ({ title, desc, caption }) => {
  expect(itemFrom(anItem(1, { desc, imagePost: { title } }))).toMatchObject({ caption })
})

test('a search says how far it has come', () => {
  const store = createResearchApiStore()
  expect(store.searchState('tea')).toBeNull()
  store.ingest({ data: [{ item: anItem(1) }, { item: anItem(2) }] }, searchFor('Tea'))
  store.ingest({ data: [{ item: anItem(2) }], has_more: 0 }, searchFor('tea'))
  expect(store.searchState(' TEA ')).toEqual({ version: 2, hasMore: false, count: 2 })
})

test.each([
  ['service_empty', false],
  ['verify_check', true],
  ['antispam_check', true],
])('an empty list for "%s" says that there may be more: %s', (search_nil_type, hasMore) => {
  const store = createResearchApiStore()
  store.ingest({ item_list: [], has_more: 0, search_nil_info: { search_nil_type } }, searchFor('tea'))
  expect(store.searchState('tea')).toMatchObject({ hasMore, count: 0 })
})

test('memory stays bounded, and what was seen last stays', () => {
  const store = createResearchApiStore()
  const batch = (from: number, count: number) => ({
    items: Array.from({ length: count }, (_, index) => anItem(from + index)),
  })
  store.ingest(batch(0, 4000), searchFor('tea'))
  store.ingest(batch(0, 1), searchFor('tea'))
  store.ingest(batch(4000, 1), searchFor('tea'))
  expect(store.size()).toBe(4000)
  expect(store.searchState('tea')?.count).toBe(600)
  const read = (number: number) =>
    store.enrich({ posts: [{ url: `${site}/@maker/photo/${idOf(number)}` }] }, `${site}/@maker`)
  expect(read(0)).toMatchObject({ posts: [{ views: '0' }] })
  expect(read(1)).not.toMatchObject({ posts: [{ views: '100' }] })
})

test("a creator's usual reach comes from their own latest posts alone", () => {
  const store = createResearchApiStore()
  store.ingest({ itemList: [anItem(9)] }, gridOf(1))
  const items = [anItem(1, { isPinnedItem: true }), anItem(2), anItem(3, { author: { uniqueId: 'guest' } })]
  store.ingest({ itemList: items }, gridOf(0))
  const rows = [
    { id: idOf(1), views: 100, pinned: true },
    { id: idOf(2), views: 200 },
  ]
  expect(store.enrich({ posts: [] }, `${site}/@MAKER/?lang=de`)).toEqual({ posts: [], apiBaseline: rows })
  expect(store.enrich({ posts: [] }, `${site}/@maker/photo/1`)).toEqual({ posts: [] })

  // Days later.
  store.beginPage(`${site}/@Maker`)
  store.ingest({ itemList: [anItem(4), anItem(2, { stats: { playCount: 900 } })] }, gridOf(0))
  const later = [
    { id: idOf(4), views: 400 },
    { id: idOf(2), views: 900 },
  ]
  expect(store.enrich({ posts: [] }, `${site}/@maker`)).toEqual({ posts: [], apiBaseline: later })
})

test('what a page shows is completed, and a blocked page gains no posts', () => {
  const store = createResearchApiStore({ now: () => '2026-12-01T10:00:00.000Z' })
  store.ingest({ data: [{ item: anItem(1) }, { item: anItem(2) }] }, searchFor('tea'))
  const slides = ['https://cdn.example/own.jpeg']
  const reading = {
    posts: [{ url: `${site}/@maker/photo/${idOf(1)}`, type: 'unknown', views: null, slides }],
  }
  const address = `${site}/search/photo?q=Tea`
  expect(store.enrich(reading, address)).toMatchObject({
    posts: [
      { type: 'photo', views: '100', slides, raw: { slideCount: 1, viewMetricKind: 'tiktok-data' } },
      { url: `${site}/@maker/photo/${idOf(2)}`, views: '200', raw: { slidesSource: 'tiktok-data' } },
    ],
  })
  expect(store.enrich({ ...reading, blocked: true }, address)).toMatchObject({ posts: [{ views: '100' }] })
})

test('pictures whose addresses were named hours ago are read off their page again', () => {
  let time = '2026-12-01T10:00:00.000Z'
  const store = createResearchApiStore({ now: () => time })
  store.ingest({ data: [{ item: anItem(1) }] }, searchFor('tea'))
  const address = `${site}/@maker/photo/${idOf(1)}`
  const slidesOf = () => store.enrich({ posts: [{ url: address, slides: [] }] }, address)
  expect(slidesOf()).toMatchObject({ posts: [{ views: '100', slides: [expect.any(String)] }] })
  time = '2026-12-01T19:00:00.000Z'
  expect(slidesOf()).toMatchObject({ posts: [{ views: '100', slides: [] }] })
})

test('a post whose time fits into no date is found without it, and so are all others', () => {
  const store = createResearchApiStore()
  // In microseconds.
  const odd = anItem(1, { createTime: 1_760_000_000_000_000 })
  store.ingest(
    { data: [{ item: odd }, { item: anItem(2, { createTime: 1_760_000_000 }) }] },
    searchFor('tea'),
  )
  const { posts } = store.enrich({ posts: [] }, `${site}/search/photo?q=tea`) as { posts: object[] }
  expect(posts).toMatchObject([{ views: '100' }, { postedAt: '2025-10-09T08:53:20.000Z' }])
  expect(posts[0]).not.toHaveProperty('postedAt')
})
