/*
 * Tests how a session keeps the film of a draft saved while the service fails, other windows write
 * and studios are left and opened again. openSession puts a session beside a fake service whose
 * fields a test changes midway. The test then edits, lets the fake clock run and looks at what was
 * stored, told and shown. Nothing is saved or loaded unless that clock is moved or awaited work
 * gets its turn. The clock and the event stream are shared by the whole file, and most tests use
 * the same draft id.
 */
import { expect, test, vi } from 'vitest'
import { aSlide } from '../../../tests/support/video-projects.ts'
import { hasUnsavedChanges } from '../../clients/page-work.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { editCaptionText } from '../../models/video/captions/caption-edits.ts'
import { captionsFromSlides } from '../../models/video/captions/caption-sources.ts'
import { projectFromSlides, reconcileWithSlides } from '../../models/video/project-reconcile.ts'
import { rippleResize } from '../../models/video/timeline-operations.ts'
import { commit, type VideoProject } from '../../models/video/video-project.ts'
import { loadSavedFilm, openProjectSession, type ProjectSessionParts } from './project-autosave.ts'

/**
 * The fake service throws this text, and the test of the full disk expects the user to be told
 * exactly the same.
 */
const FULL = 'Auf diesem Computer ist kein Speicherplatz mehr frei. Es wurde nichts gespeichert.'

/** A session beside a service that keeps one project, and a clock that the test moves. */
function openSession({
  draftId = 'draft' as string | null,
  stored = null as VideoProject | null,
  isAway = false,
} = {}) {
  // The save function reads these fields anew at each call, so a test can break or mend the
  // service between two steps.
  const service = {
    stored,
    saves: [] as number[],
    isAway,
    losesAnswers: false,
    purged: '',
    isFull: false,
    holdsMs: 0,
  }
  const told: string[] = []
  let slides: Slide[] = [aSlide({ title: 'Eins' }), aSlide({ title: 'Zwei' })]
  const parts: ProjectSessionParts = {
    draftId,
    // A function and not a list, so the session sees slides that were edited behind its back.
    slides: () => slides,
    setSlides: (next) => {
      slides = next
    },
    notify: (message) => told.push(message),
    // Stands for a slideshow that is saved anew and gets another id. It may name session, which is
    // declared below, because it is called later.
    saveDraft: () => session.setDraftId('copy'),
    load: async () => {
      if (service.isAway) throw new AppError('Verbindung zum lokalen Dienst unterbrochen.')
      return service.stored
    },
    save: async (id, project, baseRevision) => {
      // Read and cleared before the wait, so just this one save is held up and then breaks off. A
      // save that starts meanwhile goes straight through.
      const { holdsMs } = service
      service.holdsMs = 0
      if (holdsMs > 0) await new Promise((end) => setTimeout(end, holdsMs))
      if (holdsMs > 0) throw new AppError('Verbindung zum lokalen Dienst unterbrochen.')
      if (id === service.purged) throw new AppError('', { status: 409, code: 'draft-purged' })
      if (service.isAway) throw new AppError('Verbindung zum lokalen Dienst unterbrochen.')
      if (service.isFull) throw new AppError(FULL, { status: 507 })
      const { stored } = service
      // A save has to be based on the stored revision. Otherwise nothing is written, and the
      // answer carries the stored film for the session to merge. The first save has nothing to
      // conflict with.
      if (stored && stored.revision !== baseRevision) return { project: stored, conflict: true }
      service.saves.push(project.revision)
      service.stored = project
      // Thrown after storing: the film is saved, yet the session hears of a failure.
      if (service.losesAnswers) throw new AppError('Verbindung zum lokalen Dienst unterbrochen.')
      return { project, conflict: false }
    },
  }
  const session = openProjectSession(parts)
  const close = session.open()
  // Makes the first shot longer, counted from what the session shows now. It starts at 3000 ms in
  // these tests, so 100 and then 400 give 3500.
  const lengthen = (ms: number) => {
    const { present } = session.state()
    session.change(rippleResize(present, present.shots[0]!.id, present.shots[0]!.durationMs + ms))
  }
  // Replaces the slides without telling the session, as an editor elsewhere would.
  const edit = (next: Slide[]) => {
    slides = next
  }
  return { session, parts, service, told, lengthen, close, edit, slides: () => slides }
}

