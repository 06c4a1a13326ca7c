import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type CoreStore, openDocumentStore } from './document-store.ts'
import { logFits } from './library-log.ts'

let folder: string
let file: string
let logged: string[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'radarez-damage-'))
  file = join(folder, 'library.sqlite')
  logged = []
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const open = (at = file) => openDocumentStore({ file: at, log: (line) => logged.push(line) })

/** Whatever holds a piece of a slideshow names it, since its texts repeat its id. */
function aDraft(number: number, day = 1) {
  const id = `draft-${String(number).padStart(4, '0')}`
  const body = `${id} `.repeat(100 + ((number * 37) % 900))
  return { id, workspaceId: 'main', title: id, updatedAt: `2026-01-0${day}`, slides: [{ title: id, body }] }
}
const DRAFTS = 400
function fill(store: CoreStore, day?: number): void {
  store.transaction(() => {
    for (let number = 0; number < DRAFTS; number++) store.put('draft', aDraft(number, day))
  })
}

/** What a crash leaves: the library and its log, as they are while the service runs. */
function crashed(store: CoreStore): void {
  const lost = join(folder, 'running')
  mkdirSync(lost)
  for (const end of ['', '-wal']) copyFileSync(file + end, join(lost, `library.sqlite${end}`))
  store.close()
  for (const end of ['', '-wal']) copyFileSync(join(lost, `library.sqlite${end}`), file + end)
}
const drafts = (store: CoreStore) =>
  new Map(store.list<{ id: string; updatedAt: string }>('draft').map((draft) => [draft.id, draft]))

test('a page overwritten anywhere costs no slideshow but those that lay in it', () => {
  const store = open()
  fill(store)
  for (let number = 0; number < DRAFTS; number += 3) store.put('draft', aDraft(number, 2))
  store.removeDoc('draft', aDraft(7).id)
  store.close()
  const sound = readFileSync(file)
  const pages = sound.length / 4096
  expect(pages).toBeGreaterThan(300)

  const pageAt = (number: number) => Math.floor(number) * 4096
  const places = Array.from({ length: 10 }, (_, tenth) => pageAt((pages * tenth) / 10))
  // Some rows of an index lie in the pages that lead to the others.
  const branch = Array.from({ length: pages }, (_, page) => page * 4096).find((at) => sound[at] === 2) ?? 0
  const row = branch + sound.readUInt16BE(branch + 12)
  const [named] = /draft-\d{4}/.exec(sound.toString('latin1', row, branch + 4096)) ?? []
  places.push(pageAt(sound.lastIndexOf(`{"id":"${named}"`) / 4096))

  for (const at of places) {
    const hit = new Set(sound.toString('latin1', at, at + 4096).match(/draft-\d{4}/g))
    const damaged = Buffer.from(sound)
    damaged.fill(0xa7, at, at + 4096)
    writeFileSync(file, damaged)
    logged = []
    const again = open()
    const left = drafts(again)
    for (let number = 0; number < DRAFTS; number++) {
      const draft = aDraft(number, number % 3 === 0 ? 2 : 1)
      if (number === 7) expect(left.has(draft.id)).toBe(false)
      else if (left.has(draft.id) || !hit.has(draft.id)) expect(left.get(draft.id)).toEqual(draft)
      else expect(logged).toContain(`Lost with the damage: draft ${draft.id}`)
    }
    const [note] = again.list<{ id: string; kept: string }>('library-repair')
    if (note) expect(readFileSync(join(folder, note.kept)).equals(damaged)).toBe(true)
    else expect(left.size).toBe(DRAFTS - 1)
    again.close()
  }
})

test('the only document of its kind is missed, too', () => {
  const store = open()
  fill(store)
  store.put('settings', { id: 'main', notes: 'my settings '.repeat(2000) })
  store.close()
  const damaged = readFileSync(file)
  const at = Math.floor(damaged.indexOf('my settings my settings') / 4096) * 4096
  damaged.fill(0xa7, at, at + 2 * 4096)
  writeFileSync(file, damaged)
  const again = open()
  const [note] = again.list<{ id: string; missing: object[] }>('library-repair')
  expect(note?.missing).toContainEqual({ kind: 'settings', id: 'main' })
  again.close()
})

interface Accident {
  name: string
  /** What happens to the files between two runs of the service. */
  happens: () => void
  /** The day of the slideshows that are there afterwards, and how many at least. */
  day: string
  atLeast: number
  says?: RegExp
  /** Nobody knows all that is missing. */
  isCut?: true
}

