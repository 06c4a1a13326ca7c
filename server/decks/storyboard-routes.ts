import type { IncomingMessage, ServerResponse } from 'node:http'
import { recoveryOf } from '../../src/models/ai/recovery.ts'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { publicStoryboard, type Storyboard } from '../../src/models/storyboard/storyboard-cards.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { whenClientLeaves } from '../core/client-gone.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { Storyboards } from './storyboards.ts'

interface StoryboardRoutesOptions {
  storyboards: Storyboards
  generate: GenerateSelected
  workspaceFor: (id: unknown) => Workspace
}

const planBytes = 20_000
const reviewBytes = 40_000
/** 35 slides in two variants, with what each said before. */
const editBytes = 1_000_000
const storyboardPath = /^\/api\/storyboards\/([\w-]{1,80})(?:\/(card|approve|discard))?$/

export function createStoryboardRoutes(options: StoryboardRoutesOptions): RouteHandler {
  const { storyboards } = options

  async function answerPlan(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const signal = whenClientLeaves(response)
    const input = await body(request, planBytes)
    const workspaceId = options.workspaceFor(workspaceFromRequest(request, input)).id
    await answerWith(response, 201, () =>
      storyboards.plan({
        workspaceId,
        kind: input.kind,
        brief: input.brief,
        options: isRecord(input.options) ? input.options : null,
        signal,
      }),
    )
  }

  function actOn(
    id: string,
    action: string | undefined,
    workspaceId: string,
    input: JsonRecord,
    signal: AbortSignal,
  ): Storyboard | Promise<Storyboard> {
    switch (action) {
      case 'card':
        return storyboards.regenerate(id, workspaceId, input.index, { signal })
      case 'approve':
        return storyboards.approve(id, workspaceId, input.basedOn)
      case 'discard':
        return input.takeBack === true
          ? storyboards.restore(id, workspaceId)
          : storyboards.discard(id, workspaceId)
      default:
        return storyboards.update(id, workspaceId, {
          slides: input.slides,
          base: input.base,
          brief: isRecord(input.brief) ? input.brief : null,
        })
    }
  }

  return async (request, response, context) => {
    const { path } = context
    const isPost = request.method === 'POST'
    const isGet = request.method === 'GET'
    if (path === '/api/critic/review' && isPost) {
      await answerCriticReview(request, response, options)
      return true
    }
    if (path === '/api/storyboards' && isPost) {
      await answerPlan(request, response)
      return true
    }
    if (path === '/api/storyboards/latest' && isGet) {
      const workspaceId = workspaceFromRequest(request)
      const { searchParams } = context.url
      const draftId = searchParams.get('draftId')
      const sourceId = searchParams.get('sourceId') ?? undefined
      const kind = (['create', 'remix'] as const).find((known) => known === searchParams.get('kind'))
      await answerWith(response, 200, () =>
        draftId
          ? storyboards.forDraft(draftId, workspaceId)
          : storyboards.latest(workspaceId, {
              kind,
              sourceId,
              choices: choicesIn(searchParams),
              waits: searchParams.has('waits'),
              before: searchParams.get('before') ?? undefined,
            }),
      )
      return true
    }
    const [, id, action] = storyboardPath.exec(path) ?? []
    if (!id || !(isPost || (isGet && !action))) return false
    const signal = whenClientLeaves(response)
    await answerWith(response, 200, async () => {
      if (isGet) return storyboards.read(id, workspaceFromRequest(request))
      const input = await body(request, editBytes)
      return actOn(id, action, workspaceFromRequest(request, input), input, signal)
    })
    return true
  }
}

async function answerWith(
  response: ServerResponse,
  status: number,
  work: () => Storyboard | null | Promise<Storyboard | null>,
): Promise<void> {
  await refuseOwnErrors(response, async () => {
    const storyboard = publicStoryboard(await work())
    json(response, status, { storyboard })
  })
}

/** What can't be read is nobody's choice. */
function choicesIn(query: URLSearchParams): JsonRecord | undefined {
  const choices = query.get('choices')
  try {
    return choices === null ? undefined : recordOf(JSON.parse(choices))
  } catch {
    return {}
  }
}

/** Errors for people are answered here; a fault of the program goes on to where it is logged. */
async function refuseOwnErrors(response: ServerResponse, work: () => Promise<void>): Promise<void> {
  try {
    await work()
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    const { code, message, status = 422 } = error
    json(response, status, {
      error: clipText(message, 400) || 'Das hat nicht geklappt.',
      ...(code ? { code } : {}),
      recovery: recoveryOf(error),
    })
  }
}

async function answerCriticReview(
  request: IncomingMessage,
  response: ServerResponse,
  { generate, workspaceFor }: StoryboardRoutesOptions,
): Promise<void> {
  const signal = whenClientLeaves(response)
  const input = await body(request, reviewBytes)
  const workspace = workspaceFor(workspaceFromRequest(request, input))
  const slides = listOf(input.slides)
    .slice(0, MAX_SLIDES)
    .map((slide) => {
      const { title, body: text } = recordOf(slide)
      return { title: clipText(textForm(title), 200), body: clipText(textForm(text), 600) }
    })
  if (slides.length === 0) return json(response, 400, { error: 'Keine Slides zum Bewerten.' })
  await refuseOwnErrors(response, async () => {
    const review = await generate(
      {
        task: 'critic-review',
        workspaceId: workspace.id,
        kind: 'text',
        slides,
        brand: clipText(textForm(input.brand) || workspace.brand, 100),
        benefit: clipText(workspace.benefit, 600),
        topic: clipText(textForm(input.topic), 300),
        language: normalizeContentLanguage(input.language) ?? 'de',
      },
      { signal },
    )
    json(response, 200, review)
  })
}
