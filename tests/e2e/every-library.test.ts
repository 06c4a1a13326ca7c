/*
 * Runs the real service on data folders in the temporary directory, does something to
 * library.sqlite, its folder or its disk, and checks what people are then told and what is still
 * stored. A test usually fills a library through the store or over HTTP, ends the service, copies,
 * cuts or replaces files, and starts it again. Answers are read from HTTP responses, from the
 * rendered repair notice, from a browser page, or by opening the store in the test process. That
 * last way and the file copies come after the service has ended, so that the file is complete and
 * has no other user. Some suites share one service or one home folder between their cases, so the
 * order of steps in their hooks matters.
 */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import {
  chmod,
  copyFile,
  cp,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { type CoreStore, openDocumentStore } from '../../server/core/document-store.ts'
import { createLibraryAge } from '../../server/core/library-age.ts'
import { openWorkRecords } from '../../server/youtube/workflow-records.ts'
import { createYoutubeAccounts } from '../../server/youtube/youtube-accounts.ts'
import type { AppController } from '../../src/app/controller/app-types.ts'
import { creationRuns } from '../../src/app/controller/brand-state-loop.ts'
import RepairNotice from '../../src/app/shell/RepairNotice.tsx'
import { sendRequest } from '../../src/clients/publication-recovery.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { PublicationRecord } from '../../src/models/publishing/publication-types.ts'
import { exportPlan } from '../../src/models/video/export-plan.ts'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import { sendAsDesktop } from '../support/desktop-in-page.ts'
import { makePost, planPost } from '../support/make-post.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { aReviewedRequest, aSlidePicture } from '../support/publishing.ts'
import { canMount, whileLocked, whileReadOnly } from '../support/read-only-disk.ts'
import { type RunningService, startService } from '../support/start-service.ts'

// Every state in which somebody may find their library: what they are told, what helps, and that nothing is lost. Three
// tables: what keeps it from opening, what happens to it while it is open, and what became of it since it was last open.

afterAll(closeBrowser)

/** A folder for one test. */
async function aFolder(): Promise<string> {
  // The hook needs a running test, so code in beforeAll makes and removes its folders itself. Such
  // hooks run in reverse order: a service.kill registered later comes before this removal.
  const folder = await mkdtemp(join(tmpdir(), 'radarez-library-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  return folder
}

/**
 * Waits until the process has ended, because callers go straight on to copy, replace or open the
 * library file.
 */
async function end(service: RunningService): Promise<void> {
  process.kill(service.pid, 'SIGTERM')
  await service.ended
}

/** Looks into a library while no service has it open. */
function inside<T>(data: string, look: (store: CoreStore) => T): T {
  // What the store logs while opening is kept, so that the check below can fail a test whose
  // library was found damaged, even if its content looked right.
  const logged: string[] = []
  const store = openDocumentStore({ file: join(data, 'library.sqlite'), log: (line) => logged.push(line) })
  try {
    // The callback has to be synchronous: if it returned a promise, the store would be closed
    // before that promise settled.
    return look(store)
  } finally {
    // Closed before the check, so that a failed expectation leaves no open store behind.
    store.close()
    expect(logged.join()).not.toContain('damaged')
  }
}
/**
 * Sorted as strings, so that the order in the store doesn't matter. Whatever a test compares this
 * with has to be in string order too.
 */
const titles = (data: string) =>
  inside(data, (store) =>
    store
      .list('draft')
      .map(({ title }) => title)
      .toSorted(),
  )

/**
 * Names each row by kind and id without its value: enough to show that none vanished, while edits
 * to a value go unnoticed.
 */
const records = (data: string) =>
  inside(data, ({ database }) => database.prepare('SELECT kind, id FROM docs').all())

/**
 * The body repeats the title 500 times, so "Flood 9" brings 3,500 characters and every save really
 * takes room in the file. With an id, a second save goes to the same slideshow.
 */
const save = (service: RunningService, title: string, id?: string) =>
  service.request('/api/drafts', { body: { id, title, slides: [{ title, body: title.repeat(500) }] } })

/**
 * The user id that Linux conventionally gives to "nobody". Root passes file permissions, so as
 * root a library with mode 0 would still open and the permission cases would prove nothing.
 */
const nobody = 65_534
/**
 * Windows has no getuid; the optional call then gives undefined, and the tests go on as an
 * ordinary user.
 */
const isRoot = process.getuid?.() === 0

/**
 * One way to spoil a sound library before the start. Content and mode are independent: either may
 * be left out, and then that side of the file stays as it was.
 */
interface Obstacle {
  /** The library … */
  state: string
  /**
   * An empty string counts as content and empties the file, so the test compares with undefined
   * and not by truthiness.
   */
  content?: string
  /**
   * Set last, after everything was opened up to all users, so that it is the one restriction left.
   */
  mode?: number
  says: RegExp
  when?: boolean
}
/**
 * The dot in these patterns matches no line break, so a reason and the advice that follows it have
 * to stand on the same line of the message.
 */
const obstacles: Obstacle[] = [
  {
    state: 'holds something else',
    content: 'no database'.repeat(1000),
    says: /library\.sqlite can't be opened: it is damaged\..*Put library\.sqlite from a backup in its place/,
  },
  {
    state: 'was emptied',
    content: '',
    says: /library\.sqlite can't be opened: it is empty\..*Put library\.sqlite from a backup in its place/,
  },
  { state: 'may not be read', mode: 0, says: /library\.sqlite can't be opened/ },
  // Its own one it makes writable.
  { state: 'may only be read', mode: 0o444, says: /can Radarez write to it/, when: isRoot },
]
describe('a library that can not be opened is left as it is, and opens once its person did what the start says:', () => {
  async function refusalFor(data: string): Promise<string> {
    // A rejected start becomes its text. Should the start succeed, the service object turns into a
    // single line, and the count of two lines fails the test. As root, the service runs under the
    // unprivileged user.
    const refusal = await startService({ data, uid: isRoot ? nobody : undefined }).catch(String)
    // The first line is the test's own.
    expect(String(refusal).trim().split('\n')).toHaveLength(2)
    return String(refusal)
  }

  // Spoils a sound library, expects the refusal, checks that not a byte was changed, then does
  // what the message asked for and expects the slideshow and the photo to be back.
  test.each(obstacles.filter(({ when = true }) => when))('it $state', async ({ content, mode, says }) => {
    const data = await aFolder()
    const library = join(data, 'library.sqlite')
    const photo = join(data, 'media', 'photo.jpg')
    await mkdir(join(data, 'media'))
    await writeFile(photo, 'a photo')
    inside(data, (store) => store.put('draft', { id: 'tides', title: 'Tides' }))
    // Read after the store was closed: SQLite then moves its write-ahead log into the main file,
    // so these bytes are a complete library and can serve as the backup.
    const whole = await readFile(library)
    if (content !== undefined) await writeFile(library, content)
    // mkdtemp makes a folder that its creator alone may enter. Without this step, a service
    // running as another user would fail at the folder, and not at the obstacle under test.
    for (const path of [data, join(data, 'media'), library]) await chmod(path, 0o777)
    if (mode !== undefined) await chmod(library, mode)

    expect(await refusalFor(data)).toMatch(says)

    // The test may itself run as an ordinary user, who could not read a file of mode 0 in the next
    // line.
    await chmod(library, 0o666)
    // Compares whole files, so a refused start that repaired, truncated or initialised the library
    // would be noticed. Where the mode alone was changed, the original bytes are expected.
    expect((await readFile(library)).equals(content === undefined ? whole : Buffer.from(content))).toBe(true)
    // This is the remedy the message names: the backup goes in the library's place.
    if (content !== undefined) await writeFile(library, whole)
    expect(titles(data)).toEqual(['Tides'])
    expect(await readFile(photo, 'utf8')).toBe('a photo')
  })

  test.runIf(canMount)('its disk has no room for a first one', async () => {
    const data = await aFolder()
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=64k', 'tmpfs', data])
    try {
      await chmod(data, 0o777)
      // The file asks for 65,536 bytes, exactly the 64 KiB of the disk. Whether the last piece
      // still fits is of no importance, so an error is ignored: either way no room is left.
      await writeFile(join(data, 'films'), Buffer.alloc(65_536)).catch(() => {})
      expect(await refusalFor(data)).toContain('no free space left')
      expect(await readdir(data)).toContain('films')
    } finally {
      // Unmounted even after a failure, since the folder's own cleanup can't remove a mount point.
      execFileSync('umount', [data])
    }
  })
})

/**
 * One thing that goes wrong under a running service. The callback brings it about, runs the work
 * in the middle and sets things right again, so that the next case finds a healthy service.
 */
interface Trouble {
  /** While it is open, … */
  state: string
  /** Lasts until the work is done. */
  during: (data: string, work: () => Promise<void>) => Promise<void>
  /**
   * Looked for as a part of the error that each refused write answers with.
   */
  says: string
  /** Only slideshows; else nothing can be saved. */
  slideshows?: true
  when?: boolean
}
const troubles: Trouble[] = [
  {
    state: 'its disk turns read-only',
    during: whileReadOnly,
    says: "can't write to its data folder",
    when: canMount,
  },
  ...['library.sqlite', 'library.sqlite-wal', 'library.sqlite-shm'].map((file) => ({
    state: `${file} is locked`,
    // The three files are SQLite's database, its write-ahead log and its shared memory. They are
    // locked one at a time, and for these cases saving a slideshow is the one write that is tried.
    during: (data: string, work: () => Promise<void>) => whileLocked(join(data, file), work),
    says: "can't write to its data folder",
    slideshows: true as const,
    when: canMount,
  })),
  {
    state: 'its folder is moved away',
    // The folder goes to a sibling name and comes back, with the same files in it. A service that
    // recreated the missing folder would start a second, empty library there, which the check
    // after the work rules out.
    async during(data, work) {
      await rename(data, `${data} moved`)
      await work()
      // Nothing was begun in its old place.
      expect(existsSync(data)).toBe(false)
      await rename(`${data} moved`, data)
    },
    says: "can't reach its data folder",
  },
]
// One service takes all these troubles in turn, so every case also shows that it recovered from
// the one before. The tests with an older library start services of their own, as they replace the
// file for good.
describe('while it is open,', () => {
  let service: RunningService
  let folder: string
  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'radarez-library-'))
    // The data sits one level down, so that its renamed sibling also lies in the folder that is
    // removed at the end.
    service = await startService({ data: join(folder, 'Data') })
    await save(service, 'Tides', 'tides')
  })
  afterAll(async () => {
    await service.kill()
    await rm(folder, { recursive: true, force: true })
  })

  test.each(troubles.filter(({ when = true }) => when))(
    '$state: what is saved is refused with the reason, what is stored still shows, and all goes on afterwards',
    async ({ during, says, state, slideshows }) => {
      // The title is the name of the case. The service is shared, so this is how the case finds
      // its own slideshow among those of earlier cases.
      const slides = [{ title: state }, { title: 'And then' }]
      // Made while all is well: the writes below need its id and its slides.
      const { body: draft } = await service.request('/api/drafts', {
        body: { title: state, brand: 'Loma', slides },
      })
      const slideshow = { '/api/drafts': { ...draft, caption: 'For early birds' } }
      // Request bodies by path. They are built before the trouble begins, and the same ones are
      // used during it and after it.
      const writes: Record<string, object> = slideshows
        ? slideshow
        : {
            ...slideshow,
            '/api/vault': { data: await aSlidePicture(1), name: 'Photo' },
            '/api/schedule/rhythm': { channel: 'tiktok', times: ['09:00'], weekdays: [1], timezone: 'UTC' },
            '/api/publications': await aReviewedRequest({
              draftId: draft.id,
              tiktokTitle: 'Three morning habits that help',
              images: [await aSlidePicture(2), await aSlidePicture(3)],
            }),
            [`/api/video-studio/project/${draft.id}`]: {
              project: projectFromSlides(draft.slides),
              baseRevision: null,
            },
            '/api/video-studio/export': {
              plan: exportPlan(projectFromSlides([{ title: 'Ebb' }, { title: 'Flow' }])),
            },
          }
      // Each write has to fail with the reason while reading still works. The path is given to
      // expect as a message, so a failure tells which write it was.
      await during(service.data, async () => {
        for (const [path, body] of Object.entries(writes)) {
          const error = expect.stringContaining(says)
          expect(await service.request(path, { body }), path).toMatchObject({ status: 500, body: { error } })
        }
        expect(JSON.stringify((await service.request('/api/state')).body.drafts)).toContain(state)
      })
      // The very same requests now have to succeed. That shows it was the trouble that refused
      // them and not their content, and that the refused attempt left nothing in their way.
      for (const [path, body] of Object.entries(writes)) {
        expect((await service.request(path, { body })).status, path).toBeLessThan(300)
      }
    },
  )

  // Two separate hindrances are tried: first the same port, then another port with the same data
  // folder.
  test('another start on the same data leaves its work alone, whatever its port', async () => {
    const { data, url } = service
    const { port } = new URL(url)
    const database = new DatabaseSync(join(data, 'library.sqlite'))
    // Written through a second connection, past the running service. A start that took over the
    // data might treat a running job as left behind and change it, so the row has to be the same,
    // character for character, after both attempts.
    database.exec(`INSERT INTO docs VALUES ('copy-job', 'd1', '{"id":"d1","status":"running"}')`)
    await expect(startService({ data, env: { PORT: port } })).rejects.toThrow(`Port ${port}`)
    await expect(startService({ data })).rejects.toThrow(`already running with the data in ${data}`)
    const job = database.prepare(`SELECT value FROM docs WHERE kind = 'copy-job'`).get()
    expect(job).toEqual({ value: '{"id":"d1","status":"running"}' })
    database.close()
  })

  // A rename puts a different file under the name, while the service still holds the former one
  // open. A copy overwrites the content of the file it has open. The two need to be noticed in
  // different ways.
  test.each([
    { way: 'renamed to it', replace: rename },
    { way: 'copied into it', replace: copyFile },
    { way: 'copied into one that was begun in its place', replace: copyFile, isNew: true },
  ])(
    'an older one is $way: it takes nothing more, says so, and the next start opens the other as it is',
    async ({ replace, isNew }) => {
      const data = await aFolder()
      const library = join(data, 'library.sqlite')
      // Ten titles with one digit each, "Ebb 0" to "Ebb 9", are already in string order, as the
      // last check needs. An "Ebb 10" would sort before "Ebb 2".
      const older = Array.from({ length: 10 }, (_, n) => `Ebb ${n}`)
      inside(data, (store) => {
        for (const title of older)
          store.put('draft', { id: title, title, slides: [{ title, body: title.repeat(5000) }] })
        store.put('workspace', { id: 'main', name: 'Loma' })
      })
      await copyFile(library, `${library}.backup`)
      // Without a library the service begins a new one, and the older file then comes into that
      // one's place.
      if (isNew) await rm(library)
      const running = await startService({ data })
      // For the case that an expectation fails before the service is ended below.
      onTestFinished(running.kill)
      for (let n = 0; n < 10; n++) expect((await save(running, `Flood ${n}`, `flood-${n}`)).status).toBe(200)
      // Once its log is taken over, it reads from the file itself.
      const isQuiet = () =>
        Date.now() - statSync(library).mtimeMs > 500 && readFileSync(library).includes('Flood 9')
      // "Flood 9" is the last title saved, so finding it in the main file means that the log was
      // copied that far. Half a second without a change means that the copying is over.
      if (isNew) await expect.poll(isQuiet).toBe(true)
      await replace(`${library}.backup`, library)
      const refusal = { status: 500, body: { error: expect.stringContaining('open it again') } }
      // Tried both ways, as a new slideshow and as a change to one the service saved a moment ago,
      // since an update could take another path than an insert.
      expect(await save(running, 'Late')).toMatchObject(refusal)
      expect(await save(running, 'Late', 'flood-0')).toMatchObject(refusal)
      // The state may still be shown or be refused. If it is refused, it has to be for the same
      // reason; without an error the fallback text lets the check pass.
      const shown = await running.request('/api/state')
      expect(shown.body.error ?? 'open it again').toContain('open it again')
      await end(running)
      // Neither a "Flood" nor "Late" may turn up: on its way out, the service must not write its
      // own pages or log into the file that was put there.
      expect(titles(data)).toEqual(older)
    },
  )
})

