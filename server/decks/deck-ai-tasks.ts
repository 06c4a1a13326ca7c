import type { OfflineAnswers, StructuredTaskModule } from '../../src/models/ai/structured-task.ts'
import { criticReviewTask, stubCriticReview } from './critic-review.ts'
import { storyboardCardTask, stubStoryboardCard } from './storyboard-card-task.ts'

export const structuredStoryboardTask: StructuredTaskModule = (request) => {
  if (request.task === 'storyboard-card') return storyboardCardTask(request)
  return request.task === 'critic-review' ? criticReviewTask(request) : null
}

export const offlineStoryboardAnswers: OfflineAnswers = {
  switches: ['RADAREZ_AI_STUB', 'RADAREZ_CREATE_STUB', 'RADAREZ_REMIX_STUB'],
  answer(request) {
    const stub = { 'storyboard-card': stubStoryboardCard, 'critic-review': stubCriticReview }[
      request.task ?? ''
    ]
    return stub ? { ...stub(request), engine: 'qa-stub', provider: 'qa-stub', model: null } : null
  },
}
