import { BaseSequencer } from 'vitest/node'

type TestFiles = Parameters<BaseSequencer['sort']>[0]

/** The files that take longest. A fresh clone knows no times and begins with the largest files, which are others. */
const longest = [
  'desktop/accounts/account-controller.test.ts',
  'desktop/contract/contract.test.ts',
  'desktop/publisher/instagram-steps.test.ts',
  'desktop/publisher/proven-posts.test.ts',
  'desktop/publisher/sound-handover.test.ts',
  'desktop/publisher/stopped-steps.test.ts',
  'desktop/publisher/tiktok-steps.test.ts',
  'desktop/service/local-service.test.ts',
  'server/ai/ai-provider-routes.test.ts',
  'server/ai/chatgpt/chatgpt-generation.test.ts',
  'server/creation/creation.test.ts',
  'server/creation/every-button.test.ts',
  'server/creation/template-creation.test.ts',
  'server/planning/simulated-year.test.ts',
  'server/publishing/publisher-model.test.ts',
  'src/app/dev/slides/gallery.test.ts',
  'src/app/runners/automation-buttons.test.ts',
  'src/app/runners/automation-lives.test.ts',
  'src/models/starter/fresh-drafts.test.ts',
  'tests/e2e/every-page.test.ts',
  'tests/e2e/first-slideshow.test.ts',
  'tests/e2e/packaged-program.test.ts',
  'tests/e2e/phone-sending.test.ts',
  'tests/e2e/phone.test.ts',
  'tests/e2e/plan.test.ts',
  'tests/e2e/publishing-outcomes.test.ts',
  'tests/e2e/publishing-texts.test.ts',
  'tests/e2e/youtube.test.ts',
]

/** Begins with the longest test files, so that none of them still runs when all others are done. */
export default class LongFirst extends BaseSequencer {
  override async sort(files: TestFiles): Promise<TestFiles> {
    const isLong = ({ moduleId }: TestFiles[number]) => longest.some((path) => moduleId.endsWith(`/${path}`))
    const { long = [], others = [] } = Object.groupBy(await super.sort(files), (file) =>
      isLong(file) ? 'long' : 'others',
    )
    return [...long, ...others]
  }
}
