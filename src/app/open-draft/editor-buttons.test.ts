import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import {
  type EditorHouse,
  type EditorWorld,
  startEditorHouse,
  type Task,
} from '../../../tests/support/editor-world.ts'
import { openEditor } from '../../../tests/support/open-editor.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'

type Button =
  'write' | 'remove' | 'undo' | 'shorter' | 'rewrite' | 'stop' | 'translate' | 'save' | 'restore' | 'leave'

interface State {
  state: string
  /** Brings the slideshow “One, Two” there, and answers how to end what is on its way. */
  reach?: (world: EditorWorld) => Promise<unknown>
  /** What the editor offers there, and all slideshows that are stored once everything has arrived. */
  gives: Partial<Record<Button, string>>
}

const type = ({ hands }: EditorWorld, title: string, index = 0) => {
  hands.commands.updateSlide({ title }, index)
  hands.draw()
  hands.commands.seal()
}
const changeElsewhere = async (
  { id, elsewhere }: EditorWorld,
  change: (slides: Draft['slides']) => Draft['slides'],
) => {
  const draft = await elsewhere(`drafts/${id}`)
  await elsewhere('drafts', { ...draft, basedOn: draft.updatedAt, slides: change(draft.slides) })
}
const throwAway = ({ id, elsewhere }: EditorWorld) => elsewhere('drafts/trash', { id, trashed: true })
const begun = async (world: EditorWorld, task: Task) => {
  const answer = world.holds('AI')
  const done = press[task](world)
  await expect.poll(() => world.paid).toEqual([task])
  return () => {
    answer()
    return done
  }
}

const typeAndSave = async (world: EditorWorld) => {
  type(world, 'Mine')
  await world.app.autosaver.flush()
}

const states: State[] = [
  {
    state: 'is saved',
    gives: {
      write: 'One, Typed',
      remove: 'One',
      shorter: 'One, Short',
      rewrite: 'New 1, New 2',
      translate: 'ONE, TWO',
      leave: 'One, Two',
    },
  },
  {
    state: 'is being saved',
    async reach(world) {
      const answer = world.holds('saves')
      const saved = typeAndSave(world)
      return () => {
        answer()
        return saved
      }
    },
    gives: {
      write: 'Mine, Typed',
      remove: 'Mine',
      undo: 'One, Two',
      shorter: 'Mine, Short',
      rewrite: 'New 1, New 2',
      translate: 'MINE, TWO',
      leave: 'Mine, Two',
    },
  },
  {
    state: 'can’t be saved, as the service is away',
    async reach(world) {
      const comeBack = world.holds('everything')
      await typeAndSave(world)
      return comeBack
    },
    gives: {
      write: 'Mine, Typed',
      remove: 'Mine',
      undo: 'One, Two',
      shorter: 'Mine, Short',
      rewrite: 'New 1, New 2',
      // It is offered again.
      translate: 'Mine, Two',
      save: 'Mine, Two',
      leave: 'Mine, Two',
    },
  },
  {
    state: 'got one more slide in another window',
    async reach(world) {
      await changeElsewhere(world, (slides) => [...slides, { ...slides[1]!, title: 'Theirs' }])
      type(world, 'Mine')
    },
    gives: {
      write: 'Mine, Typed, Theirs',
      remove: 'Mine, Theirs',
      undo: 'One, Two, Theirs',
      shorter: 'Mine, Short, Theirs',
      rewrite: 'New 1, New 2, Theirs',
      translate: 'MINE, TWO, THEIRS',
      leave: 'Mine, Two, Theirs',
    },
  },
  {
    state: 'was changed in the same place by another window',
    async reach(world) {
      await changeElsewhere(world, ([first, ...others]) => [{ ...first!, title: 'Theirs' }, ...others])
      type(world, 'Mine')
    },
    gives: {
      write: 'Mine, Typed + Theirs, Two',
      remove: 'Mine + Theirs, Two',
      undo: 'Theirs, Two',
      shorter: 'Mine, Short + Theirs, Two',
      rewrite: 'New 1, New 2 + Theirs, Two',
      // Each of the two is offered its own.
      translate: 'Mine, Two + Theirs, Two',
      leave: 'Mine, Two + Theirs, Two',
    },
  },
  {
    state: 'lies in the trash',
    async reach(world) {
      await throwAway(world)
      // Only the second time, it asks for the trash as well.
      await world.app.commands.refresh()
      await world.app.commands.refresh()
      await typeAndSave(world)
    },
    gives: {
      write: 'One, Two (trash) + Mine, Typed (here)',
      remove: 'One, Two (trash) + Mine (here)',
      undo: 'One, Two (trash)',
      shorter: 'One, Two (trash) + Mine, Short (here)',
      rewrite: 'One, Two (trash) + New 1, New 2 (here)',
      translate: 'One, Two (trash) + Mine, Two (here)',
      save: 'One, Two (trash) + Mine, Two (here)',
      restore: 'Mine, Two',
      leave: 'One, Two (trash) + Mine, Two (here)',
    },
  },
  {
    state: 'was deleted for good by another window',
    async reach(world) {
      await throwAway(world)
      await world.elsewhere('drafts/purge', { ids: [world.id], confirm: 'KMOVI_OLVBSBJ_VKDCBG' })
      type(world, 'Mine')
    },
    gives: {
      write: 'Mine, Typed',
      remove: 'Mine',
      undo: '',
      shorter: 'Mine, Short',
      rewrite: 'New 1, New 2',
      translate: 'Mine, Two',
      leave: 'Mine, Two',
    },
  },
  {
    state: 'is being posted',
    reach: (world) => world.send(),
    gives: {
      write: 'One, Typed + publishing',
      remove: 'One + publishing',
      shorter: 'One, Short + publishing',
      rewrite: 'New 1, New 2 + publishing',
      translate: 'ONE, TWO + publishing',
      leave: 'One, Two + publishing',
    },
  },
  {
    state: 'is being translated',
    reach: (world) => begun(world, 'translate'),
    gives: {
      write: 'ONE, Typed',
      remove: 'ONE',
      shorter: 'ONE, TWO',
      rewrite: 'New 1, New 2 · translate',
      leave: 'ONE, TWO',
    },
  },
  {
    state: 'is being written anew',
    reach: (world) => begun(world, 'rewrite'),
    gives: {
      write: 'New 1, Typed',
      remove: 'New 1',
      shorter: 'New 1, New 2',
      stop: 'One, Two · rewrite',
      translate: 'New 1, New 2',
      leave: 'New 1, New 2',
    },
  },
  {
    state: 'is being written anew by the assistant',
    async reach({ app, hands }) {
      const { promise: answer, resolve } = Promise.withResolvers<void>()
      const said = app.commands.writeAside(async () => {
        await answer
        await hands.deck.answerSlides((slides) => slides.map((slide) => ({ ...slide, title: 'Said' })))
      })
      return () => {
        resolve()
        return said
      }
    },
    gives: {
      write: 'Said, Said',
      remove: 'Said',
      shorter: 'Said, Said',
      rewrite: 'Said, Said',
      translate: 'Said, Said',
      leave: 'Said, Said',
    },
  },
]