/**
 * The async form lets promises settle between timers. With 0 it moves no time and just lets loads
 * and saves that are under way finish.
 */
const passed = (ms: number) => vi.advanceTimersByTimeAsync(ms)

vi.useFakeTimers()

let stream = new EventTarget()
// Has to be a function that can be called with new. The object it returns takes the place of the
// instance, so stream is the connection opened last.
vi.stubGlobal('EventSource', function connect() {
  stream = Object.assign(new EventTarget(), { close() {} })
  return stream
})
/**
 * The sign by which a session notices that the service is there again.
 */
const greet = () => stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))

test('several changes are saved once, and an untouched project never', async () => {
  const { session, service, lengthen, slides } = openSession()
  const before = slides()
  // Nothing to undo: slides with other times would hold back a planned post whose video is made of them.
  session.undo()
  session.redo()
  await passed(5000)
  expect(service.saves).toEqual([])
  expect(slides()).toBe(before)
  lengthen(100)
  lengthen(400)
  expect(session.state().saveStatus).toBe('pending')
  // Whoever quits now waits that long.
  expect(hasUnsavedChanges()).toBe(true)
  await passed(300)
  expect(slides()[0]).toMatchObject({ videoDurationSeconds: 3.5, videoTransition: 'fade' })
  await passed(600)
  // One save for two changes, each of which raised the revision by one. The undo below raises it
  // again, to 3, instead of going back to 1.
  expect(service.saves).toEqual([2])
  session.undo()
  await passed(900)
  expect(service.saves).toEqual([2, 3])
  // The undo takes back just the second change: 3500 less 400.
  expect(service.stored?.shots[0]?.durationMs).toBe(3100)
  expect(session.state()).toMatchObject({ saveStatus: 'saved', canRedo: true })
})

test('what could not be saved or loaded is there as soon as the service is back', async () => {
  const { session, service, lengthen } = openSession({ isAway: true })
  await passed(60_000)
  service.isAway = false
  greet()
  await passed(0)
  // No time has passed since the greeting, so it was the greeting that brought the film and not a
  // later attempt.
  expect(session.state().isAwaited).toBe(false)

  service.isAway = true
  lengthen(100)
  await passed(60_000)
  service.isAway = false
  greet()
  await passed(0)
  expect(session.state().saveStatus).toBe('saved')
})

test('what another window has saved anew without a change is not saved again and again', async () => {
  const { session, service, lengthen } = openSession()
  await passed(0)
  lengthen(100)
  await passed(900)
  // The same film under another revision. If a new revision alone were a reason to save, two
  // windows would keep answering each other.
  service.stored = { ...service.stored!, revision: 9 }
  greet()
  await passed(5000)
  expect(service.saves).toHaveLength(1)
  expect(session.state().saveStatus).toBe('saved')
})

test('a save that failed is repeated by itself, with what came since', async () => {
  const { session, service, lengthen } = openSession()
  await passed(0)
  service.isAway = true
  lengthen(100)
  await passed(900)
  expect(session.state().saveStatus).toBe('error')
  service.isAway = false
  await passed(3000)
  // The failed attempt threw before it was noted, so the single entry is the repeated one.
  expect(service.saves).toEqual([1])
  expect(session.state().saveStatus).toBe('saved')
})

test('a save that breaks off once a later one waits for it never takes the place of that one', async () => {
  const { session, service, lengthen } = openSession()
  await passed(0)
  // The save with 3100 ms hangs for 5 seconds and then fails, while the one with 3300 ms waits
  // behind it. Repeating the failed one afterwards would bring back the older length.
  service.holdsMs = 5000
  lengthen(100)
  await passed(900)
  lengthen(200)
  await passed(60_000)
  expect(service.stored?.shots[0]?.durationMs).toBe(3300)
  expect(session.state().saveStatus).toBe('saved')
})

