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

/** What was added in the storyboard stands beside all of the idea. */
function topicOf({ hook, tone }: StoryboardBrief, idea: string): string {
  return [clipText(idea, 500), hook && `Hook-Idee: ${hook}`, tone && `Ton: ${tone}`]
    .filter(Boolean)
    .join('\n')
}

function benefitOf({ audience }: StoryboardBrief, { benefit }: Workspace): string {
  return [cardText(benefit, 1000), audience && `Zielgruppe: ${audience}`].filter(Boolean).join(' · ')
}
