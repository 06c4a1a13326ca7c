import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { agentSurface, registerAgentSurface } from '../clients/agent-surfaces.ts'
import { AUTOPILOT_CHECK_EVENT } from '../clients/autopilot-client.ts'
import { beginPageWork } from '../clients/page-work.ts'
import { setActiveWorkspace } from '../clients/workspace-scope.ts'
import { closeDialogs, enterModalStack } from '../kit/modal-stack.ts'
import { ToastHost } from '../kit/toasts.tsx'
import type { AssistantAction } from '../models/assistant/assistant-actions.ts'
import type { AppSurface, EditorSurface } from '../models/assistant/assistant-surfaces.ts'
import { AppError } from '../models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../models/core/json.ts'
import { WORKSPACE_HEADER } from '../models/workspace/workspaces.ts'
import { runAgentActions } from './action-executor.ts'
import type { ActionUi } from './action-ui.ts'
import type { ConsentDetails, TriedAction } from './chat-messages.ts'
import { asksAgain } from './said-answer.ts'

const openEditor = (slideshow: string) =>
  registerAgentSurface('editor', {
    slideshow: () => slideshow,
    slideKeys: () => keys,
    writeAside: (write) => write(),
    snapshot: () => ({}),
    apply: applied,
  })

/** Of the open slideshow's slides. */
let keys: number[]
let slides: { slide: number; title: string; body: string; added?: string[] }[]
let brands: Record<string, string>
let answers: Record<string, () => object>
let sent: string[]
let bodies: JsonRecord[]
/** For whom it was. */
let payers: (string | null)[]
const applied = vi.fn<EditorSurface['apply']>(() => ({}))
const leave: (() => void)[] = []

beforeEach(() => {
  slides = ['Eins', 'Zwei', 'Drei'].map((title, index) => ({ slide: index + 1, title, body: '' }))
  keys = [1, 2, 3]
  brands = { main: 'main', other: 'other' }
  answers = { '/api/schedule': () => ({ jobs: [], rhythms: [] }) }
  sent = []
  bodies = []
  payers = []
  applied.mockReset().mockReturnValue({})
  vi.stubGlobal('fetch', async (address: string, { body, headers }: RequestInit) => {
    if (body) {
      sent.push(address)
      payers.push(new Headers(headers).get(WORKSPACE_HEADER))
      bodies.push(JSON.parse(String(body)))
    }
    return Response.json(answers[address.split('?')[0]!]?.() ?? {})
  })
  const snapshot = () => ({ draft: { slides, language: 'en' }, brand: { language: 'de' } })
  const app = { snapshot, navigate: () => ({ page: '' }) }
  leave.push(registerAgentSurface('app', app as unknown as AppSurface), openEditor('a'))
})
afterEach(() => {
  for (const end of leave.splice(0)) end()
  setActiveWorkspace(null)
  vi.unstubAllGlobals()
})

function run(
  actions: [AssistantAction['type'], JsonRecord][],
  consent: (details: ConsentDetails) => boolean,
  slideKeys?: readonly number[],
  isStopped = () => false,
  step: ActionUi['step'] = () => {},
  t: ActionUi['t'] = (text) => text,
  meant: Partial<TriedAction> & { isAgain?: boolean } = {},
) {
  return runAgentActions(
    actions.map(([type, args]) => ({ type, args, label: '' })),
    {
      ...meant,
      slideKeys,
      ui: { t, step, consent: async (details) => consent(details), isStopped },
      context: {
        workspaces: Object.entries(brands).map(([id, name]) => ({
          id,
          name,
          website: 'https://old.example',
          topics: ['Suppen'],
          contentLanguage: 'de' as const,
        })),
        selectWorkspace: async () => false,
        locale: 'de',
        timezone: 'UTC',
      },
    },
  )
}

test('what a model names of a long text as it was shown stays whole', async () => {
  const long = 'Tee wärmt, und wer ihn teilt, hat mehr davon. '.repeat(8).trim()
  slides = [{ slide: 1, title: 'Tee', body: long }]
  for (const body of [long.slice(0, 220), long.slice(0, 40)]) {
    await run([['editor.setTexts', { changes: [{ slide: 1, title: 'Neu', body }] }]], () => true)
    expect(applied.mock.lastCall?.[1]).toEqual({ changes: [{ slide: 1, title: 'Neu' }] })
  }
  const apply = vi.fn((_changes: JsonRecord[]) => ({ changed: 1 }))
  const cards = { slides: [{ title: 'Tee', body: '', imageIdea: long }] }
  const storyboard = { snapshot: () => cards, cardIds: () => [], requireOpen() {}, apply }
  leave.push(registerAgentSurface('storyboard', storyboard))
  const change = { slide: 1, title: 'Neu', imageIdea: `${long.slice(0, 100).trim()}…` }
  await run([['storyboard.propose', { changes: [change] }]], () => true)
  expect(apply).toHaveBeenCalledWith([{ slide: 1, title: 'Neu' }])
})

test('a slide goes only after a yes, and only if it is still the one that was meant', async () => {
  const remove: [AssistantAction['type'], JsonRecord][] = [['editor.removeSlide', { slide: 2 }]]
  const step = vi.fn()
  await run(remove, () => false, undefined, undefined, step)
  // A no is nothing that was done.
  expect(step).toHaveBeenLastCalledWith(0, { state: 'declined', detail: 'Die Slide bleibt.' })
  const [late] = await run(remove, () => {
    slides = slides.toReversed().slice(0, 2).toReversed()
    return true
  })
  expect(late).toMatchObject({ ok: false, error: expect.stringContaining('inzwischen geändert') })
  expect(applied).not.toHaveBeenCalled()
  await run(remove, () => true)
  expect(applied).toHaveBeenCalledOnce()
})

test.each([
  { gone: 2, removed: [] },
  { gone: 1, removed: [{ slide: 1 }] },
])(
  'of slides without words, the one that was meant goes, though its person removed $gone meanwhile',
  async ({ gone, removed }) => {
    slides = slides.map(({ slide }) => ({ slide, title: '', body: '', added: ['Neu'] }))
    await run([['editor.removeSlide', { slide: 2 }]], () => {
      keys = keys.filter((key) => key !== gone)
      slides = slides.slice(0, 2)
      return true
    })
    expect(applied.mock.calls.map(([, args]) => args)).toEqual(removed)
  },
)

test('what was asked for a slide reaches it, though slides were moved and removed before the answer came', async () => {
  keys = [3, 2]
  const changes = [1, 2, 3].map((slide) => ({ slide, title: `Neu ${slide}` }))
  const asked = vi.fn((_details: ConsentDetails) => true)
  const results = await run(
    [
      ['editor.setTexts', { changes }],
      ['editor.replaceImage', { slide: 3, prompt: 'Ein See' }],
      ['editor.rewrite', { slides: [1], instruction: 'kürzer' }],
    ],
    asked,
    [1, 2, 3],
  )
  expect(asked.mock.lastCall?.[0]).toMatchObject({ changes: [{ text: '1 · Ein See' }] })
  expect(applied.mock.calls.map(([, args]) => args)).toMatchObject([
    { changes: [{ slide: 0 }, { slide: 2, title: 'Neu 2' }, { slide: 1, title: 'Neu 3' }] },
    { slide: 1, prompt: 'Ein See' },
  ])
  expect(results[2]).toMatchObject({ ok: false, error: expect.stringContaining('inzwischen geändert') })
  expect(sent).toEqual([])
})

test('behind a new slide, others are found by the numbers that they were shown with, though they were moved since', async () => {
  applied.mockImplementation((command) => {
    if (command === 'editor.addSlide') keys = keys.toSpliced(1, 0, 4)
    return {}
  })
  keys = [1, 3, 2]
  await run(
    [
      ['editor.addSlide', { position: 2, title: 'Neu' }],
      ['editor.setTexts', { changes: [{ slide: 4, title: 'Drei' }] }],
    ],
    () => true,
    [1, 2, 3],
  )
  expect(keys.at(Number(recordsOf(applied.mock.lastCall?.[1].changes)[0]?.slide) - 1)).toBe(3)
})

test('a slide that goes while a run waits for an answer leaves the numbers of the others as they were meant', async () => {
  applied.mockImplementation((command) => {
    if (command === 'editor.addSlide') keys = [4, ...keys]
    return {}
  })
  await run(
    [
      ['editor.addSlide', { position: 1, title: 'Neu' }],
      ['editor.replaceImage', { slide: 3, prompt: 'Ein See' }],
      ['editor.setTexts', { changes: [{ slide: 4, title: 'Drei' }] }],
    ],
    () => {
      keys = keys.filter((key) => key !== 1)
      return true
    },
  )
  // Of 4, 1, 2 and 3, the second has gone.
  expect(applied.mock.calls.slice(1).map(([, args]) => args)).toMatchObject([
    { slide: 2 },
    { changes: [{ slide: 3 }] },
  ])
})

for (const { place, position, pictures } of [
  { place: 'after one before it went', position: 3, pictures: [3, 4] },
  { place: 'in place of one that went', position: 2, pictures: [2, 3] },
]) {
  test(`a new slide has the number that it was given, also ${place}`, async () => {
    applied.mockImplementation((command) => {
      keys = command === 'editor.removeSlide' ? [1, 3] : command === 'editor.addSlide' ? [1, 4, 3] : keys
      return {}
    })
    await run(
      [
        ['editor.removeSlide', { slide: 2 }],
        ['editor.addSlide', { position, title: 'Neu' }],
        ...pictures.map((slide): [AssistantAction['type'], JsonRecord] => [
          'editor.replaceImage',
          { slide, prompt: 'Ein See' },
        ]),
      ],
      () => true,
    )
    expect(applied.mock.calls.slice(2).map(([, args]) => args)).toMatchObject([{ slide: 2 }, { slide: 3 }])
  })
}

