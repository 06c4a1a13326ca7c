/*
 * Runs the real service against fake model providers and gives a test one object to drive it and
 * to see what the providers were asked. Each provider request is sorted into a question, the
 * test's `behave` decides how it is met, and the question is noted before the fake replies.
 * Creations are started, stopped and watched over the service's HTTP interface. The running
 * service is kept on the world object and replaced on restart, so the methods read it from there
 * at each call.
 */
import { fileURLToPath } from 'node:url'
import { expect } from 'vitest'
import type { CreationProgress } from '../../src/models/creation/creation-progress.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import {
  type Behaviour,
  FAKE_KEY,
  type FakeProviders,
  type ProviderRequest,
  startFakeProviders,
} from './fake-providers.ts'
import { type RunningService, restarted, startService } from './start-service.ts'

const routeProviders = fileURLToPath(new URL('./route-providers.ts', import.meta.url))

/** What the model was asked for: the words, the post's description, or the picture of a slide, counted from 1. */
export type Question = 'words' | 'copy' | number

export interface CreationWorld {
  service: RunningService
  /** Decides how each question is answered. */
  behave: (question: Question) => Behaviour
  /** Questions that got an answer, in order. */
  answered: Question[]
  /** All questions. */
  asked: Question[]
  /** As the providers got them. */
  requests: readonly ProviderRequest[]
  start(body?: object, workspace?: string): Promise<string>
  /** Answers with the other variants of its idea. */
  stop(jobId: string): Promise<string[]>
  progressOf(jobId: string, workspace?: string): Promise<CreationProgress>
  /** Waits until the creation is as it should be. */
  reaches(
    jobId: string,
    fits: (progress: CreationProgress) => boolean,
    workspace?: string,
  ): Promise<CreationProgress>
  drafts(): Promise<Draft[]>
  /** Cuts the power, and starts again on the same data. */
  restart(): Promise<void>
  end(): Promise<void>
}

/**
 * Shared by the plan and the default request in `start`. A test that asks for another number of
 * slides still gets a plan of four, unless it passes its own `answer`.
 */
const slideCount = 4

/** A plan as a good model writes it; the scene tells which slide a picture is for. */
export function plan(motif: string): object {
  return {
    visualDirection: { palette: 'warm', light: 'soft', composition: 'calm' },
    slides: Array.from({ length: slideCount }, (_, index) => ({
      title: `Schritt ${index + 1} am Morgen`,
      body: index === 0 ? '' : 'Langsam und in Ruhe.',
      imagePrompt: `Scene number ${index + 1} with a window`,
      role: index === 0 ? 'hook' : 'insight',
      visual: { motif, shot: 'medium', textPosition: 'center' },
      icon: null,
    })),
    musicMood: 'peaceful',
    characters: 'two friends',
  }
}

const platformCopy = {
  title: 'Ein Morgen ohne Eile',
  description:
    'Vier kleine Schritte, mit denen der Tag ruhig beginnt, auch wenn er voll wird. Welcher fehlt dir noch?',
  hashtags: ['#morgenroutine', '#ruhe'],
}
const postCopy = JSON.stringify({
  copy: {
    instagram: platformCopy,
    tiktok: { ...platformCopy, title: 'So beginnt ein ruhiger Tag' },
    rationale: 'Ruhig.',
  },
})

/**
 * Sorts a request by its text. A picture is known by the sentence `plan` put into its prompt:
 * "Scene number 3 with a window" gives 3. If a test's own `answer` has image prompts without such
 * a sentence, its pictures count as `words`.
 */
function questionOf({ body }: ProviderRequest): Question {
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  if (text.includes('Write original social captions')) return 'copy'
  const scene = /Scene number (\d+)/.exec(text)?.[1]
  return scene ? Number(scene) : 'words'
}