/** What stands above every page. */
async function notice(service: RunningService): Promise<string> {
  // Rendered with the component that the app itself uses, so tests match the words people read.
  // Without anything to tell, the result is an empty string, which the pattern /^$/ stands for
  // below.
  const { repair } = (await service.request('/api/state?parts=')).body.fields
  return repair ? renderToStaticMarkup(createElement(RepairNotice, { repair })) : ''
}

const jobsOf = async (service: RunningService): Promise<JsonRecord[]> =>
  (await service.request('/api/schedule')).body.jobs

describe('an older copy that is put back', () => {
  let home: string
  const at = (name: string) => join(home, name)
  // The age file lies beside the data folder and not in it. It therefore survives when the folder
  // is removed or replaced, and can know more than the copy that was put back. The delay of 2,000
  // ms keeps a slideshow in the making while the service is ended.
  const start = () =>
    startService({
      data: at('data'),
      env: { RADAREZ_LIBRARY_AGE: at('age.json'), RADAREZ_REMIX_STUB_DELAY_MS: '2000' },
    })
  const phones = async (service: RunningService) =>
    (await service.request('/api/mobile-access')).body.connectedDevices
  // The jobs as they were before one was cancelled. Their times are needed later, when a post is
  // to keep its time.
  let planned: JsonRecord[]
  let ideaId: string

  /** Its days: posts are prepared, then planned with an automation and a slideshow in the making, then one is called off. */
  beforeAll(async () => {
    home = await mkdtemp(join(tmpdir(), 'radarez-library-'))
    const first = await start()
    const posts = []
    for (const title of ['What low tide leaves', 'What high tide takes'])
      posts.push(await makePost(first, title))
    await end(first)
    // The session is active and valid for another hour, so a later count of zero phones can't come
    // from its having expired.
    inside(at('data'), (store) =>
      store.put('mobile-session', {
        id: 'phone',
        hash: 'x',
        status: 'active',
        expiresAt: Date.now() + 3_600_000,
      }),
    )
    // The first snapshot has both posts and the phone, but nothing planned. It is taken while no
    // service runs, so the files belong together.
    await cp(at('data'), at('prepared'), { recursive: true })

    const second = await start()
    for (const { post } of posts) await planPost(second, post)
    // getUTCDay counts from Sunday as 0. On a Friday, (5 + 3) % 7 gives 1, a Monday; the remainder
    // keeps the day within 0 to 6.
    const automation = {
      name: 'Tides',
      channels: ['tiktok'],
      topics: { mode: 'list', list: ['Ebb', 'Flood'] },
      look: { templateIds: ['money-habits'] },
      // Not within the next day, whose drafts a slow computer would begin before the copy is made.
      schedule: { times: ['09:00'], weekdays: [(new Date().getUTCDay() + 3) % 7], timezone: 'UTC' },
      delivery: 'autopilot',
      autopilotConsent: true,
    }
    const { body: made } = await second.request('/api/automations', { body: automation })
    // The answer 202 means accepted, not done: the run has begun and nobody waits for it here.
    expect((await second.request(`/api/automations/${made.id}/run`, { body: {} })).status).toBe(202)
    const idea = { idea: 'Tides', generateImages: true, slideCount: 4 }
    const begun = await second.request('/api/public-adapt', { body: idea, headers: { Origin: second.url } })
    ideaId = begun.body.job.id
    // Ended with the slideshow still in the making, so the second snapshot has two planned posts,
    // an automation and unfinished work.
    await end(second)
    await cp(at('data'), at('planned'), { recursive: true })

    // A restart alone changes nothing, and neither does a copy that knows all there is.
    const third = await start()
    // Read before the cancellation below, so both are still scheduled.
    planned = await jobsOf(third)
    expect(planned.map(({ state }) => state)).toEqual(['scheduled', 'scheduled'])
    expect([await notice(third), await phones(third)]).toEqual(['', 1])
    // This happens after the snapshot and is what makes it old: in the copy the post is still
    // planned, though its owner has called it off.
    await third.request(`/api/schedule/jobs/${planned[0]?.id}/cancel`, { body: {} })
    await end(third)
  })
  afterAll(() => rm(home, { recursive: true, force: true }))

  // What is put back. With null as its source nothing is copied, and the service finds no data
  // folder content at all.
  interface Copy {
    state: string
    from: 'prepared' | 'planned' | null
    /** Without it, the whole data folder. */
    file?: string
    tells: RegExp
  }
  const mayBeOld = /^.*not be the latest state of your library.*wait for you in the plan.*Dismiss notice/
  const copies: Copy[] = [
    { state: 'is the library alone', from: 'planned', file: 'library.sqlite', tells: mayBeOld },
    { state: 'is the whole data folder', from: 'planned', tells: mayBeOld },
    { state: 'is from before anything was planned', from: 'prepared', tells: mayBeOld },
    { state: 'is none at all, so that a new library begins', from: null, tells: /^$/ },
  ]
  // The cases share one home and run in turn, each on what the one before left. The first replaces
  // the library alone and keeps the rest of the folder as the newest run left it.
  test.each(copies)(
    '$state: nothing goes out or is made before its owner was asked, once',
    async ({ from, file = '', tells }) => {
      // For a whole folder the present one goes first; otherwise newer files would stay between
      // the older ones.
      if (!file) await rm(at('data'), { recursive: true, force: true })
      // With an empty file name, join gives the folder itself, so the same line copies one file or
      // everything.
      if (from) await cp(join(at(from), file), join(at('data'), file), { recursive: true })
      const service = await start()
      onTestFinished(service.kill)

      // With a copy put back, the notice has to say that it may be old and that posts wait. A new
      // library has nothing to tell.
      expect(await notice(service)).toMatch(tells)
      // One may have been shut out since.
      expect(await phones(service)).toBe(0)
      // Posts stand in the plan in this snapshot alone. In the other cases the plan has to be
      // empty, not merely on hold.
      if (from === 'planned') await answerFor(service)
      else expect(await jobsOf(service)).toEqual([])
      // A new library has no slideshow, and the look inside below expects at least one.
      if (!from) await save(service, 'Tides')

      const jobs = await jobsOf(service)
      await end(service)
      // The next start holds nothing back again.
      inside(at('data'), (store) => {
        // By now the age file and the library agree again. If this were still true, every start
        // would hold back the posts that their owner has just released.
        expect(createLibraryAge(store, at('age.json')).isOlderCopy()).toBe(false)
        expect(store.list('draft').length).toBeGreaterThan(0)
      })
      if (from !== 'planned') return
      const last = await start()
      onTestFinished(last.kill)
      // The answers given have to last: the post that kept its time is still scheduled and the
      // other still waits. The notice stays too, as nobody dismissed it.
      expect((await jobsOf(last)).map(({ state }) => state)).toEqual(jobs.map(({ state }) => state))
      expect(await notice(last)).toMatch(tells)
    },
  )

  /** In the plan, everything waits; two windows keep the time of one post. */
  async function answerFor(service: RunningService): Promise<void> {
    // Both posts wait, also the one that was cancelled after the copy was made. The code tells the
    // reason, and preUpload says that nothing was sent.
    expect(await jobsOf(service)).toMatchObject([
      { state: 'failed', lastError: { code: 'older-copy', preUpload: true } },
      { state: 'failed', lastError: { code: 'older-copy', preUpload: true } },
    ])
    const ofIdea = `/api/public-adapt?jobId=${ideaId}`
    const { job } = (await service.request(ofIdea, { headers: { Origin: service.url } })).body
    expect(job).toMatchObject({
      status: 'blocked',
      errorDetail: expect.stringContaining('vielleicht eine Kopie'),
    })
    // Paused, with its way of delivery kept and nothing queued or being made, although the copy
    // holds a run that had begun.
    const { automations } = (await service.request('/api/automations')).body
    expect(automations).toMatchObject([
      { status: 'paused', delivery: 'autopilot', counts: { queued: 0, generating: 0 } },
    ])
    // From here on the owner's side is played in the browser, with two pages that act on the same
    // post.
    const { page, complaints } = await openPage(`${service.url}/#library`)
    // No card plans a post anew that may be out already, without a word of that.
    await page.getByRole('button', { name: 'View details' }).first().click()
    await page.getByText('Check whether the post is out already').first().waitFor()
    await page.goto(`${service.url}/#plan`)
    expect(complaints).toEqual([])
    const scheduled = async () => (await jobsOf(service)).filter(({ state }) => state === 'scheduled')
    // Another window was a moment slower.
    const { page: other } = await openPage(`${service.url}/#plan`)
    // The second window clicks first, but its requests are held until this promise resolves. It
    // thereby decides on a view of the plan that is out of date once the first window has
    // finished.
    const isKept = Promise.withResolvers<void>()
    await other.route(/schedule\/(next-slot|jobs)/, (route) => isKept.promise.then(() => route.continue()))
    await other.getByRole('button', { name: 'Keep its time' }).first().click()
    await page.getByRole('button', { name: 'Keep its time' }).first().click()
    // Either planned time will do, since the order of the cards isn't fixed here. The array has to
    // match in length as well, so exactly one post may be scheduled.
    const kept = [
      { slotAt: expect.stringMatching(new RegExp(planned.map(({ slotAt }) => slotAt).join('|'))) },
    ]
    await expect.poll(scheduled).toMatchObject(kept)
    // Now the late requests go on. They have to end in a message, and the check after it shows
    // that they planned nothing in addition.
    isKept.resolve()
    await other.getByText('ten minutes after its time').waitFor()
    expect(await scheduled()).toMatchObject(kept)
  }
})