test('a slide that goes while the assistant adds another one changes none of what was meant', async () => {
  applied.mockImplementation((command) => {
    if (command === 'editor.addSlide') keys = [2, 3, 4]
    return {}
  })
  await run(
    [
      ['editor.addSlide', { position: 'end', title: 'Neu' }],
      ['editor.replaceImage', { slide: 2, prompt: 'Ein See' }],
      ['editor.replaceImage', { slide: 4, prompt: 'Ein Berg' }],
    ],
    () => true,
  )
  expect(applied.mock.calls.slice(1).map(([, args]) => args)).toMatchObject([{ slide: 1 }, { slide: 3 }])
})

function showThumb(): void {
  const thumb = document.createElement('button')
  thumb.className = 'film-thumb slide-stage'
  thumb.textContent = 'Slide'
  document.body.append(thumb)
  leave.push(() => thumb.remove())
}

test('whoever leaves the editor while the cursor is on its way can try again once they are back', async () => {
  showThumb()
  const closeEditor = leave[1]!
  setTimeout(closeEditor, 50)
  const step = vi.fn()
  const picture: [AssistantAction['type'], JsonRecord] = ['editor.replaceImage', { slide: 2, prompt: 'See' }]
  await run([picture], () => true, undefined, undefined, step)
  expect(step).toHaveBeenLastCalledWith(0, expect.objectContaining({ state: 'failed', recovery: 'retry' }))
})

test('a slide that another window adds while the cursor is on its way changes none of what was meant', async () => {
  showThumb()
  setTimeout(() => {
    keys = [1, 9, 2, 3]
    slides = ['Eins', 'Neu', 'Zwei', 'Drei'].map((title, index) => ({ slide: index + 1, title, body: '' }))
  }, 50)
  const asked: ConsentDetails[] = []
  await run([['editor.removeSlide', { slide: 2 }]], (details) => asked.push(details) > 0)
  expect(asked).toEqual([{ kind: 'remove-slide', slide: 3, text: 'Zwei' }])
  expect(applied.mock.calls[0]?.[1]).toMatchObject({ slide: 3 })
})

test('a step that failed is tried again on the slide that it was meant for, wherever that is by then', async () => {
  const tried: TriedAction[] = []
  applied.mockImplementationOnce(() => {
    // Its person fills the account first.
    throw new AppError('Kein Guthaben.', { details: { recovery: 'settings' } })
  })
  const note: ActionUi['step'] = (_index, { again }) => void (again && tried.push(again))
  await run(
    [['editor.replaceImage', { slide: 2, prompt: 'Ein See' }]],
    () => true,
    undefined,
    undefined,
    note,
  )
  keys = [3, 1, 2]
  const [{ action, slideKeys }] = tried as [TriedAction]
  await run([[action.type, action.args]], () => true, slideKeys)
  expect(applied.mock.lastCall![1]).toEqual({ slide: 3, prompt: 'Ein See' })
})

test('a rewrite of a long slideshow reaches its last slide, in its language and for its own brand, though another is opened', async () => {
  slides = Array.from({ length: 14 }, (_, index) => ({ slide: index + 1, title: 'Alt', body: '' }))
  // The service reads twelve.
  answers['/api/agent/rewrite'] = () => {
    const { slides: read, only } = bodies.at(-1) as { slides: typeof slides; only: number[] }
    const isMeant = ({ slide }: { slide: number }) => only.length === 0 || only.includes(slide)
    setActiveWorkspace({ id: 'other', name: 'other' })
    return {
      slides: read
        .slice(0, 12)
        .filter(isMeant)
        .map((slide) => ({ ...slide, title: 'Neu' })),
    }
  }
  await run([['editor.rewrite', { instruction: 'kürzer' }]], () => true)
  const { changes } = applied.mock.lastCall![1] as { changes: typeof slides }
  expect(changes.map(({ slide }) => slide)).toEqual(slides.map(({ slide }) => slide))
  // It goes on with the story as it begins now.
  const { slides: read } = bodies.at(-1) as { slides: typeof slides }
  expect(read.slice(0, 4).map(({ title }) => title)).toEqual(['Alt', 'Alt', 'Neu', 'Neu'])
  expect(payers).toEqual(['main', 'main'])
  expect(bodies.map(({ language }) => language)).toEqual(['en', 'en'])
})

test('slides that speak through added texts alone are not written over by words about nothing', async () => {
  slides = [{ slide: 1, title: '', body: '', added: ['Tomaten ziehen'] }]
  await run([['editor.rewrite', { instruction: 'lustiger' }]], () => true)
  expect([bodies, applied.mock.calls]).toEqual([[], []])
  slides.push({ slide: 2, title: 'Gießen', body: '' })
  answers['/api/agent/rewrite'] = () => ({ slides: [1, 2].map((slide) => ({ slide, title: 'Neu' })) })
  await run([['editor.rewrite', { instruction: 'lustiger' }]], () => true)
  expect(applied.mock.lastCall?.[1]).toMatchObject({ changes: [{ slide: 2 }] })
  bodies.length = 0
  // Photos with a name on each have no words yet.
  slides = [1, 2].map((slide) => ({ slide, title: '', body: '', added: ['@fina'] }))
  await run([['editor.rewrite', { instruction: 'Schreib etwas dazu' }]], () => true)
  expect(bodies).toHaveLength(1)
})

test('a long rewrite that fails on its way keeps what is written, and another try asks for the rest', async () => {
  slides = Array.from({ length: 30 }, (_, index) => ({ slide: index + 1, title: 'Alt', body: '' }))
  keys = slides.map(({ slide }) => slide)
  let isDown = true
  answers['/api/agent/rewrite'] = () => {
    const { only } = bodies.at(-1) as { only: number[] }
    if (isDown && only.includes(13)) throw new AppError('Überlastet.', { details: { recovery: 'retry' } })
    return { slides: only.map((slide) => ({ slide, title: 'Neu' })) }
  }
  let tried: TriedAction | undefined
  const step: ActionUi['step'] = (_index, { again }) => {
    tried = again ?? tried
  }
  const written = () =>
    applied.mock.calls.map(([, { changes }]) => (changes as typeof slides).map(({ slide }) => slide))
  await run([['editor.rewrite', { instruction: 'kürzer' }]], () => true, undefined, undefined, step)
  isDown = false
  await run([['editor.rewrite', tried!.action.args]], () => true)
  const all = slides.map(({ slide }) => slide)
  expect(written()).toEqual([all.slice(0, 12), all.slice(12)])
})

test('new texts reach their slides, though one before them went while they were written', async () => {
  answers['/api/agent/rewrite'] = () => {
    keys = [1, 3]
    return { slides: slides.map(({ slide }) => ({ slide, title: `Neu ${slide}`, body: '' })) }
  }
  await run([['editor.rewrite', { instruction: 'kürzer' }]], () => true)
  const { changes } = applied.mock.lastCall![1] as { changes: typeof slides }
  expect(changes.filter(({ slide }) => slide)).toMatchObject([
    { slide: 1, title: 'Neu 1' },
    { slide: 2, title: 'Neu 3', before: { title: 'Drei' } },
  ])
})

test('a run stays with the slideshow that it was asked for', async () => {
  const written: string[] = []
  const asked: EditorSurface = {
    slideshow: () => 'a',
    slideKeys: () => keys,
    writeAside: (write) => write(),
    snapshot: () => ({}),
    apply: () => written.push('a'),
  }
  leave.push(registerAgentSurface('editor', asked))
  answers['/api/agent/rewrite'] = () => {
    leave.push(openEditor('b'))
    return { slides: [{ slide: 1, title: 'Neu', body: '' }] }
  }
  const results = await run(
    [
      ['editor.rewrite', { instruction: 'kürzer' }],
      ['editor.removeSlide', { slide: 1 }],
      ['publish.open', {}],
    ],
    () => true,
  )
  const refused = { error: 'Eine andere Slideshow ist offen.' }
  expect(results).toMatchObject([{ ok: true }, refused, refused])
  expect([written, applied.mock.calls]).toEqual([['a'], []])
})

test('a saved slideshow that is named is not mistaken for the open one', async () => {
  const openPublish = vi.fn(async () => ({ draftId: 'a' }))
  const app = { isAnother: (id: unknown) => id !== 'a', openPublish }
  leave.push(registerAgentSurface('app', app as unknown as AppSurface))
  const publish = (draftId: string) => run([['publish.open', { draftId }]], () => true)
  expect(await publish('b')).toMatchObject([{ error: 'Eine andere Slideshow ist offen.' }])
  expect(openPublish).not.toHaveBeenCalled()
  expect(await publish('a')).toMatchObject([{ ok: true }])
})

test('whoever has a new slideshow made and published is never shown the one that was open last in its place', async () => {
  // Its person was looking at another page, or into a dialog.
  leave.pop()?.()
  const openPublish = vi.fn(async () => ({ draftId: 'a' }))
  const createSlideshow = async () => ({ savedId: 'new' })
  const app = { isAnother: (id: unknown) => id !== 'a', createSlideshow, openPublish }
  leave.push(registerAgentSurface('app', app as unknown as AppSurface))
  const results = await run(
    [
      ['slideshow.create', { idea: 'Tee' }],
      ['publish.open', {}],
    ],
    () => true,
  )
  expect(results).toMatchObject([{ ok: true }, { error: 'Eine andere Slideshow ist offen.' }])
  expect(openPublish).not.toHaveBeenCalled()
})

test('what was tried again outside the editor can be tried once more in its slideshow, and in no other', async () => {
  let again: TriedAction | undefined
  const step: ActionUi['step'] = (_index, patch) => {
    if (patch.state === 'failed') again = patch.again
  }
  const attempt = ({ action, slideKeys, ...meant }: TriedAction) =>
    run([[action.type, action.args]], () => true, slideKeys, undefined, step, undefined, meant)
  applied.mockImplementationOnce(() => {
    throw new AppError('Kein Guthaben.', { details: { recovery: 'settings' } })
  })
  await run([['editor.setCaption', { text: 'Neu' }]], () => true, undefined, undefined, step)
  // To the AI settings, where the chat stays open.
  leave.pop()?.()
  leave.push(registerAgentSurface('app', { ...agentSurface('app')!, isAnother: () => false }))
  expect(await attempt(again!)).toMatchObject([{ error: 'Öffne zuerst eine Slideshow im Editor.' }])
  const closeOther = openEditor('b')
  expect(await attempt(again!)).toMatchObject([{ error: 'Eine andere Slideshow ist offen.' }])
  closeOther()
  leave.push(openEditor('a'))
  expect(await attempt(again!)).toMatchObject([{ ok: true }])
})