const press: Record<Button, (world: EditorWorld) => unknown> = {
  write: (world) => type(world, 'Typed', 1),
  remove: ({ hands }) => hands.commands.removeSlide(1),
  undo: ({ hands }) => hands.commands.undo(),
  shorter: ({ hands }) => hands.commands.assist('title', 'shorter', 1),
  rewrite: ({ app }) => app.commands.generate({ ai: true }),
  stop: ({ app }) => app.commands.stopWriting(),
  translate: ({ app }) => app.commands.translateDraft(),
  save: ({ app }) => app.autosaver.flush(),
  restore: ({ app, id }) => app.commands.trashDraft({ id }, false),
  leave: ({ app, other }) => app.commands.openDraftById(other.id),
}

function offered({ app, hands, status, id }: EditorWorld): Button[] {
  const { pendingTranslation, translation, studioBusy } = app.get().draft
  const offers: Record<Button, boolean> = {
    write: true,
    remove: true,
    undo: hands.editor.history.canUndo,
    shorter: true,
    rewrite: !studioBusy,
    stop: studioBusy,
    translate: pendingTranslation !== null && translation.status !== 'running',
    save: ['failed', 'refused'].includes(status()),
    restore: Boolean(app.get().brandState?.drafts.find((draft) => draft.id === id)?.trashedAt),
    leave: true,
  }
  return (Object.keys(offers) as Button[]).filter((button) => offers[button])
}

let house: EditorHouse
beforeAll(async () => {
  house = await startEditorHouse()
})
afterAll(() => house.end())

const marks: Record<Task, RegExp> = { shorter: /Short/, rewrite: /New/, translate: /[A-Z]{3}/ }

