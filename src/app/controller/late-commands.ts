/*
 * Builds the commands of four groups as wrappers around modules that are imported on their own.
 * The first call in a group waits for its module, creates that group's commands with the app and
 * passes its arguments on; later calls reuse what was created. The groups load independently of
 * one another, so a failure in one leaves the others usable.
 */
import { loadPatiently } from '../../clients/load-patiently.ts'
import { AppError } from '../../models/core/app-error.ts'
import { UNREACHABLE } from '../../models/core/unreachable.ts'
import { loadedAhead } from '../navigation/lazy-screen.ts'
import type {
  AppController,
  CreationCommands,
  ResearchCommands,
  StoryboardCommands,
  TrashCommands,
} from './app-types.ts'

/**
 * Parameters typed as never[] let commands with any parameters meet the constraint. The promise is
 * required because a wrapper can answer only after the load.
 */
type LateCommand = (...args: never[]) => Promise<unknown>

const creations = loadedAhead(() => import('./creation-commands.ts'))
const trash = loadedAhead(() => import('./trash-commands.ts'))
const research = loadedAhead(() => import('./research-commands.ts'))
const storyboards = loadedAhead(() => import('./storyboard-commands.ts'))

/** Commands that nothing on the first page waits for: their files load after it. */
export function createLateCommands(
  app: AppController,
): CreationCommands & TrashCommands & ResearchCommands & StoryboardCommands {
  const inCreations = late(app, async () => (await creations()).createCreationCommands(app))
  const inTrash = late(app, async () => (await trash()).createTrashCommands(app))
  const inResearch = late(app, async () => (await research()).createResearchCommands(app))
  const inStoryboards = late(app, async () => (await storyboards()).createStoryboardCommands(app))
  return {
    createPost: inCreations('createPost'),
    makeMore: inCreations('makeMore'),
    startAdaptation: inCreations('startAdaptation'),
    startCreation: inCreations('startCreation'),
    retryCreation: inCreations('retryCreation'),
    takeUpCreations: inCreations('takeUpCreations'),
    openCreation: inCreations('openCreation'),
    trashDraft: inTrash('trashDraft'),
    purgeDrafts: inTrash('purgeDrafts'),
    startDiscovery: inResearch('startDiscovery'),
    captureOriginals: inResearch('captureOriginals'),
    inspectPost: inResearch('inspectPost'),
    followPost: inResearch('followPost'),
    setPostFormat: inResearch('setPostFormat'),
    connectResearchBrowser: inResearch('connectResearchBrowser'),
    discoverLikeWinner: inResearch('discoverLikeWinner'),
    planStoryboard: inStoryboards('planStoryboard'),
    takeUpPlan: inStoryboards('takeUpPlan'),
    startRemixBrief: inStoryboards('startRemixBrief'),
    resumeStoryboard: inStoryboards('resumeStoryboard'),
    returnToStoryboard: inStoryboards('returnToStoryboard'),
    leaveStoryboard: inStoryboards('leaveStoryboard'),
    buildStoryboard: inStoryboards('buildStoryboard'),
    openBuiltStoryboard: inStoryboards('openBuiltStoryboard'),
  }
}

function late<Commands extends Record<keyof Commands, LateCommand>>(
  app: AppController,
  load: () => Promise<Commands>,
) {
  // Shared by the wrappers of one group: calls that arrive during a load wait for the same
  // promise.
  let loaded: Promise<Commands> | undefined
  return <Name extends keyof Commands>(name: Name): Commands[Name] =>
    (async (...args: never[]) => {
      loaded ??= loadPatiently(load)
      const commands = await loaded.catch(() => {
        // Without this, each later call would get the same rejected promise; now the next one
        // loads again.
        loaded = undefined
        const error = new AppError(UNREACHABLE)
        app.commands.fail(error)
        // The caller must not go on as if the command had run, although the user was already told.
        throw error
      })
      // Stands outside the catch, so an error of the command itself reaches the caller unchanged
      // and the loaded group is kept.
      return commands[name](...args)
    }) as Commands[Name]
}