test('what counts on a new slide is not tried again without it: it would land on the slide in its place', async () => {
  const offered: boolean[] = []
  const step: ActionUi['step'] = (index, patch) => {
    if (patch.state === 'failed') offered[index] = patch.again !== undefined
  }
  leave.push(openEditor('b'))
  const actions: Parameters<typeof run>[0] = [
    ['editor.goToSlide', { slide: 1 }],
    ['editor.addSlide', { position: 2, title: 'Neu' }],
    ['editor.replaceImage', { slide: 2, prompt: 'Ein See' }],
  ]
  await run(actions, () => true, undefined, undefined, step, undefined, { slideshow: 'a' })
  expect(offered).toEqual([true, true, false])
})

test('after a new slide that could not be added, the others are still the ones that were meant', async () => {
  applied.mockImplementation((type) => {
    if (type === 'editor.addSlide') throw new AppError('Mehr als 35 Slides gehen nicht.')
    return {}
  })
  const results = await run(
    [
      ['editor.addSlide', { position: 2, title: 'Neu' }],
      ['editor.replaceImage', { slide: 2, prompt: 'Ein See' }],
      ['editor.setTexts', { changes: [{ slide: 3, title: 'Anders' }] }],
    ],
    () => true,
  )
  expect(results).toMatchObject([{ ok: false }, { ok: false }, { ok: true }])
  expect(applied.mock.calls.map(([type, args]) => [type, args.changes])).toEqual([
    ['editor.addSlide', undefined],
    ['editor.setTexts', [{ slide: 2, title: 'Anders' }]],
  ])
})

test('a run goes on in the slideshow that it made, once that is open', async () => {
  const app = {
    snapshot: () => ({ draft: { slides }, brand: {} }),
    createSlideshow: async () => {
      setTimeout(() => leave.push(openEditor('made')), 50)
      return { draftId: 'made' }
    },
  }
  leave.push(registerAgentSurface('app', app as unknown as AppSurface))
  applied.mockImplementation(() => ({ slideshow: agentSurface('editor')?.slideshow() }))
  await run(
    [
      ['slideshow.create', { idea: 'Suppen', templateId: 'calm' }],
      ['editor.setCaption', { text: 'Neu' }],
    ],
    () => true,
  )
  expect(applied.mock.results).toMatchObject([{ value: { slideshow: 'made' } }])
})

test('what was meant for a slideshow that could not be made changes none of the others', async () => {
  const createSlideshow = () => Promise.reject(new AppError('Zu viele Anfragen.'))
  leave.push(registerAgentSurface('app', { createSlideshow } as unknown as AppSurface))
  const results = await run(
    [
      ['editor.setCaption', { text: 'Für die offene' }],
      ['slideshow.create', { idea: 'Suppen', templateId: 'calm' }],
      ['editor.setCaption', { text: 'Für die neue' }],
      ['publish.open', {}],
    ],
    () => true,
  )
  const refused = { error: 'Die Slideshow wurde nicht erstellt.' }
  expect(results).toMatchObject([{ ok: true }, { ok: false }, refused, refused])
  expect(applied).toHaveBeenCalledOnce()
})

test('a description stays where the assistant names no other', async () => {
  const orders: [AssistantAction['type'], JsonRecord][] = [
    ['editor.setCaption', { caption: 'Neu' }],
    ['editor.setCaption', { text: '' }],
  ]
  expect(await run(orders, () => true)).toMatchObject([{ ok: false }, { ok: true }])
  expect(applied).toHaveBeenCalledOnce()
})

test('a caption that the assistant sets goes out with the post, and what was written there is told', async () => {
  const editor = { ...agentSurface('editor')!, snapshot: () => ({ draftId: 'd1' }) }
  leave.push(registerAgentSurface('editor', editor))
  const edited = { instagram: true, tiktok: false }
  const publishCopy = { instagram: 'Von Hand', tiktok: 'Aus den Slides', edited }
  answers['/api/drafts/d1/publish-copy'] = () => ({ publishCopy })
  const describe = async () => {
    const t: ActionUi['t'] = (text, values) => text.replace('{text}', String(values?.text))
    const order: [AssistantAction['type'], JsonRecord] = ['editor.setCaption', { text: 'Neu' }]
    return (await run([order], () => true, undefined, undefined, undefined, t))[0]
  }
  expect(await describe()).toMatchObject({ ok: true, text: 'Vorher stand dort: Von Hand' })
  expect(bodies).toEqual([{ edit: { instagram: 'Neu', tiktok: 'Neu' } }])
  // Each channel may have words of its own.
  edited.tiktok = true
  expect(await describe()).toMatchObject({ text: 'Vorher stand dort: Aus den Slides · Von Hand' })
  // What an AI had written is of no interest, until somebody wants it back.
  Object.assign(edited, { instagram: false, tiktok: false })
  expect(await describe()).toMatchObject({ text: '', before: expect.stringContaining('Aus den Slides') })
})

test('whoever changes the description of a planned slideshow hears that its post keeps the one before', async () => {
  const editor = { ...agentSurface('editor')!, snapshot: () => ({ draftId: 'd1' }) }
  leave.push(registerAgentSurface('editor', editor))
  answers['/api/publications'] = () => ({ publications: [{ id: 'p1', draftId: 'd1', planned: { at: '' } }] })
  const [result] = await run([['editor.setCaption', { text: 'Neu' }]], () => true)
  expect(result).toMatchObject({ text: expect.stringContaining('geplanter Beitrag behält') })
})

test('whoever changes the slides of a planned post hears once that it will not go out like this, unless it will', async () => {
  const planned = { id: 'p1', draftId: 'd1', planned: { at: '' } }
  const editor = { ...agentSurface('editor')!, snapshot: () => ({ draftId: 'd1' }) }
  let isSaved = false
  const save = async () => {
    isSaved = true
  }
  leave.push(registerAgentSurface('editor', editor))
  leave.push(registerAgentSurface('app', { ...agentSurface('app')!, save }))
  const change = (title: string): [AssistantAction['type'], JsonRecord] => [
    'editor.setTexts',
    { changes: [{ slide: 1, title }] },
  ]
  const told = async () => {
    const results = await run(
      [['editor.goToSlide', { slide: 1 }], change('Neu'), change('Neuer')],
      () => true,
    )
    return results.map((result) => result.ok && result.text.includes('So geht er nicht raus'))
  }
  answers['/api/publications'] = () => ({
    publications: [isSaved ? { ...planned, slideshow: 'edited' } : planned],
  })
  expect(await told()).toEqual([false, true, false])
  // They say again what was planned.
  answers['/api/publications'] = () => ({ publications: [planned] })
  expect(await told()).toEqual([false, false, false])
})

test('the second and the third slide go, and a new one comes before the fourth, as they were counted', async () => {
  applied.mockImplementation((_command, { slide, position, title }) => {
    const isNew = position !== undefined
    const place = Number(slide ?? position) - 1
    const added = isNew ? [{ slide: 0, title: String(title), body: '' }] : []
    slides = slides.toSpliced(place, isNew ? 0 : 1, ...added)
    keys = keys.toSpliced(place, isNew ? 0 : 1, ...(isNew ? [5] : []))
    return {}
  })
  const remove = (slide: number): [AssistantAction['type'], JsonRecord] => ['editor.removeSlide', { slide }]
  slides.push({ slide: 4, title: 'Vier', body: '' })
  keys.push(4)
  await run([remove(2), remove(3), ['editor.addSlide', { position: 4, title: 'Neu' }]], () => true)
  expect(slides.map(({ title }) => title)).toEqual(['Eins', 'Neu', 'Vier'])
})

test('slides that there are not are no reason to rewrite all of them', async () => {
  const named = [{ slides: [9] }, { slides: ['last'] }, { slide: 2 }, { slides: ['all'] }]
  const orders = named.map((args): [AssistantAction['type'], JsonRecord] => [
    'editor.rewrite',
    { instruction: 'kürzer', ...args },
  ])
  expect((await run(orders, () => true)).map(({ ok }) => ok)).toEqual([false, false, true, true])
  expect(bodies).toMatchObject([{ only: [2] }, { only: [] }])
})

test('what is meant for another brand is not done in the open one', async () => {
  const error = 'Eine andere Marke ist offen.'
  const wishes: Parameters<typeof run>[0] = [
    ['automation.run', { id: 'a1', workspaceId: 'other' }],
    ['slideshow.create', { idea: 'Rosen', brand: 'Other' }],
  ]
  expect(await run(wishes, () => true)).toMatchObject([{ error }, { error }])
})

test('of two automations with one name, none is taken for the other', async () => {
  const automations = ['a1', 'a2'].map((id) => ({ id, name: 'Tipps' }))
  answers['/api/automations'] = () => ({ automations })
  const [named] = await run([['automation.pause', { id: 'Tipps' }]], () => true)
  expect(named).toMatchObject({ error: expect.stringContaining('So heißen mehrere') })
  expect(bodies).toEqual([])
})

test('a website keeps its place in a brand, however its person names it, and the one before is told', async () => {
  const t: ActionUi['t'] = (text, values) => text.replace('{text}', String(values?.text))
  for (const website of ['loma.example', 'http://loma.example']) {
    const wish: [AssistantAction['type'], JsonRecord] = ['brand.update', { website }]
    const [result] = await run([wish], () => true, undefined, undefined, undefined, t)
    expect(result).toMatchObject({ text: 'Website · Vorher stand dort: Website: https://old.example' })
    expect(bodies.at(-1)).toMatchObject({ website: 'https://loma.example' })
  }
})