/** The whole service with providers that do what a test wants. */
export async function startCreationWorld({
  motif = 'object-detail',
  env = {},
  data,
  answer = JSON.stringify(plan(motif)),
}: {
  motif?: string
  env?: Record<string, string>
  data?: string
  /** What the model writes. */
  answer?: string
} = {}): Promise<CreationWorld> {
  const fakes: FakeProviders = await startFakeProviders()
  // `--import` has Node load the routing module before the service's own code. `env` comes last,
  // so a test can override any of these settings. `restart` passes the same object, which keeps
  // the new process on the same fakes.
  const environment = {
    FAKE_PROVIDERS: fakes.url,
    NODE_OPTIONS: `--import=${routeProviders}`,
    RADAREZ_AI_STUB: '',
    ...env,
  }
  // `world` is declared further down, and reading it before then throws. Until that point the
  // providers may therefore get GET requests only, which return before touching it.
  fakes.behave = (request) => {
    if (request.method === 'GET') return 'good'
    const question = questionOf(request)
    // The fake has a single `answer` for all requests, so it is set anew for each question.
    fakes.answer = question === 'copy' ? postCopy : answer
    world.asked.push(question)
    // Looked up at each request, so a test can replace `world.behave` while a creation is running.
    const behaviour = world.behave(question)
    // Any other behaviour leaves the question in `asked` alone. The difference between the two
    // lists is thus what was asked without a proper answer.
    if (behaviour === 'good' || behaviour === 'slow') world.answered.push(question)
    return behaviour
  }
  const service = await startService({ data, env: environment })
  await service.request('/api/ai/credentials', { body: { provider: 'openai', apiKey: FAKE_KEY } })
  await service.request('/api/ai/preferences', {
    body: { textProvider: 'openai', imageProvider: 'openai', visionProvider: 'openai' },
  })
  // A function and not a constant, so that the header follows the address of the current service
  // after a restart.
  const local = () => ({ Origin: world.service.url })

  const world: CreationWorld = {
    service,
    behave: () => 'good',
    answered: [],
    asked: [],
    requests: fakes.requests,
    async start(body = {}, workspace) {
      // `body` is spread last: `start({ slideCount: 6 })` keeps the idea and the language but asks
      // for six slides.
      const idea = { idea: 'Ruhige Morgenroutine', generateImages: true, slideCount, language: 'de', ...body }
      const reply = await world.service.request('/api/public-adapt', {
        body: idea,
        workspace,
        headers: local(),
      })
      expect([200, 201], JSON.stringify(reply.body)).toContain(reply.status)
      return reply.body.job.id
    },
    async stop(jobId) {
      const body = { action: 'cancel', jobId }
      const reply = await world.service.request('/api/public-adapt', { body, headers: local() })
      expect(reply.status, JSON.stringify(reply.body)).toBe(200)
      return reply.body.variants
    },
    async progressOf(jobId, workspace) {
      const path = `/api/public-adapt?jobId=${jobId}`
      // The status is not checked, so an error reply comes back as its body.
      return (await world.service.request(path, { workspace, headers: local() })).body
    },
    async reaches(jobId, fits, workspace) {
      let progress = await world.progressOf(jobId, workspace)
      // Gives true once the progress fits, and otherwise the status and events as text. If the
      // minute runs out, the failed comparison shows where the creation got stuck.
      const look = async () => {
        progress = await world.progressOf(jobId, workspace)
        return fits(progress) || JSON.stringify([progress.job.status, progress.job.events])
      }
      await expect.poll(look, { timeout: 60_000, interval: 30 }).toBe(true)
      // The very progress that `fits` accepted, not a later reading.
      return progress
    },
    async drafts() {
      const { body } = await world.service.request('/api/state')
      // The examples are left out, so the list holds just what a test or a creation made.
      return body.drafts.filter(({ example }: Draft) => !example)
    },
    async restart() {
      world.service = await restarted(world.service, environment)
    },
    async end() {
      // The service stops first, so the providers are still there while it shuts down.
      await world.service.stop()
      await fakes.stop()
    },
  }
  return world
}
