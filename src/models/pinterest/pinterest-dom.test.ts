import { expect, test } from 'vitest'
import { isPinImage, normalizeBoardUrl, searchUrl } from './pinterest-address.ts'
import { largestFromSrcset, type PinRecord, pageResult, parsePinRecords } from './pinterest-dom.ts'

const image = (size: string, name = 'a') => `https://i.pinimg.com/${size}/1/2/3/${name}.jpg`
const aRecord = (changes: Partial<PinRecord> = {}): PinRecord => ({
  href: '/pin/900001/',
  src: image('236x'),
  srcset: '',
  alt: ' Tee \n trinken ',
  width: 236,
  height: 0,
  ...changes,
})

test('a search is tidy and short', () => {
  expect(searchUrl('  Tee &\n Kuchen ')).toBe('https://www.pinterest.com/search/pins/?q=Tee%20%26%20Kuchen')
  expect(searchUrl('x'.repeat(200))).toHaveLength(searchUrl('x').length + 119)
  expect(() => searchUrl('  ')).toThrow('Gib einen Suchbegriff ein.')
})

const boards = {
  'https://www.pinterest.de/loma/tee/?x=1': 'https://www.pinterest.com/loma/tee/',
  'https://www.pinterest.ie/loma/tee/': 'https://www.pinterest.com/loma/tee/',
  'https://pinterest.com/loma/tee/gruen': 'https://www.pinterest.com/loma/tee/gruen/',
  'https://www.pinterest.com/loma/': null,
  'https://www.pinterest.com/loma/a/b/c/': null,
  'https://www.pinterest.com/Search/pins/': null,
  'https://www.pinterest.com.example.com/loma/tee/': null,
}
for (const [address, board] of Object.entries(boards)) {
  test(`${address} is ${board ? 'a' : 'no'} board`, () => expect(normalizeBoardUrl(address)).toBe(board))
}

test('only images of pins are taken, each in the sizes that are needed', () => {
  const [pin, titled, ...others] = parsePinRecords([
    aRecord(),
    aRecord({ href: 'https://www.pinterest.com/pin/900001/?x=1' }),
    aRecord({ href: '/pin/900002/', src: image('75x75_RS') }),
    aRecord({ href: '/pin/900003/', src: 'https://example.com/236x/1/2/3/a.jpg' }),
    aRecord({ href: '/pin/12/' }),
    aRecord({ href: '/pin/gr%C3%BCner-tee--900004/' }),
  ])
  expect(others).toEqual([])
  expect(titled?.pinUrl).toBe('https://www.pinterest.com/pin/900004/')
  expect(pin).toEqual({
    id: '900001',
    pinUrl: 'https://www.pinterest.com/pin/900001/',
    thumbUrl: image('474x'),
    imageUrl: image('originals'),
    fallbackUrl: image('736x'),
    alt: 'Tee trinken',
    width: 236,
    height: null,
  })
  expect(isPinImage('http://i.pinimg.com/236x/1/2/3/a.jpg')).toBe(false)
})

test('an original keeps its own type, which its smaller copies do not have', () => {
  const original = image('originals').replace('jpg', 'png')
  const srcset = `${image('236x')} 1x, ${image('474x')} 2x, ${image('736x')} 3x, ${original} 4x`
  expect(parsePinRecords([aRecord({ srcset })])).toMatchObject([
    { thumbUrl: image('474x'), imageUrl: original, fallbackUrl: image('736x') },
  ])
})

test('the widest image wins, else the first', () => {
  expect(largestFromSrcset(`${image('236x')} 236w, ${image('736x')} 736w`)).toBe(image('736x'))
  expect(largestFromSrcset(`${image('236x')} 1x, ${image('736x')} 2x`)).toBe(image('236x'))
})

const url = 'https://www.pinterest.com/search/pins/?q=tee'
const walls = [
  { name: 'a wall without pins', report: { url, records: [], loginWall: true }, gives: [true, false] },
  {
    name: 'a wall above pins',
    report: { url, records: [aRecord()], loginWall: true },
    gives: [false, true],
  },
  {
    name: 'the sign-in page',
    report: { url: 'https://www.pinterest.com/login/', records: [aRecord()], loginWall: false },
    gives: [true, false],
  },
]
for (const { name, report, gives } of walls) {
  test(`${name}: needs a sign-in ${gives[0]}, is limited ${gives[1]}`, () => {
    const { needsLogin, limited } = pageResult(report, [])
    expect([needsLogin, limited]).toEqual(gives)
  })
}