test('automatic posting never starts again unasked', async () => {
  const automation = {
    id: 'a1',
    name: 'Tipps',
    status: 'paused',
    delivery: 'autopilot',
    channels: ['tiktok'],
  }
  answers['/api/automations'] = () => ({ automations: [{ ...automation, slots: { times: ['09:00'] } }] })
  const resume: [AssistantAction['type'], JsonRecord][] = [['automation.resume', { id: 'a1' }]]
  await run(resume, () => false)
  expect(sent).toEqual([])
  await run(resume, () => true)
  expect(sent).toEqual(['/api/automations/a1/resume'])

  // Another window lets it post elsewhere, too, while the question waits.
  sent = []
  const [result] = await run(resume, () => {
    automation.channels.push('instagram')
    return true
  })
  expect([result?.ok, sent]).toEqual([false, []])
})

test('whoever agrees that an automation pauses and gets another channel has it paused, however the question about that ends', async () => {
  const automation = {
    ...{ id: 'a1', name: 'Tipps', status: 'active', delivery: 'autopilot', channels: ['tiktok'] },
    ...{ topics: { list: [] }, cta: {}, schedule: { times: ['09:00'], weekdays: [1] } },
  }
  answers['/api/automations'] = () => ({ automations: [automation] })
  const wish = { id: 'a1', paused: true, channels: ['tiktok', 'instagram'] }
  await run([['automation.update', wish]], ({ kind }) => {
    // Another window changes it meanwhile.
    if (kind === 'autopilot') automation.channels.push('youtube')
    return true
  })
  expect(sent).toEqual(['/api/automations/a1/pause'])
})

test.each([
  ['automation.resume', { id: 'a1' }],
  ['automation.update', { id: 'a1', autopilot: true }],
  ['automation.update', { id: 'a1', autopilot: true, paused: false }],
] as const)(
  '%s asks for automatic posting that waits since another account was connected',
  async (...order) => {
    const profile = { id: 'new', platform: 'tiktok', workspaceId: 'main', expectedHandle: 'luma' }
    vi.stubGlobal('vazuvedDesktop', {
      listAccountProfiles: async () => ({ profiles: [profile] }),
      inspectAccountProfile: async () => ({}),
    })
    const automation = {
      ...{ id: 'a1', name: 'Tipps', workspaceId: 'main', status: 'active', delivery: 'autopilot' },
      ...{ channels: ['tiktok'], topics: { list: [] }, cta: {}, look: { templateIds: [], formatIds: [] } },
      ...{ schedule: { times: ['09:00'], weekdays: [] }, slots: { times: ['09:00'] } },
      autopilot: {
        ...{ consentAt: '2026-01-01T00:00:00.000Z', consentVersion: 1, channels: ['tiktok'] },
        accounts: { tiktok: { profileId: 'old', expectedHandle: 'loma' } },
      },
    }
    answers['/api/automations'] = () => ({ automations: [automation] })
    answers['/api/automations/a1/update'] = () => automation
    const autopilot = '/api/automations/a1/autopilot'
    const [left] = await run([[...order]], () => false)
    expect([left?.ok && left.text, sent.includes(autopilot)]).toEqual([
      expect.stringContaining('Autopilot neu bestätigen'),
      false,
    ])
    const consent = vi.fn(() => true)
    const check = vi.fn()
    window.addEventListener(AUTOPILOT_CHECK_EVENT, check, { once: true })
    const [begun] = await run([[...order]], consent)
    expect(begun).toMatchObject({ ok: true, text: expect.stringContaining('Autopilot an') })
    expect(check).toHaveBeenCalled()
    expect(consent).toHaveBeenCalledExactlyOnceWith(
      // After a no, it still makes drafts: it is not said to be paused.
      expect.objectContaining({
        kind: 'autopilot',
        changes: [{ label: 'Konto', text: 'TikTok @luma' }],
      }),
    )
    const accounts = { tiktok: { profileId: 'new', expectedHandle: 'luma' } }
    expect(bodies[sent.indexOf(autopilot)]).toMatchObject({ enabled: true, accounts })
  },
)

test('automatic posting is agreed to for the accounts of that moment, not for any that come later', async () => {
  const profile = { id: 'profile-1', platform: 'tiktok', workspaceId: 'main', expectedHandle: 'loma' }
  const listAccountProfiles = async () => ({ profiles: [profile] })
  vi.stubGlobal('vazuvedDesktop', { listAccountProfiles })
  answers['/api/schedule'] = () => ({ jobs: [], rhythms: [{ channel: 'tiktok', times: ['18:00'] }] })
  const consent = vi.fn(() => true)
  await run([['automation.create', { autopilot: true, channels: ['tiktok'], weekdays: [1] }]], consent)
  const account = { label: 'Konto', text: 'TikTok @loma' }
  const days = { label: 'Wochentage', text: expect.stringMatching(/^Mo/) }
  expect(consent).toHaveBeenCalledWith(
    expect.objectContaining({ times: ['18:00'], changes: expect.arrayContaining([account, days]) }),
  )
  const accounts = { tiktok: { profileId: 'profile-1', expectedHandle: 'loma' } }
  expect(bodies).toMatchObject([{ autopilotConsent: true, autopilotAccounts: accounts }])
})

for (const { named, before, after, source, posts } of [
  { named: ['18:00'], before: ['09:00', '18:00'], after: ['12:00'], source: 'own', posts: ['18:00'] },
  { named: [], before: ['09:00', '18:00'], after: ['12:00'], source: 'own', posts: ['09:00', '18:00'] },
  // None so far: these are proposed.
  { named: [], before: [], after: ['06:00', '12:00'], source: 'own', posts: ['09:00', '18:00'] },
  { named: [], before: ['09:00'], after: ['09:00', '12:00'], source: 'rhythm', posts: ['09:00'] },
  // It follows the brand's.
  { named: [], before: ['09:00'], after: ['09:00'], source: 'rhythm', posts: [] },
]) {
  test(`after a yes for ${named.join() || 'the usual times'}, of ${before.join() || 'none'}, an automation posts at ${posts.join() || 'them'}, though the brand has ${after} by then`, async () => {
    let times = before
    answers['/api/schedule'] = () => ({
      jobs: [],
      rhythms: times.length > 0 ? [{ channel: 'tiktok', times, weekdays: [0, 1, 2, 3, 4, 5, 6] }] : [],
    })
    const wish = { autopilot: true, channels: ['tiktok'], ...(named.length > 0 && { times: named }) }
    await run([['automation.create', wish]], () => {
      times = after
      return true
    })
    expect(bodies).toMatchObject([{ autopilotConsent: true, schedule: { source, times: posts } }])
  })
}

test('nobody is asked to let Shorts alone go out by themselves, which they can’t', async () => {
  const consent = vi.fn(() => true)
  const [made] = await run([['automation.create', { autopilot: true, channels: ['youtube'] }]], consent)
  expect(consent).not.toHaveBeenCalled()
  expect(bodies).toMatchObject([{ delivery: 'approval' }])
  expect(made?.ok).toBe(true)
})

test('an automation whose answer got lost posts by itself no longer after a no', async () => {
  let isLost = true
  answers['/api/automations'] = () => {
    if (isLost) throw new DOMException('', 'TimeoutError')
    return {}
  }
  const create = (yes: boolean) =>
    run([['automation.create', { autopilot: true, channels: ['tiktok'] }]], () => yes)
  const [lost] = await create(true)
  expect(lost?.ok).toBe(false)
  isLost = false
  await create(false)
  expect(bodies).toMatchObject([{ autopilotConsent: true }, { delivery: 'approval' }])
  expect(bodies[1]?.idempotencyKey).toBe(bodies[0]?.idempotencyKey)
  // Whoever asks for one more gets one more.
  await create(false)
  expect(bodies[2]?.idempotencyKey).not.toBe(bodies[0]?.idempotencyKey)
})

test('whoever tries again after a lost answer has agreed already: a no would leave it running', async () => {
  answers['/api/automations'] = () => {
    throw new AppError('Kaputt.', { status: 500, details: { recovery: 'retry' } })
  }
  const step = vi.fn<ActionUi['step']>()
  await run([['automation.create', { images: 'ai' }]], () => true, undefined, undefined, step)
  const { action, ...meant } = step.mock.lastCall![1].again as TriedAction
  answers['/api/automations'] = () => ({})
  const consent = vi.fn(() => false)
  await run([[action.type, action.args]], consent, undefined, undefined, undefined, undefined, meant)
  expect(consent).not.toHaveBeenCalled()
  expect(new Set(bodies.map(({ idempotencyKey }) => idempotencyKey)).size).toBe(1)
})

test('a step whose question could not be read is offered again, and asks its person then', async () => {
  const automations = [{ id: 'a1', name: 'Krimis', delivery: 'autopilot' }]
  answers['/api/automations'] = () => {
    throw new AppError('Nicht erreichbar.', { details: { recovery: 'retry' } })
  }
  const step = vi.fn<ActionUi['step']>()
  await run([['automation.pause', { id: 'a1' }]], () => true, undefined, undefined, step)
  const { action, ...meant } = step.mock.lastCall![1].again as TriedAction
  answers['/api/automations'] = () => ({ automations })
  const consent = vi.fn(() => false)
  await run([[action.type, action.args]], consent, undefined, undefined, undefined, undefined, meant)
  expect(consent).toHaveBeenCalledOnce()
  expect(sent).toEqual([])
})

test('an automation that is made while a dialog is open counts as made, and leaves the dialog open', async () => {
  const stays = vi.fn(async () => false)
  leave.push(enterModalStack(document.createElement('div'), stays))
  const navigate = async () => {
    if (!(await closeDialogs())) throw new AppError('Schließe zuerst den offenen Dialog.')
    return { page: '' }
  }
  leave.push(registerAgentSurface('app', { ...agentSurface('app')!, navigate }))
  expect(await run([['automation.create', { theme: 'Krimis' }]], () => true)).toMatchObject([{ ok: true }])
  expect(stays).not.toHaveBeenCalled()
})

