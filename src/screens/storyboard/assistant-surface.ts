import type { StoryboardSurface } from '../../models/assistant/assistant-surfaces.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { StoryboardKind } from '../../models/storyboard/storyboard-brief.ts'
import type { PublicCard } from '../../models/storyboard/storyboard-cards.ts'
import { endingOf, IS_BUILT, type StoryboardSession } from './storyboard-state.ts'

/** What the assistant can do in the open storyboard. Everything it passes comes from a model's answer. */
export function createStoryboardSurface(session: StoryboardSession, kind: StoryboardKind): StoryboardSurface {
  return {
    snapshot() {
      const { record, brief, cards } = session.getState()
      return {
        kind,
        status: record?.status ?? 'brief',
        brief,
        slides: cards.map(({ role, title, body, imageIdea }, index) => ({
          slide: index + 1,
          role,
          title,
          body,
          imageIdea,
        })),
      }
    },
    cardIds: () => session.getState().cards.map(({ id }) => id),
    requireOpen() {
      const state = session.getState()
      // Other cards take the place of these.
      if (state.busy === 'plan') {
        throw new AppError('Das Storyboard wird gerade geschrieben.', { details: { recovery: 'retry' } })
      }
      const ending = state.busy === 'build' ? IS_BUILT : endingOf(state)
      if (ending) throw new AppError(ending)
    },
    apply(changes) {
      session.edit((cards) => cards.map((card, index) => withChange(card, index + 1, changes)))
      return { changed: changes.length }
    },
  }
}

function withChange(card: PublicCard, slide: number, changes: JsonRecord[]): PublicCard {
  const change = changes.find((candidate) => candidate.slide === slide)
  if (!change) return card
  const text = (value: unknown, length: number, current: string) =>
    typeof value === 'string' ? value.slice(0, length) : current
  return {
    ...card,
    title: text(change.title, 150, card.title),
    body: text(change.body, 600, card.body),
    imageIdea: text(change.imageIdea, 600, card.imageIdea),
  }
}