/** As the first versions stored them: without a brand, a date, or slides that know how they look. */
function fillAsLongAgo(store: CoreStore): void {
  store.put('workspace', { id: 'main', name: 'Loma', brand: 'Loma', benefit: '', language: 'en' })
  // Gives the ids old-paper, old-blue and old-dark. The test below edits old-blue and hangs a
  // planned post on it.
  for (const theme of ['paper', 'blue', 'dark']) {
    const slides = [{ title: `Five ${theme} habits`, body: 'One a day' }, { title: 'And then' }]
    store.put('draft', { id: `old-${theme}`, title: `Five ${theme} habits`, slides, theme, language: 'en' })
  }
  store.put('draft', { id: 'old-idea', title: 'Habits of early birds', language: 'en' })
}
/** As a version to come may: with designs, states and kinds that nobody knows here. */
function fillAsSometime(store: CoreStore): void {
  // Begins with the old records and then stores old-blue again under the same id, which replaces
  // it. The names that the test looks for are therefore the same in both libraries.
  fillAsLongAgo(store)
  // The unknown design is on the second slide, while the test edits the first: saving an edit has
  // to cope with a neighbour it can't interpret.
  const look = { schemaVersion: 9, design: { layout: 'spiral', ink: 'lab(1 2 3)' }, future: 'keep' }
  const slides = [{ title: 'Five blue habits' }, { title: 'And then', ...look }]
  const title = 'Five blue habits'
  store.put('draft', { id: 'old-blue', title, theme: 'neon', format: 'Hologram', slides, language: 'en' })
  store.put('settings', { id: 'main', aiProvider: 'someone', aiSpeed: 'warp' })
  // A whole kind that is unknown. Its row has to be among the records that are still there at the
  // end.
  store.put('hologram', { id: 'h1' })
}