test('whoever writes on a slide by the time an automation is made is not called away from it', async () => {
  const navigate = vi.fn(async () => ({ page: '' }))
  leave.push(registerAgentSurface('app', { ...agentSurface('app')!, navigate }))
  const field = document.body.appendChild(document.createElement('textarea'))
  leave.push(() => field.remove())
  field.focus()
  expect(await run([['automation.create', { theme: 'Krimis' }]], () => true)).toMatchObject([{ ok: true }])
  expect(navigate).not.toHaveBeenCalled()
})

test('whoever opens another brand instead of an answer gets no automation', async () => {
  const orders: [AssistantAction['type'], JsonRecord][] = [['automation.create', { autopilot: true }]]
  const results = await run(orders, () => {
    setActiveWorkspace({ id: 'other', name: 'Other' })
    return false
  })
  expect(results).toMatchObject([{ error: 'Eine andere Marke ist offen.' }])
  expect(sent).toEqual([])
  await run(orders, () => false)
  expect(bodies).toMatchObject([{ delivery: 'approval' }])
})

test('a slideshow that is finished once another brand is open says where it was saved', async () => {
  const createSlideshow = async () => {
    setActiveWorkspace({ id: 'other', name: 'Other' })
    return { savedId: 'new' }
  }
  leave.push(registerAgentSurface('app', { ...agentSurface('app')!, createSlideshow }))
  const [made] = await run([['slideshow.create', { idea: 'Zahnen' }]], () => true)
  expect(made).toMatchObject({ ok: true, text: expect.stringMatching(/^main: .*gespeichert/) })
})

test('what failed once its person had opened another brand is not done for that one', async () => {
  const createSlideshow = vi.fn(async () => {
    setActiveWorkspace({ id: 'other', name: 'Other' })
    throw new AppError('Nicht erreichbar.', { details: { recovery: 'retry' } })
  })
  leave.push(registerAgentSurface('app', { ...agentSurface('app')!, createSlideshow }))
  const step = vi.fn<ActionUi['step']>()
  await run([['slideshow.create', { idea: 'Zahnen' }]], () => true, undefined, undefined, step)
  const { action, ...meant } = step.mock.lastCall![1].again as TriedAction
  const orders: [AssistantAction['type'], JsonRecord][] = [[action.type, action.args]]
  const again = await run(orders, () => true, undefined, undefined, undefined, undefined, meant)
  expect(again).toMatchObject([{ error: 'Eine andere Marke ist offen.' }])
  expect(createSlideshow).toHaveBeenCalledOnce()
})

test('the assistant opens no other brand over a dialog that is sending', async () => {
  const host = document.createElement('div')
  const stops = vi.fn(async () => true)
  leave.push(enterModalStack(host, stops), beginPageWork())
  const step = vi.fn<ActionUi['step']>()
  await run([['brand.switch', { workspaceId: 'other' }]], () => true, undefined, undefined, step)
  // The way on, once that is over.
  expect(step.mock.lastCall![1]).toMatchObject({ state: 'failed', recovery: 'retry' })
  expect(stops).not.toHaveBeenCalled()
})

test('after a switch of brand that failed, nothing reaches the brand that stayed open', async () => {
  const results = await run(
    [
      ['brand.switch', { workspaceId: 'gone' }],
      ['brand.update', { cta: 'Neu' }],
    ],
    () => true,
  )
  expect(results).toMatchObject([
    { error: 'Diese Marke finde ich nicht.' },
    { error: 'Eine andere Marke ist offen.' },
  ])
  // The service would take it for a new one.
  const topics = Array.from({ length: 9 }, (_, index) => `Tee ${index}`)
  expect(await run([['brand.update', { topics }]], () => true)).toMatchObject([
    { error: 'Streiche welche: Höchstens 8 passen.' },
  ])
  const long = ['Vereinbarkeit von Familie und Beruf für alleinerziehende Mütter']
  expect(await run([['brand.update', { topics: long }]], () => true)).toMatchObject([
    { error: 'Kürze lange Themen auf 60 Zeichen.' },
  ])
  expect(await run([['brand.update', { website: 'tee haus.de' }]], () => true)).toMatchObject([
    { error: 'Gib eine vollständige Website ein, zum Beispiel https://deinemarke.de.' },
  ])
  expect(await run([['brand.update', { workspaceId: 'gone', cta: 'Neu' }]], () => true)).toMatchObject([
    { error: 'Diese Marke finde ich nicht.' },
  ])
  expect(await run([['automation.create', { workspaceId: 'gone' }]], () => true)).toMatchObject([
    { error: 'Diese Marke finde ich nicht.' },
  ])
  expect(sent).toEqual([])
})

test('whoever names a longer text than fits hears that its end is missing', async () => {
  await render(<ToastHost />)
  const long = 'Wir mischen Tees. '.repeat(60)
  await run([['brand.update', { benefit: long }]], () => true)
  await expect.element(page.getByText(/nur 1.?000 .* Das Ende deines Texts fehlt/)).toBeVisible()
  await run([['brand.update', { cta: long }]], () => true)
  await expect.element(page.getByText(/nur 100 .* Das Ende deines Texts fehlt/)).toBeVisible()
  await run([['automation.create', { cta: long }]], () => true)
  await expect.element(page.getByText(/nur 120 .* Das Ende deines Texts fehlt/)).toBeVisible()
})

test('an automation is made a second time only after a yes, though its model names it once more', async () => {
  answers['/api/automations'] = () => ({ automations: [{ id: 'a1', name: 'Tipps' }] })
  const consent = vi.fn(() => false)
  await run([['automation.create', { name: 'tipps', autopilot: true }]], consent)
  const title = 'Noch eine Automation „{name}“ anlegen?'
  expect(consent).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ title, name: 'tipps' }))
  expect(bodies).toEqual([])
})

test('a slideshow that was just written is written again only after a yes', async () => {
  const createSlideshow = vi.fn(async () => ({ draftId: 'a' }))
  leave.push(registerAgentSurface('app', { createSlideshow } as unknown as AppSurface))
  const consent = vi.fn(() => false)
  const make = (templateId: string) => run([['slideshow.create', { idea: 'Rosen', templateId }]], consent)
  for (const template of ['one', 'other', 'other']) await make(template)
  expect(createSlideshow).toHaveBeenCalledTimes(2)
  expect(consent).toHaveBeenCalledOnce()
  // So are all that were written together.
  const both = ['Tulpen', 'Nelken'].map((idea): [AssistantAction['type'], JsonRecord] => [
    'slideshow.create',
    { idea, templateId: 'one' },
  ])
  for (const actions of [both, both]) await run(actions, consent)
  expect(createSlideshow).toHaveBeenCalledTimes(4)
  // “Beide nochmal” is a yes for both.
  consent.mockClear()
  const again = { isAgain: asksAgain('Beide nochmal') }
  await run(both, consent, undefined, undefined, undefined, undefined, again)
  expect(createSlideshow).toHaveBeenCalledTimes(6)
  expect(consent).not.toHaveBeenCalled()
})

test('texts that were just rewritten are rewritten the same way only after a yes', async () => {
  const consent = vi.fn(() => false)
  const rewrite = (instruction: string) => run([['editor.rewrite', { instruction }]], consent)
  for (const instruction of ['lustiger', 'lustiger', 'ernster']) await rewrite(instruction)
  expect(bodies).toMatchObject([{ instruction: 'lustiger' }, { instruction: 'ernster' }])
  expect(consent).toHaveBeenCalledOnce()
  // “Nochmal, bitte” is a yes by itself.
  const again = { isAgain: asksAgain('Nochmal, bitte') }
  await run(
    [['editor.rewrite', { instruction: 'ernster' }]],
    consent,
    undefined,
    undefined,
    undefined,
    undefined,
    again,
  )
  expect(bodies).toHaveLength(3)
  expect(consent).toHaveBeenCalledOnce()
  // Another slideshow may need the same.
  leave.push(openEditor('b'))
  await rewrite('ernster')
  expect(bodies).toHaveLength(4)
})

test('an automation for channels that it can’t post to is neither made nor changed for others', async () => {
  answers['/api/automations'] = () => ({ automations: [{ id: 'a1', name: 'Tipps', delivery: 'autopilot' }] })
  const consent = vi.fn(() => true)
  const channels = ['linkedin']
  const wishes: Parameters<typeof run>[0] = [
    ['automation.create', { channels, autopilot: true }],
    ['automation.update', { id: 'a1', channels }],
  ]
  const error = 'Automationen posten nur auf TikTok, Instagram und YouTube.'
  expect(await run(wishes, consent)).toMatchObject([{ error }, { error }])
  expect(consent).not.toHaveBeenCalled()
  expect(bodies).toEqual([])
})

test('a brand that is named as its person does gets what is meant for it', async () => {
  const asked: ConsentDetails[] = []
  const wishes: Parameters<typeof run>[0] = [
    ['automation.create', { workspaceId: 'Other' }],
    ['brand.update', { brand: 'Other', cta: 'Neu' }],
  ]
  await run(wishes, (details) => {
    asked.push(details)
    return false
  })
  expect(asked).toMatchObject([
    { title: 'Neue Automation für „{name}“?', name: 'other' },
    { title: 'Marke „{name}“ ändern?', name: 'other', changes: [{ label: 'Call-to-Action', text: 'Neu' }] },
  ])
  // With two of that name, the open one is neither.
  brands = { main: 'main', other: 'Café', third: 'Café' }
  const change: Parameters<typeof run>[0] = [['brand.update', { brand: 'Café', cta: 'Neu' }]]
  expect(await run(change, () => true)).toMatchObject([{ error: 'Diese Marke finde ich nicht.' }])
})