/** Presses a button, lets everything arrive, and tells what is stored, and what was paid for and isn't there. */
async function pressIn(
  world: EditorWorld,
  button: Button,
  end?: () => unknown,
): Promise<() => Promise<string>> {
  const { app, paid, unheard } = world
  const [paidBefore, unheardBefore] = [paid.length, unheard()]
  const answer = world.holds('AI')
  // New texts wait until a translation is over.
  let isDone = app.get().draft.translation.status === 'running'
  const pressed = Promise.resolve(press[button](world)).finally(() => {
    isDone = true
  })
  const isUnderWay = () =>
    isDone || paid.length > paidBefore || unheard() > unheardBefore || app.get().draft.saving > 0
  await expect.poll(isUnderWay, { interval: 5 }).toBe(true)
  await end?.()
  answer()
  await pressed
  await app.commands.refresh()
  await app.autosaver.flush()
  return async () => {
    const stored = await world.stored()
    return [stored, ...paid.filter((task) => !marks[task].test(stored))].join(' · ')
  }
}

const rows = states.flatMap(({ gives, ...row }) =>
  Object.entries(gives).map(([button, stored]) => ({ ...row, gives, button: button as Button, stored })),
)

test.each(rows)('an open slideshow $state: $button', async ({ reach, gives, button, stored }) => {
  const world = await house.open(['One', 'Two'])
  const end = (await reach?.(world)) as (() => unknown) | undefined
  expect(offered(world)).toEqual(Object.keys(gives))

  const told = await pressIn(world, button, end)

  await expect.poll(told).toBe(stored)
  expect(world.paid, 'paid for once').toEqual([...new Set(world.paid)])
  await world.close()
})

test('edits that arrived without an answer stay what they were, whatever others wrote on them since', async () => {
  const world = await house.open(['One', 'Two'])
  const { app, hands } = world
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (...asked: Parameters<typeof fetch>) => {
    await fetch(...asked)
    throw new TypeError('Failed to fetch')
  })
  hands.commands.duplicateSlide(1)
  type(world, 'Mine')
  await app.autosaver.flush()
  vi.stubGlobal('fetch', fetch)
  await changeElsewhere(world, ([first, ...others]) => [{ ...first!, title: 'Mine, theirs' }, ...others])
  await app.commands.refresh()
  await app.autosaver.flush()
  await expect.poll(() => app.get().draft.slides[0]?.title).toBe('Mine, theirs')
  expect(await world.stored()).toBe('Mine, theirs, Two, Two')
  await world.close()
})

test('edits that were kept here, joined with those of others and saved without an answer come once', async () => {
  const world = await house.open(['One', 'Two'])
  onTestFinished(() => world.close())
  const { app, hands, other } = world
  const isBack = world.holds('everything')
  hands.commands.duplicateSlide(1)
  await app.autosaver.flush()
  await app.commands.openDraft(other)
  await changeElsewhere(world, ([first, ...others]) => [{ ...first!, title: 'Theirs' }, ...others])

  const { fetch } = globalThis
  let isLost = false
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    const answer = await fetch(address, init)
    if (isLost || !answer.ok || init?.method !== 'POST' || !address.endsWith('/api/drafts')) return answer
    isLost = true
    throw new TypeError('Failed to fetch')
  })
  isBack()
  const storedLater = () => {
    world.holds('everything')()
    return world.stored()
  }
  await expect.poll(storedLater).not.toContain('here')
  vi.stubGlobal('fetch', fetch)
  expect(isLost).toBe(true)
  expect(await world.stored()).toBe('Theirs, Two, Two')
})

test('what another window saved shows once the connection is back, though only the list came through before', async () => {
  const world = await house.open(['One', 'Two'])
  const { app } = world
  const { fetch } = globalThis
  let refused = 0
  vi.stubGlobal('fetch', async (...asked: Parameters<typeof fetch>) => {
    if (!String(asked[0]).endsWith(`/api/drafts/${world.id}`)) return fetch(...asked)
    refused++
    throw new TypeError('Failed to fetch')
  })
  await changeElsewhere(world, ([first, ...others]) => [{ ...first!, title: 'Theirs' }, ...others])
  await app.commands.refresh()
  await expect.poll(() => refused).toBeGreaterThan(0)
  vi.stubGlobal('fetch', fetch)
  const comeBack = world.holds('everything')
  comeBack()
  await expect.poll(() => app.get().draft.slides[0]?.title).toBe('Theirs')
  await world.close()
})

test.each(['after they came back', 'in another window'])(
  'new texts for a slideshow that was left spare only what its person has written %s',
  async (place) => {
    const world = await house.open(['One', 'Two'])
    onTestFinished(() => world.close())
    const { app, id, other } = world
    const answer = await begun(world, 'rewrite')
    await app.commands.openDraftById(other.id)
    if (place === 'in another window') {
      await changeElsewhere(world, ([first, ...others]) => [{ ...first!, title: 'Mine' }, ...others])
    } else {
      await app.commands.openDraftById(id)
      type({ ...world, hands: openEditor(app) }, 'Mine')
    }
    await answer()
    await app.autosaver.flush()
    expect(await world.stored()).toBe('Mine, New 2')
  },
)
