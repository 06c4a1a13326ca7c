/*
 * Plays the desktop program for a page under test. A script in the page offers the program's
 * interface on `window`; its publish call crosses into Node, where the publication is claimed from
 * the service and progress events are reported for each channel. The chosen outcome decides which
 * events those are. The service thus goes through its own desktop routes, though no platform is
 * contacted.
 */
import type { BrowserContext, Page } from 'playwright'
import type { DesktopClaim, ProgressEvent } from '../../src/models/publishing/desktop-run.ts'
import type { AccountTarget } from '../../src/models/publishing/publication-types.ts'
import type { RunningService } from './start-service.ts'

/**
 * Used for both accounts in the page, and also the part of the TikTok address that `stepsTo`
 * replaces.
 */
const handle = 'loma.mornings'
/** What the last click on a platform led to. */
/** `sought`: unclear, and the program still looks for the post. */
export type Outcome = 'published' | 'refused' | 'review' | 'unclear' | 'sought'

const postAddress: Record<string, string> = {
  tiktok: `https://www.tiktok.com/@${handle}/photo/7412345678901234567`,
  instagram: 'https://www.instagram.com/p/Cabc123/',
}

type Step = Pick<ProgressEvent, 'status' | 'error' | 'receipt' | 'autoConfirm'>

/**
 * Turns an outcome into the events to report, in order. Apart from `refused`, each begins with
 * `submitting`, so the last click counts as made; a refusal is reported without it.
 */
function stepsTo(outcome: Outcome, platform: string, { profileId, expectedHandle }: AccountTarget): Step[] {
  // Puts the account's own handle into the address. The Instagram address does not contain the
  // handle and stays as it is.
  const url = postAddress[platform]?.replace(handle, expectedHandle)
  const proof = { confirmed: true, account: expectedHandle, profileId, contentMatched: true, url }
  const sending: Step = { status: 'submitting' }
  switch (outcome) {
    case 'refused':
      return [{ status: 'blocked', error: 'Die Plattform hat nicht alle Slides übernommen.' }]
    case 'unclear':
      return [sending, { status: 'uncertain', error: 'Keine Antwort nach dem letzten Klick.' }]
    case 'sought':
      return [sending, { status: 'uncertain', error: 'Keine Antwort.', autoConfirm: true }]
    case 'review': {
      const verification = { source: 'tiktok-studio-row', captionMatched: true, underReview: true, url }
      const receipt = { ...proof, signal: 'verified-pending-post' as const, verification }
      return [sending, { status: 'pending-review', receipt }]
    }
    case 'published':
      return [sending, { status: 'published', receipt: { ...proof, signal: 'explicit-success' } }]
  }
}

/** Sends a prepared publication as the desktop program would; the platforms treat it as `outcomes` says. */
export async function sendAsDesktop(
  service: RunningService,
  request: { publicationId: string },
  outcomes: Record<'tiktok' | 'instagram', Outcome>,
): Promise<{ status: string; publicationId: string }> {
  const path = `/api/publications/${request.publicationId}`
  // Claims the publication. The reply carries the token that each progress event has to repeat,
  // and the channels to serve.
  const started = await service.request(`${path}/desktop-start`, { body: request, locale: 'de' })
  if (started.status !== 200) throw new Error(started.body.error)
  const { desktopToken, workspaceId, channels, accountTargets } = started.body as DesktopClaim
  for (const platform of channels) {
    // Used when the claim names no account for this platform, so that a receipt still has a handle
    // to show.
    const account = accountTargets?.[platform] ?? { profileId: '', expectedHandle: handle }
    // `outcomes` is read when the channel's turn comes, so a test may change the object between
    // two posts. The events go out one by one, because `submitting` must arrive before the result.
    for (const step of stepsTo(outcomes[platform], platform, account)) {
      // Platform and status differ between the events of one run and stand at the front of the id.
      // Cutting it to 100 characters therefore shortens the token and cannot make two of these ids
      // equal.
      const event = {
        eventId: `${platform}-${step.status}-${desktopToken}`.slice(0, 100),
        workspaceId,
        desktopToken,
        platform,
      }
      const reply = await service.request(`${path}/desktop-progress`, {
        body: { ...event, ...step },
        locale: 'de',
      })
      // Ends the run at the first event the service rejects; later steps and channels are not
      // reported.
      if (reply.status !== 200) throw new Error(reply.body.error)
    }
  }
  // Says `publishing` although the events have all been accepted by now; the results themselves
  // reach the page by way of the service.
  return { status: 'publishing', publicationId: request.publicationId }
}

/**
 * Gives a page, or all of a browser, the desktop program's side of publishing: two signed-in accounts, and platforms that
 * treat each post as `outcomes` says at that moment. The service hears of it as from the real program.
 */
export async function addDesktop(
  page: Page | BrowserContext,
  service: RunningService,
  outcomes: Record<'tiktok' | 'instagram', Outcome>,
): Promise<void> {
  // The function runs in Node, because `service` and `outcomes` cannot be handed to a script in
  // the page.
  await page.exposeFunction('sendPublication', (request: { publicationId: string }) =>
    sendAsDesktop(service, request, outcomes),
  )
  // Runs in the page before its own scripts, and again on each load. It can use nothing from this
  // module except the handle passed as its argument.
  await page.addInitScript((account) => {
    // Lives as long as the loaded page: an account removed here is back after a reload.
    let profiles = (['tiktok', 'instagram'] as const).map((platform) => ({
      id: `own-${platform}`,
      platform,
      workspaceId: 'main',
      expectedHandle: account,
    }))
    // Reports any id as connected, even one that is no longer in `profiles`.
    const inspect = (profileId: string) => ({
      profileId,
      workspaceId: 'main',
      status: 'connected',
      handle: account,
      expectedHandle: account,
      checkedAt: new Date().toISOString(),
    })
    const answer = (value: object) => async () => value
    Object.assign(window, {
      vazuvedDesktop: {
        getAccounts: answer({ profiles: [] }),
        inspectAccount: answer({}),
        // Reads `profiles` at the call, so a removal shows in the next listing.
        listAccountProfiles: async () => ({ profiles }),
        async removeAccountProfile({ profileId }: { profileId: string }) {
          profiles = profiles.filter(({ id }) => id !== profileId)
        },
        inspectAccountProfile: async ({ profileId }: { profileId: string }) => inspect(profileId),
        publishPublication: (request: object) =>
          (window as unknown as { sendPublication: (request: object) => Promise<object> }).sendPublication(
            request,
          ),
        // Passes on the `detail` of a `publication-finished` event on `window`, so dispatching one
        // plays the program's message. The returned function ends the subscription.
        onPublicationFinished(tell: (news: object) => void) {
          const hear = (event: Event) => tell((event as CustomEvent).detail)
          window.addEventListener('publication-finished', hear)
          return () => window.removeEventListener('publication-finished', hear)
        },
      },
    })
  }, handle)
}