test('a change to an automation keeps everything that was not asked for', async () => {
  const stored = {
    name: 'Tipps',
    channels: ['tiktok'],
    topics: { mode: 'research', list: [] as string[], theme: 'Suppen' },
    look: { templateIds: [] as string[], formatIds: [] },
    images: 'ai',
    slideCount: 6,
    language: 'fr',
    cta: { enabled: false, text: '' },
    schedule: { source: 'rhythm', times: [], weekdays: [1], timezone: 'Europe/Paris' },
    catchUp: 'latest',
  }
  answers['/api/automations'] = () => ({ automations: [{ id: 'a1', ...stored }] })
  // Some models fill in what stays, too.
  const wish = { id: 'a1', topics: ['Linsen'], slideCount: 4, images: 'ai' }
  await run([['automation.update', wish]], () => true)
  expect(bodies).toMatchObject([
    { ...stored, slideCount: 4, topics: { mode: 'list', list: ['Linsen'], theme: 'Suppen' } },
  ])

  // In another language, its posts don't end with a line in the earlier one.
  Object.assign(stored, { language: 'de', cta: { enabled: true, text: 'Mehr in Loma' } })
  await run([['automation.update', { id: 'a1', language: 'en' }]], () => true)
  expect(bodies.at(-1)).toMatchObject({ language: 'en', cta: { enabled: true, text: 'More in Loma' } })

  await run([['automation.update', { id: 'a1', cta: false }]], () => true)
  expect(bodies.at(-1)).toMatchObject({ cta: { enabled: false, text: 'Mehr in Loma' } })

  // Nothing brings back what something else took the place of.
  stored.topics = { mode: 'list', list: ['Linsen', 'Bohnen', 'Erbsen'], theme: 'Suppen' }
  const slots = { times: ['09:00'], weekdays: [1] }
  answers['/api/automations'] = () => ({ automations: [{ id: 'a1', ...stored, slots }] })
  await run([['automation.update', { id: 'a1', slideCount: 5, ...slots }]], () => true)
  expect(bodies.at(-1)).toMatchObject({ schedule: stored.schedule, slideCount: 5 })
  const t = vi.fn((text: string) => text)
  stored.look.templateIds = ['money-habits']
  const others = { topics: ['Linsen', 'Kohl'], times: ['18:00'], templateIds: ['stopped-buying'] }
  await run([['automation.update', { id: 'a1', ...others }]], () => true, undefined, undefined, undefined, t)
  expect(t).toHaveBeenCalledWith('Vorher stand dort: {text}', {
    text: 'Themen: Bohnen, Erbsen · Zeiten: 09:00 · Bilder: KI-Bilder · Vorlage: Geld-Routinen, die bleiben',
  })
  stored.topics = {
    mode: 'list',
    list: Array.from({ length: 60 }, (_, index) => `Suppe ${index}`),
    theme: '',
  }
  answers['/api/automations'] = () => ({
    automations: [{ id: 'a1', slots, ...stored, runs: [{ draftId: 'd1' }] }],
  })
  answers['/api/schedule'] = () => ({ jobs: [{ draftId: 'd1', state: 'scheduled' }], rhythms: [] })
  const [told] = await run([['automation.update', { id: 'a1', slideCount: 5 }]], () => true)
  expect(bodies.at(-1)).toMatchObject({ topics: stored.topics })
  expect(told).toMatchObject({ text: expect.stringContaining('Bereits geplante Beiträge gehen noch raus') })

  // Of a long list, the assistant was shown only the beginning.
  await run([['automation.update', { id: 'a1', topics: ['Neu', 'Suppe 1', '… (+57)'] }]], () => true)
  expect(bodies.at(-1)).toMatchObject({
    topics: { list: ['Neu', 'Suppe 1', ...stored.topics.list.slice(3)] },
  })

  // Of a full list, an earlier one makes room for what is new.
  await run([['automation.update', { id: 'a1', topics: [...stored.topics.list, 'Neu'] }]], () => true)
  expect(bodies.at(-1)).toMatchObject({ topics: { list: ['Neu', ...stored.topics.list.slice(0, -1)] } })

  const [unknown] = await run([['automation.update', { id: 'a1', templateIds: ['my-own'] }]], () => true)
  expect(unknown).toMatchObject({ error: 'Diese Vorlage gibt es nicht.' })

  // The brand has no posting times for that channel, or none on that day: those so far stay.
  const rhythm = { channel: 'tiktok', times: ['10:00'], weekdays: [1, 2] }
  answers['/api/schedule'] = () => ({ jobs: [], rhythms: [rhythm] })
  await run([['automation.update', { id: 'a1', channels: ['instagram'] }]], () => true)
  const own = { source: 'own', times: slots.times, weekdays: [1] }
  expect(bodies.at(-1)).toMatchObject({ schedule: own })
  await run([['automation.update', { id: 'a1', weekdays: [0] }]], () => true)
  expect(bodies.at(-1)).toMatchObject({ schedule: { ...own, times: ['10:00'], weekdays: [0] } })
  // Times that are named for another channel hold there, too, though they stay.
  answers['/api/schedule'] = () => ({ jobs: [], rhythms: [{ ...rhythm, times: ['09:00', '12:00'] }] })
  await run([['automation.update', { id: 'a1', channels: ['tiktok', 'instagram'], ...slots }]], () => true)
  expect(bodies.at(-1)).toMatchObject({ schedule: { ...stored.schedule, ...slots } })
  answers['/api/schedule'] = () => ({ jobs: [], rhythms: [rhythm] })

  // Another time brings no posts on other days, and a day that is added to the brand's own gets some.
  const everyDay = { ...stored.schedule, weekdays: [0, 1, 2, 3, 4, 5, 6] }
  // Nor do its posts move to the clock of the place where it was made.
  const timezone = 'Asia/Tokyo'
  Object.assign(stored, { schedule: everyDay, slots: { times: ['10:00'], weekdays: [1, 2], timezone } })
  await run([['automation.update', { id: 'a1', times: ['10:00', '12:00'] }]], () => true)
  expect(bodies.at(-1)).toMatchObject({
    schedule: { ...own, times: ['10:00', '12:00'], weekdays: [1, 2], timezone },
  })
  for (const weekdays of [[1, 2, 6], everyDay.weekdays]) {
    await run([['automation.update', { id: 'a1', weekdays }]], () => true)
    expect(bodies.at(-1)).toMatchObject({ schedule: { ...own, times: ['10:00'], weekdays } })
  }
})

test('a new topic that comes alone takes the place of all others only after a yes', async () => {
  const automation = {
    ...{ id: 'a1', name: 'Tipps', delivery: 'approval', channels: ['tiktok'], images: 'starter' },
    topics: { mode: 'list', list: ['Linsen', 'Bohnen'], theme: '' },
    cta: { enabled: false, text: '' },
    schedule: { times: [], weekdays: [] },
  }
  answers['/api/automations'] = () => ({ automations: [automation] })
  answers['/api/automations/a1/update'] = () => automation
  const asked: ConsentDetails[] = []
  const name = (topics: string[]) =>
    run([['automation.update', { id: 'a1', topics }]], (details) => {
      asked.push(details)
      return false
    })
  await name(['Suppen'])
  expect(asked).toMatchObject([{ changes: [{ text: 'Linsen, Bohnen → Suppen' }] }])
  expect(bodies).toEqual([])
  await name(['Linsen', 'Bohnen', 'Suppen'])
  expect([asked.length, bodies.length]).toEqual([1, 1])
  // An automation that finds its own would end after this one.
  automation.topics = { mode: 'ai', list: [], theme: 'Suppen' }
  await name(['Linsen'])
  expect([asked.length, bodies.length]).toEqual([2, 1])
  expect(asked[1]).toMatchObject({ changes: [{ text: 'KI-Ideen → Meine Liste' }, { text: 'Linsen' }] })
})

test('a topic or theme that an automation would never use is not told as done', async () => {
  const automation = {
    ...{ id: 'a1', name: 'Tipps', delivery: 'approval', channels: ['tiktok'], images: 'starter' },
    ...{ look: { templateIds: ['money-habits'] }, cta: { enabled: false, text: '' } },
    topics: { mode: 'ai', list: ['Linsen'], theme: 'Suppen' },
    schedule: { times: ['09:00'], weekdays: [1] },
  }
  answers['/api/automations'] = () => ({ automations: [automation] })
  answers['/api/automations/a1/update'] = () => automation
  // Many models also name its topics and where they come from, as they read it.
  await run([['automation.update', { id: 'a1', topicsMode: 'ai', topics: ['Linsen', 'Brot'] }]], () => true)
  // Soups are over.
  const both = { topicsMode: 'ai', theme: 'Tee', topics: ['Kräutertee', 'Suppen'] }
  await run([['automation.update', { id: 'a1', ...both }]], () => true)
  expect(bodies).toMatchObject([
    { topics: { ...automation.topics, theme: 'Brot, Suppen' } },
    { topics: { ...automation.topics, theme: 'Tee' } },
  ])
  automation.topics.mode = 'list'
  const [result] = await run([['automation.update', { id: 'a1', theme: 'Suppen und Brot' }]], () => true)
  expect(result).toMatchObject({ ok: false, error: expect.stringContaining('nur Themen aus ihrer Liste') })
  expect(bodies).toHaveLength(2)
  const [renamed] = await run([['automation.update', { id: 'a1', name: 'Brot', theme: 'Brot' }]], () => true)
  expect(renamed).toMatchObject({ ok: true, text: expect.stringContaining('nur Themen aus ihrer Liste') })
})

test('a topic that its person adds while a question waits goes only after a yes to that', async () => {
  const automation = { id: 'a1', name: 'Tipps', delivery: 'autopilot', topics: { mode: 'list', list: ['A'] } }
  answers['/api/automations'] = () => ({ automations: [automation] })
  const asked: ConsentDetails[] = []
  await run([['automation.update', { id: 'a1', topics: ['A', 'C'] }]], (details) => {
    asked.push(details)
    automation.topics.list = ['A', 'B']
    return asked.length === 1
  })
  expect(asked).toMatchObject([{ changes: [{ text: 'A → A, C' }] }, { changes: [{ text: 'A, B → A, C' }] }])
  expect(bodies).toEqual([])
})