describe('a library', () => {
  test.each([
    { by: 'one of the first versions', fill: fillAsLongAgo, ended: 'failed' },
    { by: 'a newer version', fill: fillAsSometime, ended: 'dreaming' },
  ])('of $by is listed, opens, takes edits, and loses nothing', async ({ fill, ended }) => {
    const data = await aFolder()
    const now = new Date().toISOString()
    inside(data, (store) => {
      fill(store)
      // One hour ahead, so the post isn't due during the test and the claim further down has to
      // come back without a job.
      const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
      const channels = { tiktok: { status: 'ready' } }
      store.put('publication', {
        id: 'old-post',
        draftId: 'old-blue',
        status: 'scheduled',
        scheduledAt,
        channels,
      })
      const job = { publicationId: 'old-post', workspaceId: 'main', state: 'scheduled', slotAt: scheduledAt }
      store.put('schedule-job', { id: 'old-time', ...job })
      store.put('adaptation-job', {
        id: 'old-creation',
        status: ended,
        topic: 'Tea',
        createdAt: now,
        updatedAt: now,
      })
    })
    // Taken before the service first sees the library, so that whatever its start converts or
    // tidies away counts as well.
    const before = records(data)
    const service = await startService({ data })
    onTestFinished(service.kill)

    const { page, complaints } = await openPage(`${service.url}/#library`)
    await page.getByRole('button', { name: 'Five blue habits', exact: true }).click()
    await page.getByRole('textbox', { name: 'Heading' }).fill('Six blue habits')
    const stored = async () => (await service.request('/api/drafts/old-blue')).body
    // Nothing is clicked to save: the page sends the edit on its own some time after the typing,
    // so the stored slideshow is asked repeatedly.
    await expect.poll(async () => (await stored()).slides[0].title).toBe('Six blue habits')
    expect((await stored()).slides[1]).toMatchObject({ title: 'And then' })
    // One that was stored without slides opens with its idea.
    await page.goto(`${service.url}/#library`)
    await page.getByRole('button', { name: 'Habits of early birds', exact: true }).click()
    const idea = page.getByRole('textbox', { name: 'What is your slideshow about?' })
    await expect.poll(() => idea.inputValue()).toBe('Habits of early birds')
    expect(complaints).toEqual([])

    // A planned post without a history keeps neither the list of posts nor the others from going out.
    const { body } = await service.request('/api/publications')
    expect(body.publications).toMatchObject([{ id: 'old-post', status: 'scheduled' }])
    const claim = { runnerId: 'desktop', isFree: true, allWorkspaces: true }
    expect((await service.request('/api/schedule/claim', { body: claim })).body).toMatchObject({ job: null })
    // A slideshow whose making ended in a way that this version doesn't know keeps nobody from closing the program.
    const { job } = (
      await service.request('/api/public-adapt?active=1', { headers: { Origin: service.url } })
    ).body
    expect(job).toMatchObject({ status: ended })
    // The function gets an object with just the creation job's state in place of a whole
    // controller. So the job exactly as the service returned it decides, even with the end
    // "dreaming".
    expect(creationRuns({ creationJob: { getState: () => ({ job }) } } as unknown as AppController)).toBe(
      false,
    )
    await end(service)
    // Every earlier row has to be there still. The service may have added rows of its own, hence
    // no comparison for equality.
    expect(records(data)).toEqual(expect.arrayContaining(before))
  })

  test('that is gone while its pictures are left is begun anew, and its owner told where it belongs', async () => {
    const data = await aFolder()
    const library = join(data, 'library.sqlite')
    const photo = join(data, 'media', 'photo.jpg')
    inside(data, (store) => store.put('draft', { id: 'tides', title: 'Tides' }))
    await mkdir(join(data, 'media'))
    await writeFile(photo, 'a photo')
    // Moved away after the store was closed. The media folder stays, which is how the start can
    // tell a lost library from a first one.
    await rename(library, `${library}.backup`)

    const service = await startService({ data })
    onTestFinished(service.kill)
    // The bracket after the path is the beginning of the next tag. It makes sure that the path
    // ends there, so that following the advice puts the file in the right place.
    expect(await notice(service)).toContain(`If you have a backup, quit Radarez and put it here: ${library}<`)
    await end(service)

    // Follows the notice: the backup replaces the library that was begun meanwhile, and the
    // slideshow is back along with the photo.
    await rename(`${library}.backup`, library)
    expect([titles(data), await readFile(photo, 'utf8')]).toEqual([['Tides'], 'a photo'])
  })

  test.runIf(canMount)('on a full disk still shows, and says why nothing more is saved', async () => {
    const data = await aFolder()
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=3m', 'tmpfs', data])
    try {
      const first = await startService({ data })
      // Saved while there is room, so that there is something to show once the disk is full.
      await save(first, 'Tides', 'tides')
      await end(first)
      // 4,000,000 bytes are more than the 3 MiB (3,145,728) of the disk. The write fails, but
      // takes up what was free.
      await writeFile(join(data, 'films'), Buffer.alloc(4_000_000)).catch(() => {})
      const service = await startService({ data })
      expect((await service.request('/api/state')).body.drafts).toMatchObject([{ id: 'tides' }])
      const error = expect.stringContaining('no free space left')
      // Status 507 is HTTP's "Insufficient Storage", unlike the 500 that other write troubles
      // answer with.
      expect(await save(service, 'More')).toMatchObject({ status: 507, body: { error } })
      await service.kill()
    } finally {
      // The lazy way detaches the disk even if a failed expectation left a service running on it.
      execFileSync('umount', ['--lazy', data])
    }
  })

  test('of which a copy has only half never claims that every other slideshow is there', async () => {
    const data = await aFolder()
    const library = join(data, 'library.sqlite')
    inside(data, (store) => {
      // Each title has 2,000 characters, some 800,000 in all, so the records spread over many
      // pages and half the file really lacks a good part of them.
      for (let n = 0; n < 400; n++) store.put('draft', { id: `tea-${n}`, title: 'Tea '.repeat(500) })
    })
    const whole = await readFile(library)
    await writeFile(library, whole.subarray(0, whole.length / 2))
    const service = await startService({ data })
    onTestFinished(service.kill)
    const told = await notice(service)
    expect(told).toContain('If you have a complete copy, quit Radarez')
    // What was in the missing half can't be counted, so the notice must not say or suggest that
    // the remainder is complete.
    expect(told).not.toMatch(/all other|are here/i)
  })

  test('that was damaged keeps the slideshows that can be read, and tells once of the others', async () => {
    const data = await aFolder()
    const library = join(data, 'library.sqlite')
    inside(data, (store) => {
      // Forty slideshows, numbered 10 to 49. Two digits throughout let one pattern find their
      // titles in the raw bytes.
      for (let n = 10; n < 50; n++) {
        const slides = [{ title: `Tea ${n}`, body: `Number ${n}. `.repeat(50) }]
        store.put('draft', {
          id: `tea-${n}`,
          title: `Tea ${n}`,
          slides,
          updatedAt: '2026-01-01T00:00:00.000Z',
        })
      }
    })
    const sound = await readFile(library)
    // Rounds down to the start of a page of 4,096 bytes: an offset of 50,000 would give 12 × 4,096
    // = 49,152. The damage then hits one page and leaves its neighbours whole.
    const at = Math.floor(sound.indexOf('Number 30. Number 30.') / 4096) * 4096
    // Which slideshows share the page depends on how SQLite laid them out, so it is read from the
    // file. A title occurs in the slideshow and in its slide; the set counts it once. Latin-1
    // gives one character per byte, so binary bytes do no harm.
    const lost = new Set(sound.toString('latin1', at, at + 4096).match(/"title":"Tea \d\d"/g))
    // Works on a copy of the bytes, and the length of the file stays the same: the page is there
    // but unreadable.
    await writeFile(library, Buffer.from(sound).fill(0xff, at, at + 4096))

    const service = await startService({ data })
    onTestFinished(service.kill)
    const { page, complaints } = await openPage(`${service.url}/#library`)
    const told = page.getByRole('alert').filter({ hasText: 'Your library was damaged and has been rescued.' })
    await told.filter({ hasText: new RegExp(`${lost.size}|1 slideshow`) }).waitFor()
    // The number of drafts has to agree with the notice: with five lost, it reads "Drafts 35".
    await page.getByRole('radio', { name: `Drafts ${40 - lost.size}` }).waitFor()
    // Found by words that no card carries.
    await page.getByRole('searchbox').fill('number 11.')
    await page.getByRole('button', { name: 'Tea 11', exact: true }).waitFor()
    await told.getByRole('button', { name: 'Dismiss notice' }).click()
    // The search box is waited for after the reload, because counting notices on a page not yet
    // drawn would give zero in any case.
    await page.reload()
    await page.getByRole('searchbox').waitFor()
    expect([await told.count(), complaints]).toEqual([0, []])
  })
})

