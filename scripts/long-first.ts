import { BaseSequencer } from 'vitest/node'

type TestFiles = Parameters<BaseSequencer['sort']>[0]

/**
 * The files that take longest, in the order that they begin in: those that mostly wait for pages (of the publisher)
 * take turns with those that compute. A fresh clone knows no times and would begin with the largest files.
 */
const longest = [
  'desktop/publisher/proven-posts.test.ts',
  'server/creation/creation.test.ts',
  'src/app/dev/slides/gallery.test.ts',
  'desktop/publisher/stopped-steps.test.ts',
  'server/creation/every-button.test.ts',
  'server/video/publishing-video.test.ts',
  'desktop/publisher/instagram-steps.test.ts',
  'server/creation/template-creation.test.ts',
  'server/ai/chatgpt/chatgpt-generation.test.ts',
  'desktop/publisher/tiktok-steps.test.ts',
  'src/models/starter/fresh-drafts.test.ts',
  'desktop/accounts/account-controller.test.ts',
  'desktop/publisher/sound-handover.test.ts',
  'server/video/video-studio.test.ts',
  'server/ai/chatgpt/chatgpt-runtime.test.ts',
  'desktop/contract/contract.test.ts',
  'desktop/service/local-service.test.ts',
  'server/ai/ai-provider-routes.test.ts',
  'desktop/publisher/confirmation-views.test.ts',
  'src/app/connection-buttons.test.ts',
  'server/stickers/sticker-routes.test.ts',
  'server/ai/codex/codex-images.test.ts',
  'server/publishing/publisher-model.test.ts',
  'src/app/runners/automation-lives.test.ts',
  'server/video/export-renderer.test.ts',
  // These share threads, which come last of all: a long one among them would end long after the others.
  'server/youtube/youtube-model.test.ts',
  'server/publishing/publisher.test.ts',
  'server/planning/simulated-year.test.ts',
  'server/remix/own-version.test.ts',
  'desktop/tools/find-subject.test.ts',
  'server/planning/scheduler.test.ts',
  'server/publishing/publication-images.test.ts',
  'server/youtube/short-publisher.test.ts',
  'server/planning/automations/automations.test.ts',
  'src/screens/studio/random-edits.test.ts',
  'server/media/thumbnails.test.ts',
  'server/ai/providers/providers.test.ts',
  'server/results/results.test.ts',
  'server/mobile/mobile-commands.test.ts',
  'desktop/window/close-guards.test.ts',
  'server/creation/originals-capture.test.ts',
  // Few workers share these: the shorter the last ones are, the sooner all are done.
  'tests/e2e/plan.test.ts',
  'tests/e2e/every-page.test.ts',
  'tests/e2e/publishing-texts.test.ts',
  'tests/e2e/publishing-outcomes.test.ts',
  'tests/e2e/youtube.test.ts',
  'tests/e2e/phone-sending.test.ts',
  'tests/e2e/phone.test.ts',
  'tests/e2e/editor.test.ts',
  'tests/e2e/publishing.test.ts',
  'tests/e2e/every-library.test.ts',
  'tests/e2e/video.test.ts',
  'tests/e2e/going-elsewhere.test.ts',
  'tests/e2e/research-extension.test.ts',
  'tests/e2e/discover.test.ts',
  'tests/e2e/elsewhere.test.ts',
  'tests/e2e/editor-returns.test.ts',
  'tests/e2e/storyboard.test.ts',
  'tests/e2e/desktop-program.test.ts',
  'tests/e2e/first-slideshow.test.ts',
  'tests/e2e/drafts.test.ts',
  'tests/e2e/accounts.test.ts',
  'tests/e2e/frame.test.ts',
  'tests/e2e/phone-posts.test.ts',
  'tests/e2e/activity.test.ts',
  'tests/e2e/channels.test.ts',
  'tests/e2e/connections.test.ts',
  'tests/e2e/assistant.test.ts',
  'tests/e2e/offline.test.ts',
  'tests/e2e/setup.test.ts',
  'tests/e2e/research-window.test.ts',
  'tests/e2e/packaged-program.test.ts',
  'tests/e2e/trash.test.ts',
  'tests/e2e/create.test.ts',
  'tests/e2e/results.test.ts',
  'tests/e2e/campaign-research.test.ts',
  'tests/e2e/home.test.ts',
]

/** Begins with the longest test files, so that none of them still runs when all others are done. */
export default class LongFirst extends BaseSequencer {
  override async sort(files: TestFiles): Promise<TestFiles> {
    const place = ({ moduleId }: TestFiles[number]) => {
      const found = longest.findIndex((path) => moduleId.endsWith(`/${path}`))
      return found < 0 ? longest.length : found
    }
    return (await super.sort(files)).toSorted((one, other) => place(one) - place(other))
  }
}