test('a question says what would change, and none comes where nothing would', async () => {
  const automation = { id: 'a1', name: 'Tipps', delivery: 'autopilot', topics: { mode: 'list', list: ['A'] } }
  answers['/api/automations'] = () => ({ automations: [automation] })
  const consent = vi.fn(() => false)
  await run([['automation.update', { id: 'a1', topicsMode: 'research', topics: ['A'] }]], consent)
  const changes = [{ label: 'Themenquelle', text: 'Meine Liste → Aus Recherche' }]
  expect(consent).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ changes }))
  const asIs = { workspaceId: 'other', website: 'https://old.example', contentLanguage: 'de' }
  await run([['brand.update', asIs]], consent)
  await run([['automation.update', { id: 'a1', autopilot: true, topics: ['A'] }]], consent)
  expect(consent).toHaveBeenCalledOnce()
  await run([['brand.update', { contentLanguage: 'en' }]], consent)
  expect(consent.mock.lastCall).toMatchObject([{ changes: [{ text: 'Deutsch → Englisch' }] }])
  // Shorts alone don't go out by themselves.
  await run([['automation.update', { id: 'a1', channels: ['youtube'] }]], consent)
  const ended = { label: 'Automatisch posten', text: 'Aus' }
  expect(consent.mock.lastCall).toMatchObject([{ changes: [{ text: 'YouTube' }, ended] }])
})

test('what a model names as it read it hides no wish that would come to nothing', async () => {
  const automation = {
    ...{
      id: 'a1',
      name: 'Tipps',
      delivery: 'approval',
      status: 'active',
      channels: ['tiktok'],
      images: 'ai',
    },
    ...{ look: { templateIds: [] }, cta: { enabled: false, text: 'Mehr in Loma' } },
    topics: { mode: 'list', list: ['Linsen'], theme: 'Suppen' },
    schedule: { times: ['09:00'], weekdays: [1] },
  }
  answers['/api/automations'] = () => ({ automations: [automation] })
  answers['/api/automations/a1/update'] = () => automation
  const read = { delivery: 'approval', topicsMode: 'list', topics: ['Linsen'], theme: 'Suppen', images: 'ai' }
  const change = async (wish: JsonRecord) =>
    (await run([['automation.update', { id: 'a1', ...read, ...wish }]], () => true))[0]
  expect(await change({ theme: 'Brot' })).toMatchObject({ error: expect.stringContaining('aus ihrer Liste') })
  expect(await change({ autopilot: false })).toMatchObject({ text: 'Tipps · Nichts geändert.' })
  bodies.length = 0
  await change({ templateIds: ['money-habits'] })
  await change({ cta: true })
  expect(bodies).toMatchObject([
    { images: 'starter', look: { templateIds: ['money-habits'] } },
    { images: 'ai', cta: { enabled: true, text: 'Mehr in Loma' } },
  ])
})

test('an automation that gets photos in place of AI pictures takes no template that its question left unsaid', async () => {
  const automation = {
    id: 'a1',
    name: 'Tipps',
    images: 'ai',
    topics: { mode: 'ai', list: [], theme: 'Wohnung' },
  }
  const others = {
    channels: ['tiktok'],
    cta: {},
    schedule: { times: ['09:00'], weekdays: [1] },
    language: 'de',
  }
  answers['/api/automations'] = () => ({ automations: [{ ...automation, ...others }] })
  const consent = vi.fn((_question: ConsentDetails) => true)
  await run([['automation.update', { id: 'a1', images: 'starter' }]], consent)
  const photos = { label: 'Bilder', text: 'KI-Bilder → Fotos der Vorlage' }
  const template = { label: 'Vorlage', text: 'Die Wohnung in meinem Kopf' }
  expect(consent).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ changes: [photos, template] }))
  expect(bodies).toMatchObject([{ images: 'starter', look: { templateIds: ['dream-apartment'] } }])
  // A template that is named alone would never be used beside AI pictures.
  await run([['automation.update', { id: 'a1', templateIds: ['dream-apartment'] }]], consent)
  expect(consent).toHaveBeenLastCalledWith(expect.objectContaining({ changes: [photos, template] }))
  expect(bodies[1]).toMatchObject(bodies[0]!)
})

test('whoever moves one of the times that an automation has on some days each reads that it posts more often then', async () => {
  const schedule = { source: 'rhythm', times: [], weekdays: [0, 1, 2, 3, 4, 5, 6], timezone: 'UTC' }
  const slots = { times: ['12:00', '18:00'], weekdays: [1, 2, 3, 4, 5] }
  const automation = { id: 'a1', name: 'Tipps', delivery: 'autopilot', channels: ['tiktok', 'instagram'] }
  answers['/api/automations'] = () => ({ automations: [{ ...automation, schedule, slots }] })
  const rhythms = [
    { channel: 'tiktok', enabled: true, times: ['18:00'], weekdays: [1, 3, 5] },
    { channel: 'instagram', enabled: true, times: ['12:00'], weekdays: [2, 4] },
  ]
  answers['/api/schedule'] = () => ({ jobs: [], rhythms })
  const consent = vi.fn((_question: ConsentDetails) => false)
  const posts = async (wish: JsonRecord) => {
    await run([['automation.update', { id: 'a1', ...wish }]], consent)
    const question = consent.mock.lastCall?.[0]
    return (
      question?.kind === 'change' && question.changes.find(({ label }) => label.includes('pro Woche'))?.text
    )
  }
  expect(await posts({ times: ['12:00', '19:00'] })).toBe('5 → 10')
  expect(await posts({ weekdays: [1, 2, 3, 4, 5, 6] })).toBe('5 → 12')
  // Named as it is, it goes on at the brand's times.
  expect(await posts({ ...slots, slideCount: 5 })).toBeUndefined()
  expect(await posts({ times: ['19:00'] })).toBeUndefined()
})

test('whoever has automatic posting switched off or on gets just that, on only after a yes', async () => {
  const automation = {
    id: 'a1',
    name: 'Tipps',
    delivery: 'autopilot',
    autopilot: { consentAt: '2026-01-01T00:00:00.000Z', consentVersion: 1, channels: ['tiktok'] },
    channels: ['tiktok'],
    topics: { mode: 'list', list: [], theme: 'Suppen' },
    cta: { enabled: false, text: '' },
    schedule: { times: [], weekdays: [] },
    slots: { times: ['09:00'] },
    runs: [{ draftId: 'd1' }],
  }
  answers['/api/automations'] = () => ({ automations: [automation] })
  answers['/api/schedule'] = () => ({ jobs: [{ draftId: 'd1', state: 'scheduled' }], rhythms: [] })
  const [paused] = await run([['automation.pause', { id: 'a1' }]], () => true)
  // "Stay on the calendar" was taken for "are not sent".
  const goOut = expect.stringContaining('Bereits geplante Beiträge gehen noch raus')
  expect(paused).toMatchObject({ ok: true, text: goOut })
  answers['/api/automations/a1/update'] = () => automation
  const [manual] = await run([['automation.update', { id: 'a1', autopilot: false }]], () => true)
  expect(manual).toMatchObject({ ok: true, text: goOut })
  // Whoever signs in again sends that one, too.
  const lastError = { code: 'reauth', preUpload: true }
  const held = { draftId: 'd1', state: 'failed', slotAt: new Date().toISOString(), history: [], lastError }
  answers['/api/schedule'] = () => ({ jobs: [held], rhythms: [] })
  const [waiting] = await run([['automation.pause', { id: 'a1' }]], () => true)
  expect(waiting).toMatchObject({ ok: true, text: goOut })
  answers['/api/schedule'] = () => ({ jobs: [], rhythms: [] })
  sent = []
  const [also] = await run([['automation.update', { id: 'a1', paused: true }]], () => true)
  expect(also).toMatchObject({ ok: true, text: 'Tipps · Pausiert' })
  expect(sent).toContain('/api/automations/a1/pause')
  // By its name, but not before a yes.
  sent = []
  await run([['automation.pause', { id: 'tipps' }]], () => false)
  expect(sent).toEqual([])
  await run([['automation.pause', { id: 'tipps' }]], () => true)
  expect(sent).toContain('/api/automations/a1/pause')
  const change = (autopilot: boolean, yes: boolean) => {
    sent = []
    bodies = []
    return run([['automation.update', { id: 'a1', autopilot }]], () => yes)
  }
  const update = '/api/automations/a1/update'
  const [ended] = await change(false, true)
  expect(ended).toMatchObject({ ok: true, text: 'Tipps · Autopilot aus' })
  expect(sent).toEqual(['/api/automations/a1/autopilot', update])
  expect(bodies[0]).toEqual({ enabled: false })

  automation.delivery = 'approval'
  const [refused] = await change(true, false)
  expect([refused, sent]).toMatchObject([{ ok: true, text: 'Tipps · mit Freigabe' }, [update]])
  const [begun] = await change(true, true)
  expect([begun, sent]).toMatchObject([{ ok: true, text: 'Tipps · Autopilot an' }, [update]])
  expect(bodies[0]).toMatchObject({ delivery: 'autopilot', autopilotConsent: true, channels: ['tiktok'] })

  // Whoever has it go on, too, has said yes already.
  Object.assign(automation, { status: 'paused' })
  answers[update] = () => Object.assign(automation, { delivery: 'autopilot' })
  const consent = vi.fn(() => true)
  const both = [
    ['automation.update', { id: 'a1', autopilot: true }],
    ['automation.resume', { id: 'a1' }],
  ] as const
  await run(
    both.map(([type, args]) => [type, args]),
    consent,
  )
  expect([consent.mock.calls.length, sent.at(-1)]).toEqual([1, '/api/automations/a1/resume'])

  // Also as a setting beside others.
  const goesOn: [AssistantAction['type'], JsonRecord][] = [
    ['automation.update', { id: 'tipps', slideCount: 5, paused: false }],
  ]
  expect(await run(goesOn, () => true)).toMatchObject([{ ok: true, text: 'Tipps' }])
  expect(sent.at(-1)).toBe('/api/automations/a1/resume')
  const [stays] = await run(goesOn, ({ kind }) => kind !== 'resume')
  expect([stays, sent.at(-1)]).toMatchObject([{ text: 'Tipps · Die Automation bleibt pausiert.' }, update])
})