test('a library that was put back from a backup knows what was sent since, and sends none of it again', async () => {
  const data = await mkdtemp(join(tmpdir(), 'radarez-put-back-'))
  const library = join(data, 'library.sqlite')
  // What the desktop reports back for each channel when it has sent a post.
  const all = { tiktok: 'published', instagram: 'published' } as const
  const now = () => new Date().toISOString()
  const channel = { channelId: 'UCloma123456', workspaceId: 'main' }
  // The channel is connected straight in the data folder before any service runs, so that posts
  // with a Short can be prepared from the first start on.
  const youtube = createYoutubeAccounts({ data, now })
  youtube.connectVerified({ ...channel, title: 'Loma', credentialId: `youtube-${randomUUID()}` })
  youtube.select(channel.channelId, channel)
  // One run of the service per step. It has ended when this returns, so the library may be copied
  // or replaced between two steps.
  async function whileRunning<T>(work: (service: RunningService) => Promise<T>): Promise<T> {
    const service = await startService({ data })
    const result = await work(service)
    process.kill(service.pid, 'SIGTERM')
    await service.ended
    return result
  }
  const send = (service: RunningService, post: PublicationRecord) =>
    sendAsDesktop(service, { ...sendRequest(post as never, 'main'), publicationId: String(post.id) }, all)

  // Set in the first run and used again in later ones. Preparing the identical request after the
  // backup was put back has to lead to the post already known, not to a second one.
  let short: JsonRecord = {}
  const prepareShort = async (service: RunningService) =>
    (await service.request('/api/publications', { body: short })).body.id
  const postTides = (service: RunningService) =>
    makePost(service, 'When the tides turn', { draftId: String(short.draftId), sent: all })
  const posts: PublicationRecord[] = await whileRunning(async (service) => {
    const slides = [{ title: 'Tides' }, { title: 'Try it' }]
    const { body: draft } = await service.request('/api/drafts', {
      body: { title: 'Tides', brand: 'Loma', slides },
    })
    short = await aReviewedRequest({
      draftId: draft.id,
      channels: [],
      accountTargets: {},
      youtubeEnabled: true,
      youtubeChannelId: channel.channelId,
    })
    for (const title of ['What low tide leaves', 'What high tide takes', 'What the moon has to do']) {
      await makePost(service, title)
    }
    const images = [await aSlidePicture(90), await aSlidePicture(91)]
    const { youtubeEnabled, youtubeChannelId } = short
    const { body: other } = await service.request('/api/drafts', {
      body: { title: 'Moon', brand: 'Loma', slides },
    })
    // This post is made last and has a Short besides its pictures.
    await service.request('/api/publications', {
      body: await aReviewedRequest({ draftId: other.id, images, youtubeEnabled, youtubeChannelId }),
    })
    return (await service.request('/api/publications')).body.publications
  })
  // Relies on the list having the newest post first: the one with the Short, made last, then the
  // three others in reverse order.
  const [withShort, sent, removed, unsent] = posts as [
    PublicationRecord,
    PublicationRecord,
    PublicationRecord,
    PublicationRecord,
  ]
  // At this moment nothing has been sent. All that follows is unknown to the backup.
  await copyFile(library, `${library}.backup`)
  // Four posts go out, two of those are then deleted for good, and a Short is prepared. The fourth
  // post, unsent, is left alone as a counterexample.
  const shortId = await whileRunning(async (service) => {
    await send(service, withShort)
    await send(service, sent)
    await send(service, removed)
    await postTides(service)
    const { publications } = (await service.request('/api/publications')).body
    const ofTides = publications.find(({ draftId }: PublicationRecord) => draftId === short.draftId)
    const ids = { ids: [removed.id, ofTides.id] }
    // The two go to the trash first and are purged from there, so the library itself keeps no
    // trace of them.
    await service.request('/api/publications/trash', { body: { ...ids, trashed: true } })
    const purge = { ...ids, confirm: CONFIRMATIONS.purge }
    expect(await service.request('/api/publications/purge', { body: purge })).toMatchObject({ status: 200 })
    return prepareShort(service)
  })
  // No service is running here, so the test writes the outcome of the Shorts into the work records
  // itself.
  const works = openWorkRecords({ data, now })
  works.update(shortId, { status: 'published', providerVideoId: 'tides' })
  // Its Short has yet to follow.
  const approvedAt = now()
  works.update(String(withShort.id), {
    status: 'queued',
    youtubeStartApproval: { fingerprint: '', confirm: 'START_YOUTUBE_ONLY', approvedAt },
  })
  // The library alone goes back. The rest of the data folder stays new, and from that the service
  // can learn what was sent.
  await copyFile(`${library}.backup`, library)

  await whileRunning(async (service) => {
    const found: PublicationRecord[] = (await service.request('/api/publications')).body.publications
    const states = Object.fromEntries(found.map(({ id, status }) => [id, status]))
    // Compared as a whole, so no further post may appear. The purged one is back, since the backup
    // has it, but as published. The Short is listed although it was prepared after the backup.
    expect(states).toEqual({
      [String(withShort.id)]: 'published',
      [String(sent.id)]: 'published',
      [String(removed.id)]: 'published',
      [String(unsent.id)]: 'ready',
      [shortId]: 'youtube-only',
    })
    // Of a copy of the whole data folder, nothing but its owner's memory tells what went out.
    expect((await service.request('/api/state?parts=')).body.fields.repair).toMatchObject({
      isOlderCopy: true,
    })
    // The same id as before: the request was recognised, and no second Short is prepared.
    expect(await prepareShort(service)).toBe(shortId)
    await expect(send(service, sent)).rejects.toThrow()
    await expect(send(service, removed)).rejects.toThrow()
    // This post is neither in the backup nor in the list any more, and still its content can't be
    // sent a second time.
    await expect(postTides(service)).rejects.toThrow('already')
    // The counterexample: a post that never went out may still be sent, so the service doesn't
    // simply refuse everything.
    await send(service, unsent)
  })

  // The notes of Shorts may be as old as the library.
  works.remove(({ publicationId }) => publicationId === shortId)
  // With its work record removed, this note in the post's folder is the one sign that the upload
  // began. Whether it arrived can't be known from that, so the Short has to be listed as ambiguous
  // and not as ready.
  await writeFile(join(data, 'publications', shortId, 'short-begun'), now())
  await copyFile(`${library}.backup`, library)
  await whileRunning(async (service) => {
    const { publications } = (await service.request('/api/publications')).body
    const known = publications.find(({ id }: PublicationRecord) => id === shortId)
    expect(known).toMatchObject({ youtube: { status: 'upload-ambiguous' } })
  })
  await rm(data, { recursive: true, force: true })
})