test('on a full disk, whoever works on a film is told once what keeps it from being saved', async () => {
  const { session, service, told, lengthen } = openSession()
  await passed(0)
  service.isFull = true
  lengthen(100)
  await passed(60_000)
  // The save is tried again and again during this minute, but the message comes once. Once there
  // is space, saving works without a greeting or another edit.
  expect(told).toEqual([FULL])
  service.isFull = false
  await passed(60_000)
  expect(session.state().saveStatus).toBe('saved')
})

/**
 * The change also moves the revision on. Put into the service directly, it acts as another window
 * whose save the session has yet to learn of.
 */
const faded = (project: VideoProject, videoInMs: number) =>
  commit(project, { fades: { ...project.fades, videoInMs } })

test('two windows that changed different things have both', async () => {
  const { session, service, told, lengthen } = openSession()
  await passed(0)
  lengthen(100)
  await passed(900)
  service.stored = faded(service.stored!, 700)
  lengthen(100)
  // Time for two rounds: the first save meets the conflict and is merged, the second stores the
  // result.
  await passed(1800)
  expect(told).toEqual(['In einem anderen Fenster geändert. Neuester Stand geladen.'])
  const both = { shots: [{ durationMs: 3200 }, {}], fades: { videoInMs: 700 } }
  expect(session.state()).toMatchObject({ present: both, saveStatus: 'saved' })
  expect(service.stored).toMatchObject(both)
  // Undoing both own steps leads back to 3000 ms but keeps the other window's fade of 700. What
  // came from elsewhere is not a step of one's own.
  session.undo()
  session.undo()
  const theirs = { shots: [{ durationMs: 3000 }, {}], fades: { videoInMs: 700 } }
  expect(session.state()).toMatchObject({ present: theirs, steps: 0, canRedo: true })
})

test('two windows that changed two slides have both', async () => {
  const { service, told, lengthen } = openSession()
  await passed(0)
  lengthen(100)
  await passed(900)
  // Both windows change the same list of shots, so it has to be merged shot by shot. Taking either
  // list whole would lose a length.
  service.stored = rippleResize(service.stored!, service.stored!.shots[1]!.id, 5000)
  lengthen(100)
  await passed(1800)
  expect(told).toEqual(['In einem anderen Fenster geändert. Neuester Stand geladen.'])
  expect(service.stored?.shots).toMatchObject([{ durationMs: 3200 }, { durationMs: 5000 }])
})

// Both sides add the third slide by themselves, here the session and the direct call of
// reconcileWithSlides. They have to arrive at the same ids for its shot and captions, or the merge
// could not match them.
test('a slide that is new in the film is the same one for every window, with its captions', async () => {
  const texts = ['Eins', 'Zwei', 'Drei ganz neue Worte für alle'].map((title) => aSlide({ title }))
  const film = projectFromSlides(texts.slice(0, 2))
  const captioned = commit(film, {
    captions: { ...film.captions, source: 'slides', items: captionsFromSlides(film, texts) },
  })
  const { session, service, told, edit } = openSession({ stored: captioned })
  edit(texts)
  await passed(0)
  session.change((now) => editCaptionText(now, now.captions.items[0]!.id, 'Von mir'))
  // Meanwhile another window has written on a caption of the new slide.
  const theirs = reconcileWithSlides(captioned, texts)
  service.stored = editCaptionText(theirs, theirs.captions.items.at(-1)!.id, 'Von Hand')
  await passed(1800)
  expect(told).toEqual(['In einem anderen Fenster geändert. Neuester Stand geladen.'])
  const said = service.stored.captions.items.map(({ text }) => text)
  // The first caption carries the session's words and the last one those of the other window.
  expect([said[0], said.at(-1)]).toEqual(['Von mir', 'Von Hand'])
})