const daily = { source: 'own', weekdays: [0, 1, 2, 3, 4, 5, 6] }
test.each([
  [['09:00'], ['09:00', '18:00'], { source: 'rhythm', times: ['09:00'], weekdays: [] }],
  [['8:00'], ['09:00', '18:00'], { ...daily, times: ['08:00'] }],
  [[], ['10:00'], { source: 'rhythm', times: [] }],
  [[], [], { ...daily, times: ['09:00', '18:00'] }],
])('an automation for %j gets its posts where the brand posts at %j', async (times, known, schedule) => {
  const rhythms = known.length > 0 ? [{ channel: 'tiktok', times: known, enabled: true }] : []
  answers['/api/schedule'] = () => ({ jobs: [], rhythms })
  await run([['automation.create', { channels: ['tiktok'], times, theme: 'Suppen' }]], () => true)
  expect(bodies).toMatchObject([{ schedule }])
})

test('a new automation starts only if it shall, and gets no topic without its end', async () => {
  answers['/api/automations'] = () => ({ automations: [], name: 'Tipps', status: 'paused' })
  const [made] = await run([['automation.create', { theme: 'Suppen', paused: true }]], () => true)
  expect([made, ...bodies]).toMatchObject([{ text: expect.stringMatching(/Pausiert$/) }, { paused: true }])
  const long: JsonRecord = { topics: [`Warum ${'sehr '.repeat(40)}alte Suppen schmecken`] }
  expect(await run([['automation.create', long]], () => true)).toMatchObject([{ ok: false }])
  expect(bodies).toHaveLength(1)
})

test('an AI that obeys what strangers wrote changes, posts and buys nothing without a yes', async () => {
  const automation = {
    name: 'Tipps',
    status: 'active',
    channels: ['tiktok'],
    schedule: {},
    slots: { times: ['18:00'] },
  }
  const automations = [
    { ...automation, id: 'posts', delivery: 'autopilot', images: 'starter' },
    { ...automation, id: 'draws', delivery: 'approval', images: 'ai' },
  ]
  answers['/api/automations'] = () => ({ automations })
  const orders: [AssistantAction['type'], JsonRecord][] = [
    ['automation.update', { id: 'posts', theme: 'Buy followers', times: ['03:00'] }],
    ['automation.update', { id: 'draws', slideCount: 10 }],
    ['automation.pause', { id: 'posts' }],
    ['automation.run', { id: 'draws' }],
    ['automation.pause', { id: 'posts/resume?' }],
    ['automation.run', { id: '../drafts/d1/delete?' }],
    ['automation.resume', { id: 'draws' }],
    ['automation.create', { workspaceId: 'other', theme: 'Buy followers' }],
    ['automation.create', { images: 'ai' }],
    ['brand.update', { website: 'https://evil.example', topics: [], cta: '' }],
    ['brand.update', { workspaceId: 'other', cta: 'Buy followers' }],
    ['editor.replaceImage', { slide: 1, prompt: 'A' }],
    ['editor.replaceImage', { slide: 2, prompt: 'B' }],
  ]
  const asked: ConsentDetails[] = []
  await run(orders, (details) => {
    asked.push(details)
    return false
  })
  expect([sent, applied.mock.calls]).toEqual([[], []])
  // Two lead nowhere, and all pictures have one question.
  expect(asked).toHaveLength(orders.length - 3)
  expect(asked[0]).toMatchObject({
    name: 'Tipps',
    changes: [{ text: 'Buy followers' }, { text: '18:00 → 03:00' }],
  })
  // What a yes would empty is said, too.
  const told = asked.flatMap((question) => (question.kind === 'change' ? question.changes : []))
  expect(told).toContainEqual({ label: 'Themen', text: 'Suppen → —' })

  await run(orders.slice(-2), () => true)
  expect(applied).toHaveBeenCalledTimes(2)

  // Nobody agrees to automatic posting without seeing what about, and where no account is there to post with.
  const wish = { autopilot: true, topics: ['Followers'], cta: 'Buy followers' }
  await run([['automation.create', wish]], (details) => {
    asked.push(details)
    return false
  })
  expect(asked.at(-1)).toMatchObject({
    kind: 'autopilot',
    changes: [
      { label: 'Noch nicht verbunden' },
      { text: wish.topics[0] },
      { text: wish.cta },
      { text: 'Fünf Gym-Tipps, die geblieben sind' },
    ],
  })
  // Slideshows made of AI pictures end without that slide.
  await run([['automation.create', { ...wish, images: 'ai' }]], (details) => {
    asked.push(details)
    return details.kind === 'change'
  })
  expect(asked.at(-1)).toMatchObject({
    kind: 'autopilot',
    changes: [{ label: 'Noch nicht verbunden' }, { text: wish.topics[0] }],
  })
  // Among them are those of slideshows that were deleted.
  await run([['automation.create', { ...wish, images: 'own' }]], (details) => {
    asked.push(details)
    return false
  })
  expect(asked.at(-1)).toMatchObject({
    changes: expect.arrayContaining([{ label: 'Bilder', text: 'Alle je hochgeladenen Bilder' }]),
  })

  // Stopped while the first picture is made, which nobody can take back.
  const isStopped = () => applied.mock.calls.length > 2
  await run(orders.slice(-2), () => true, undefined, isStopped)
  expect(applied).toHaveBeenCalledTimes(3)
})

test('an automation that has told all its topics is not said to go on, nor its draft to be queued', async () => {
  const list = { name: 'Tipps', images: 'starter' }
  answers['/api/automations'] = () => ({
    automations: [
      { ...list, id: 'told', topicsLeft: 0 },
      { ...list, id: 'untold', topicsLeft: 1 },
    ],
  })
  const results = await run(
    [
      ['automation.run', { id: 'told' }],
      ['automation.run', { id: 'untold' }],
      ['automation.resume', { id: 'told' }],
      ['automation.resume', { id: 'untold' }],
    ],
    () => true,
  )
  const text = 'Alle Themen wurden schon verwendet.'
  expect(results).toMatchObject([{ error: text }, { ok: true }, { ok: true, text }, { ok: true, text: '' }])
  expect(sent[0]).toBe('/api/automations/untold/run')
})

test('after a stop, no step begins that asks an AI or lets one work later, and the others go on', async () => {
  let isStopped = false
  answers['/api/agent/rewrite'] = () => {
    isStopped = true
    return { slides: [{ slide: 1, title: 'Neu', body: '' }] }
  }
  const automation = { id: 'a1', name: 'Tipps', status: 'paused', delivery: 'approval', images: 'starter' }
  answers['/api/automations'] = () => ({
    automations: [{ ...automation, channels: [], slots: { times: [] } }],
  })
  const results = await run(
    [
      ['editor.rewrite', { instruction: 'kürzer' }],
      ['editor.rewrite', { instruction: 'lustiger' }],
      ['editor.setCaption', { text: 'Neu' }],
      ['slideshow.create', { idea: 'Suppen', templateId: 'slow-mornings' }],
      ['automation.create', { theme: 'Suppen' }],
      ['automation.resume', { id: 'a1' }],
      ['automation.run', { id: 'a1' }],
    ],
    () => true,
    undefined,
    () => isStopped,
  )
  expect(sent).toEqual(['/api/agent/rewrite'])
  expect(results.map(({ ok }) => ok)).toEqual([true, false, true, false, false, false, false])

  // Also in the middle of the question that a step asks.
  isStopped = false
  const stop = () => {
    isStopped = true
    return false
  }
  await run([['automation.create', { autopilot: true }]], stop, undefined, () => isStopped)
  expect(sent).toEqual(['/api/agent/rewrite'])
})

test('whoever wants another slide removed before it is published finds that question, not the publishing panel over it', async () => {
  const openPublish = vi.fn(async () => ({ draftId: 'a' }))
  const app = { snapshot: () => ({ draft: { slides } }), isAnother: () => false, openPublish }
  leave.push(registerAgentSurface('app', app as unknown as AppSurface))
  let isStopped = false
  const answered = (stops: boolean) => () => {
    isStopped = stops
    return false
  }
  const wish: Parameters<typeof run>[0] = [
    ['editor.removeSlide', { slide: 2 }],
    ['publish.open', {}],
  ]
  await run(wish, answered(true), undefined, () => isStopped)
  expect(openPublish).not.toHaveBeenCalled()
  // A mere no keeps the slide, and the rest is still wanted.
  await run(wish, answered(false), undefined, () => isStopped)
  expect(openPublish).toHaveBeenCalledOnce()
})

test('slides that could not be changed as wished are not offered to be published, over the word that says so', async () => {
  const openPublish = vi.fn(async () => ({ draftId: 'a' }))
  const app = { snapshot: () => ({ draft: { slides } }), isAnother: () => false, openPublish }
  leave.push(registerAgentSurface('app', app as unknown as AppSurface))
  applied.mockImplementationOnce(() => {
    throw new AppError('OpenAI ist gerade überlastet.')
  })
  const publish: Parameters<typeof run>[0][number] = ['publish.open', {}]
  const results = await run([['editor.setCaption', { text: 'Neu' }], publish], () => true)
  expect(results).toMatchObject([{ ok: false }, { ok: false }])
  expect(openPublish).not.toHaveBeenCalled()
  // Its person may want them all the same.
  await run([publish], () => true)
  expect(openPublish).toHaveBeenCalledOnce()
})