// The second case leaves TikTok in review while Instagram is published. The overall outcome is
// then uncertain, and even so the older version has to give way.
test.each([
  { tiktok: 'published', status: 'published' },
  { tiktok: 'review', status: 'uncertain' },
] as const)(
  'a post that was planned when a backup was made gives way to its corrected version, which went out since ($status)',
  async ({ tiktok, status }) => {
    const data = await aFolder()
    const library = join(data, 'library.sqlite')
    const first = await startService({ data })
    const { draftId, post } = await makePost(first, 'When the tides turn')
    // Planned before the backup, so the copy that is put back would send this version when its
    // time comes.
    await planPost(first, post)
    await end(first)
    await copyFile(library, `${library}.backup`)

    const second = await startService({ data })
    const { body: draft } = await second.request(`/api/drafts/${draftId}`)
    // Same slideshow, other slides: the next post made from it is a corrected version of the
    // planned one.
    await second.request('/api/drafts', {
      body: { ...draft, slides: [{ title: 'Ebb' }, { title: 'Flood' }] },
    })
    const sent = { tiktok, instagram: 'published' } as const
    const { post: corrected } = await makePost(second, 'When the tides turn', { draftId, sent })
    await end(second)
    await copyFile(`${library}.backup`, library)

    const third = await startService({ data })
    onTestFinished(third.kill)
    // The start itself has to cancel the planned job. Otherwise the uncorrected version would go
    // out after the corrected one.
    expect(await jobsOf(third)).toMatchObject([{ publicationId: post.id, state: 'cancelled' }])
    const { publications } = (await third.request('/api/publications')).body
    // The corrected post isn't in the backup, yet it is listed, and the older one names it as its
    // replacement.
    expect(publications).toMatchObject([
      { id: corrected.id, status },
      { id: post.id, status: 'blocked', replacedBy: corrected.id },
    ])
  },
)