test('where two windows changed the same, the own version is one step away', async () => {
  const { session, service, told, lengthen } = openSession()
  await passed(0)
  lengthen(100)
  await passed(900)
  service.stored = faded(service.stored!, 700)
  // Both have set the same value, so one must give way: the stored 700 is shown and the own 300
  // goes into the history. Undoing brings it back and saves it.
  session.change(faded(session.state().present, 300))
  await passed(900)
  expect(told).toEqual([expect.stringContaining('„Rückgängig“ holt deine Fassung zurück')])
  expect(session.state().present.fades.videoInMs).toBe(700)
  session.undo()
  await passed(900)
  expect(service.stored?.fades.videoInMs).toBe(300)
})

test('a save whose answer was lost is nobody else’s, and what came since stays', async () => {
  const { session, service, told, lengthen } = openSession()
  await passed(0)
  // The film is stored, but the session still counts on the revision before. Its next save
  // therefore meets a conflict with its own film, which it has to recognise: no message, both
  // steps kept, and 3000 + 100 + 100 ms stored.
  service.losesAnswers = true
  lengthen(100)
  await passed(900)
  service.losesAnswers = false
  lengthen(100)
  await passed(5000)
  expect(told).toEqual([])
  expect(service.stored?.shots[0]?.durationMs).toBe(3200)
  expect(session.state()).toMatchObject({ steps: 2, saveStatus: 'saved' })
})

test('a film that can’t be read yet is waited for, and takes in what was changed meanwhile', async () => {
  const stored = faded(projectFromSlides([aSlide({ title: 'Eins' }), aSlide({ title: 'Zwei' })]), 700)
  const { session, service } = openSession({ stored, isAway: true })
  await passed(0)
  // The session works on a film made from the slides, as it could not load the stored one. Saving
  // that now could overwrite a film it has not seen, so the change stays pending until loading
  // works and is then merged into it.
  session.change(commit(session.state().present, { export: { preset: 'instagram', fps: 30, srt: false } }))
  await passed(900)
  expect(session.state().saveStatus).toBe('pending')
  service.isAway = false
  // No greeting here: the session has to try loading again by itself.
  await passed(5000)
  expect(service.stored).toMatchObject({ fades: { videoInMs: 700 }, export: { preset: 'instagram' } })
})

test('whoever leaves at once loses nothing', async () => {
  const { service, lengthen, close, slides } = openSession()
  await passed(0)
  lengthen(500)
  // Closing must not wait for the usual delay. The save and the new slide time are both there
  // without the clock moving.
  close()
  await passed(0)
  expect(service.saves).toEqual([1])
  expect(slides()[0]).toHaveProperty('videoDurationSeconds', 3.5)
})

test('whoever leaves the studio while nothing can be saved, and goes on there, keeps what they changed last', async () => {
  const { parts, service, told, lengthen, close } = openSession()
  await passed(0)
  lengthen(100)
  await passed(900)
  service.isAway = true
  lengthen(200)
  await passed(900)
  close()
  await passed(500)
  // The second session opens while the first still has 3300 ms that were not saved. It has to go
  // on from there, so that its 5000 ms win and the leftover save neither replaces them nor passes
  // for another window.
  const session = openProjectSession(parts)
  session.open()
  await passed(500)
  session.change((now) => rippleResize(now, now.shots[0]!.id, 5000))
  await passed(2000)
  service.isAway = false
  greet()
  await passed(60_000)
  expect(service.stored?.shots[0]?.durationMs).toBe(5000)
  expect(session.state().present.shots[0]?.durationMs).toBe(5000)
  expect(told).toEqual([])
})

