import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { recordsOf } from '../../src/models/core/json.ts'
import { normalizeCreatorFormat } from '../../src/models/creator/creator-formats.ts'
import { normalizeCreatorOptions } from '../../src/models/creator/creator-looks.ts'
import { wholeIdea } from '../../src/models/creator/same-idea.ts'
import { normalizeHookStyle } from '../../src/models/creator/series.ts'
import { budgetDeckText } from '../../src/models/slide/text-budget.ts'
import { cardText } from '../../src/models/storyboard/card-text.ts'
import type { StoryboardBrief } from '../../src/models/storyboard/storyboard-brief.ts'
import { cardsFromCreatorPlan } from '../../src/models/storyboard/storyboard-cards.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { StoryboardPlanner } from './storyboards.ts'

interface CreatePlannerOptions {
  generate: GenerateSelected
  workspaceFor: (id: unknown) => Workspace
}

/** Plans a new slideshow from an idea, with the one text request that its creation would make anyway. */
export function createIdeaPlanner({ generate, workspaceFor }: CreatePlannerOptions): StoryboardPlanner {
  return async (brief, { workspaceId, options, signal }) => {
    const workspace = workspaceFor(workspaceId)
    const given = options ?? {}
    const hookStyle = normalizeHookStyle(given.hookStyle)
    const request = {
      topic: topicOf(brief, wholeIdea(brief, options)),
      benefit: benefitOf(brief, workspace),
      format: normalizeCreatorFormat(given.format),
    }
    const plan = await generate(
      {
        task: 'creator-plan',
        workspaceId,
        creatorOptions: normalizeCreatorOptions(given.creatorOptions),
        ...request,
        language: brief.language,
        slideCount: brief.slideCount,
        brand: brief.brand || workspace.brand || 'Eigene Marke',
        ...(hookStyle ? { hookStyle } : {}),
      },
      { signal },
    )
    const { visualDirection = null, musicMood = null, characters = '', engine } = plan
    // Cut now, where a person sees it: what is approved afterwards is never cut again.
    const slides = budgetDeckText(recordsOf(plan.slides), { language: brief.language })
    return {
      slides: cardsFromCreatorPlan({ ...plan, slides }),
      plannerState: { visualDirection, musicMood, characters, ...request },
      engine: typeof engine === 'string' ? engine : null,
    }
  }
}

/** What was added in the storyboard finds room beside a long idea. */
function topicOf({ topic, hook, tone }: StoryboardBrief, idea: string): string {
  const added = [hook && `\nHook-Idee: ${hook}`, tone && `\nTon: ${tone}`].join('')
  return clipText(clipText(idea, Math.max(topic.length, 500 - added.length)) + added, 500)
}

function benefitOf({ audience }: StoryboardBrief, { benefit }: Workspace): string {
  const parts = [cardText(benefit, 800), audience && `Zielgruppe: ${audience}`]
  return clipText(parts.filter(Boolean).join(' · '), 1000)
}