test.runIf(canMount)(
  'a library that was put back onto a full disk learns what was sent before anything else is sent',
  async () => {
    const data = await mkdtemp(join(tmpdir(), 'radarez-full-'))
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=12m', 'tmpfs', data])
    const [library, films] = [join(data, 'library.sqlite'), join(data, 'films')]
    const end = async (service: RunningService) => {
      process.kill(service.pid, 'SIGTERM')
      await service.ended
    }
    // Takes the first post listed, which is the only one this test makes, and sends it through the
    // desktop's path.
    const send = async (service: RunningService) => {
      const [post] = (await service.request('/api/publications')).body.publications
      const all = { tiktok: 'published', instagram: 'published' } as const
      await sendAsDesktop(service, { ...sendRequest(post, 'main'), publicationId: post.id }, all)
    }
    try {
      const first = await startService({ data })
      await makePost(first, 'When the tides turn')
      await end(first)
      // Held in memory, so that the backup takes none of the 12 MiB on the small disk.
      const backup = await readFile(library)
      const second = await startService({ data })
      await send(second)
      await end(second)

      await writeFile(library, backup)
      // 13,000,000 bytes are more than the disk's 12,582,912, so the write fails and leaves it
      // full.
      await writeFile(films, Buffer.alloc(13_000_000)).catch(() => {})
      const third = await startService({ data })
      // The post was sent, but with no room to record that in the restored library it still
      // appears as ready. This is the state in which it could go out twice.
      expect((await third.request('/api/publications')).body.publications).toMatchObject([
        { status: 'ready' },
      ])
      // Refused for lack of space: as long as the service can't write down what was sent before,
      // it sends nothing.
      await expect(send(third)).rejects.toThrow('kein Speicherplatz')
      await rm(films)
      // With room again the service catches up and refuses for another reason: the post is out
      // already, as its status now shows.
      await expect(send(third)).rejects.toThrow()
      expect((await third.request('/api/publications')).body.publications).toMatchObject([
        { status: 'published' },
      ])
      await third.kill()
    } finally {
      // Detached first, because a folder can't be removed while a disk is mounted on it.
      execFileSync('umount', ['--lazy', data])
      await rm(data, { recursive: true, force: true })
    }
  },
)