const accidents: Accident[] = [
  { name: 'nothing', happens: () => {}, day: '2026-01-03', atLeast: DRAFTS },
  {
    name: 'the log is gone',
    happens: () => rmSync(`${file}-wal`),
    day: '2026-01-02',
    atLeast: DRAFTS,
  },
  {
    name: 'the copy of another day was put back under the newer log',
    happens: () => copyFileSync(join(folder, 'copy.sqlite'), file),
    day: '2026-01-01',
    atLeast: DRAFTS,
    says: /set aside/,
  },
  {
    name: 'half of the file is left',
    happens() {
      rmSync(`${file}-wal`)
      writeFileSync(file, readFileSync(file).subarray(0, readFileSync(file).length / 2))
    },
    day: '2026-01-02',
    atLeast: DRAFTS / 3,
    says: /The library was damaged/,
    isCut: true,
  },
  {
    name: 'the first page is damaged, with newer changes in the log',
    happens: () => writeFileSync(file, Buffer.from(readFileSync(file)).fill(0, 0, 4096)),
    day: '2026-01-03',
    atLeast: DRAFTS,
  },
  {
    name: 'nothing of the file is left, with newer changes in the log',
    happens: () => writeFileSync(file, ''),
    day: '2026-01-03',
    atLeast: DRAFTS / 4,
    says: /The library was damaged/,
    isCut: true,
  },
]

for (const { name, happens, day, atLeast, says, isCut } of accidents) {
  test(`after a crash, ${name}: what can be read is there, and of one day`, () => {
    let store = open()
    fill(store, 1)
    store.close()
    copyFileSync(file, join(folder, 'copy.sqlite'))
    store = open()
    fill(store, 2)
    store.close()
    store = open()
    fill(store, 3)
    crashed(store)
    happens()
    logged = []
    const again = open()
    const left = drafts(again)
    expect(new Set([...left.values()].map(({ updatedAt }) => updatedAt))).toEqual(new Set([day]))
    expect(left.size).toBeGreaterThanOrEqual(atLeast)
    expect(logged.join('\n')).toMatch(says ?? /^$/)
    expect(again.list('library-repair').some((note) => note.isCut)).toBe(isCut === true)
    again.close()
    expect(readdirSync(folder).filter((entry) => /^library\.sqlite(-wal)?$/.test(entry))).toEqual([
      'library.sqlite',
    ])
  })
}

test('an empty file is a library to begin with where there never was one', () => {
  writeFileSync(file, '')
  open().close()
  writeFileSync(file, '')
  mkdirSync(join(folder, 'media'))
  open().close()
})

test('a library that was moved to a drive without an index for several programs opens, and keeps what is saved', () => {
  const first = open()
  first.put('draft', aDraft(1))
  first.close()
  // SQLite follows no link there.
  symlinkSync('nowhere', `${file}-shm`)
  const moved = open()
  moved.put('draft', aDraft(2))
  moved.close()
  expect(drafts(open()).size).toBe(2)
})

test('a library that is damaged on such a drive is repaired, too', () => {
  const store = open()
  fill(store)
  store.close()
  writeFileSync(file, readFileSync(file).fill(0xa7, 50 * 4096, 51 * 4096))
  symlinkSync('nowhere', `${file}-shm`)
  expect(drafts(open()).size).toBeGreaterThan(DRAFTS - 10)
})

test('a library that a backup program tidies and then reads at length stays the same one, and keeps what is saved', () => {
  const store = open()
  fill(store)
  // Such a change takes the log over.
  const tidy = () => store.transaction(() => store.put('settings', { id: 'main' }))
  tidy()
  const backup = new DatabaseSync(file)
  backup.exec('PRAGMA wal_checkpoint')
  store.put('draft', aDraft(1, 2))
  backup.exec('BEGIN; SELECT id FROM docs')
  tidy()
  store.put('draft', aDraft(2, 2))
  backup.close()
  crashed(store)
  const next = open()
  for (const number of [1, 2]) expect(drafts(next).get(aDraft(number).id)).toEqual(aDraft(number, 2))
  next.close()
  expect(logged).toEqual([])
})

test('a library of an early version that another program reads meanwhile keeps what is saved at its first start', () => {
  open().close()
  const backup = new DatabaseSync(file)
  backup.exec('PRAGMA user_version = 0; PRAGMA wal_checkpoint; BEGIN; SELECT id FROM docs')
  const store = open()
  store.put('draft', aDraft(1))
  backup.close()
  crashed(store)
  const next = open()
  expect([...drafts(next).keys()]).toEqual([aDraft(1).id])
  next.close()
  expect(logged).toEqual([])
})

test('the log of a library that another program still writes in is never taken for a foreign one', async () => {
  open().close()
  const log = new URL('./library-log.ts', import.meta.url).href
  const writes = `
    const { DatabaseSync } = require('node:sqlite')
    const { parentPort, workerData } = require('node:worker_threads')
    import(workerData.log).then(({ takeLogOver }) => {
      const library = new DatabaseSync(workerData.file)
      library.exec('PRAGMA synchronous = NORMAL; PRAGMA wal_autocheckpoint = 0')
      takeLogOver(library)
      parentPort.postMessage('writes')
      for (;;) takeLogOver(library)
    })`
  const other = new Worker(writes, { eval: true, workerData: { file, log } })
  try {
    await new Promise((resolve, reject) => other.once('message', resolve).once('error', reject))
    const seen = new Set<boolean | null>()
    for (const end = Date.now() + 1000; Date.now() < end; ) seen.add(logFits(file))
    expect(seen).toContain(true)
    expect(seen).not.toContain(false)
  } finally {
    await other.terminate()
  }
})