test('whoever comes back to a saved film can still undo what they did there, unless it was changed elsewhere', async () => {
  // A draft id of its own, because the history outlasts a session and would otherwise meet that of
  // other tests.
  const { parts, service, lengthen, close, edit, slides } = openSession({ draftId: 'left' })
  await passed(0)
  lengthen(500)
  await passed(900)
  close()
  await passed(0)
  // A slide that was added in between does not cost the history: undo still leads from 3500 to
  // 3000 ms, and redo back.
  edit([...slides(), aSlide({ title: 'Drei' })])
  const again = openProjectSession(parts)
  const leave = again.open()
  await passed(0)
  again.undo()
  await passed(900)
  expect(service.stored?.shots[0]?.durationMs).toBe(3000)
  expect(slides()[0]).toMatchObject({ videoDurationSeconds: 3 })
  again.redo()
  await passed(900)
  expect(service.stored?.shots[0]?.durationMs).toBe(3500)
  leave()
  await passed(0)
  // The stored film is no longer the one that was left, so its old steps don't fit any more and
  // are dropped.
  service.stored = faded(service.stored!, 700)
  const last = openProjectSession(parts)
  last.open()
  await passed(0)
  expect(last.state()).toMatchObject({ canUndo: false, present: { fades: { videoInMs: 700 } } })
})

test('a film is sent as its studio showed it last, and not before that is saved', async () => {
  const { service, lengthen, close } = openSession()
  await passed(0)
  lengthen(100)
  await passed(900)
  service.isAway = true
  lengthen(200)
  await passed(900)
  close()
  await passed(0)
  const load = async () => service.stored
  // The stored film still has 3100 ms while the studio last showed 3300, so sending it now would
  // send the wrong one.
  await expect(loadSavedFilm('draft', load)).rejects.toThrow('noch nicht gespeichert')
  service.isAway = false
  // Nothing else happens between the two calls, so the second one itself gets the waiting change
  // saved before it loads.
  expect((await loadSavedFilm('draft', load))?.shots[0]?.durationMs).toBe(3300)
})

test('what comes late for a studio that was left shows in the one that is open', async () => {
  const left = openSession()
  await passed(0)
  left.lengthen(100)
  await passed(900)
  left.close()
  // Same draft id, but a fake service of its own that starts with the film as it was left.
  const { session, service, told } = openSession({ stored: left.service.stored })
  await passed(0)
  left.session.change(faded(left.session.state().present, 700))
  await passed(900)
  expect(session.state().present.fades.videoInMs).toBe(700)
  // The two fakes share no storage, so the late save is carried over by hand. The open session has
  // to know its revision already, or its own next save would meet a conflict and tell of another
  // window.
  service.stored = left.service.stored
  session.change(commit(session.state().present, { export: { preset: 'instagram', fps: 30, srt: false } }))
  await passed(900)
  expect(told).toEqual([])
  expect(service.stored).toMatchObject({ fades: { videoInMs: 700 }, export: { preset: 'instagram' } })
})

test('what comes late for a studio that was left changes no slides: they may have been edited since', async () => {
  const { session, service, slides, edit, close } = openSession()
  await passed(0)
  close()
  const edited = [aSlide({ title: 'Eins, besser' }), aSlide({ title: 'Zwei' })]
  edit(edited)
  session.change((now) => faded(now, 700))
  await passed(900)
  expect(service.stored?.fades.videoInMs).toBe(700)
  // Compared by identity: the film is saved, but the closed session must not call setSlides.
  expect(slides()).toBe(edited)
})

test('a draft that was never saved gets its video saved with its first id', async () => {
  const { session, service, lengthen } = openSession({ draftId: null })
  // There is no id to save under yet. The change is kept, and setting the id is enough to have it
  // saved.
  lengthen(100)
  await passed(2000)
  expect(service.saves).toEqual([])
  session.setDraftId('draft')
  await passed(900)
  expect(service.saves).toEqual([1])
})

test('when its slideshow was deleted for good elsewhere, the film goes on with the copy', async () => {
  const { session, service, lengthen } = openSession()
  await passed(0)
  service.purged = 'draft'
  lengthen(100)
  // This round is refused because the draft is gone. The session then asks for the draft to be
  // saved, gets the id of the copy, and the next round saves the film there with its undo step
  // intact.
  await passed(900)
  expect(service.saves).toEqual([])
  await passed(900)
  expect(service.saves).toEqual([1])
  expect(session.state()).toMatchObject({ saveStatus: 'saved', steps: 1 })
})

test('a slide whose deletion is taken back elsewhere has the same place and time in the film', async () => {
  const { session, service, lengthen, edit, slides } = openSession()
  await passed(0)
  lengthen(700)
  await passed(900)
  const [made, before] = [service.stored, slides()]
  // Fits the film to the slides of the moment for showing, without changing what the session
  // holds.
  const shown = () => session.onSlides(session.state().present, slides()).shots
  edit(before.slice(1))
  expect(shown()).toHaveLength(1)
  await passed(5000)
  // The very same object is still stored: a slide that is missing is no reason to save. The film
  // keeps its shot, which is how it returns in its place with its own time.
  expect(service.stored).toBe(made)
  edit(before)
  expect(shown()).toEqual(made?.shots)
})

test('words written for a slide never stand over one that takes its place', async () => {
  const { session, service, edit, slides, close } = openSession()
  await passed(0)
  session.change((film) => {
    // The second caption is rewritten by hand and belongs to the second slide. While another slide
    // stands there, that slide's own title is shown, and the written words return with their
    // slide.
    const items = captionsFromSlides(film, slides())
    const captioned = commit(film, { captions: { ...film.captions, source: 'slides', items } })
    return editCaptionText(captioned, items[1]!.id, 'Von Hand')
  })
  await passed(300)
  const said = () =>
    session.onSlides(session.state().present, slides()).captions.items.map(({ text }) => text)
  const before = slides()
  edit(before.with(1, aSlide({ title: 'Neu' })))
  expect(said()).toEqual(['Eins', 'Neu'])
  edit(before)
  expect(said()).toEqual(['Eins', 'Von Hand'])
  // Nor once it was there when the studio was left, or a change of the film was undone.
  edit(before.with(1, aSlide({ title: 'Neu' })))
  close()
  await passed(900)
  // Reads the stored film as a newly opened studio would, not through the session.
  const film = () => reconcileWithSlides(service.stored!, slides()).captions.items.map(({ text }) => text)
  expect(film()).toEqual(['Eins', 'Neu'])
  session.open()
  session.change((now) => commit(now, { fades: { ...now.fades, videoInMs: 500 } }))
  await passed(900)
  // The step before this change comes from the time when the old slide was there, so undoing could
  // bring its words back over the new one.
  session.undo()
  expect(said()).toEqual(['Eins', 'Neu'])
})

test('a drag is one step to undo', async () => {
  const { session, lengthen } = openSession()
  session.gesture.begin()
  // Five changes within the gesture count as one step, from 3000 to 3500 ms. With the later one to
  // 3600, two undos lead back to the start.
  for (let step = 0; step < 5; step++) lengthen(100)
  session.gesture.end()
  lengthen(100)
  session.undo()
  session.undo()
  expect(session.state()).toMatchObject({ steps: 0, present: { shots: [{ durationMs: 3000 }, {}] } })
})

test('music that was picked stays when an edit is undone', async () => {
  const { session, lengthen } = openSession()
  lengthen(100)
  const music = { trackId: 'paper-boats', excerptStartMs: 0 }
  // Goes into the film without becoming a step. It has to reach the versions before and after as
  // well, or undo and redo would bring back a film without the music.
  session.silent((project) => commit(project, { audio: { ...project.audio, music } }))
  session.undo()
  expect(session.state().present).toMatchObject({ shots: [{ durationMs: 3000 }, {}], audio: { music } })
  session.redo()
  expect(session.state().present).toMatchObject({ shots: [{ durationMs: 3100 }, {}], audio: { music } })
})
