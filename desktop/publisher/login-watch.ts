import { inspectAccount, readSignIn } from '../accounts/account-inspection.ts'
import { waitForIdentity } from '../accounts/identity-wait.ts'
import { livePage } from '../window/page-tools.ts'
import type { ChannelRun } from './channel-run.ts'
import { clockMs, pause, unlessCancelled } from './driver/steps.ts'

const LOOK_LIMIT_MS = 8000
const RENEWAL_MS = 3000

/**
 * An open composer goes on naming whoever opened it, but posts from the account that is signed in by then. Begins before
 * the composer opens; what it returns fails when another account has taken the place of the chosen one since. Where
 * nobody can say who it is, the post goes out.
 */
export async function watchLogin(run: ChannelRun): Promise<() => Promise<void>> {
  const { view, platform, manifest, withHiddenPage } = run
  const read = async () => {
    const session = livePage(view)?.session
    return session && readSignIn(platform, session).catch(() => undefined)
  }
  let known = await read()

  async function lookAtHome() {
    const look = withHiddenPage((page) =>
      waitForIdentity({
        inspect: () => inspectAccount(platform, page.view, manifest.target),
        now: clockMs,
        deadline: clockMs() + LOOK_LIMIT_MS,
      }),
    )
    return unlessCancelled(look.catch(() => undefined))
  }

  /** A platform that renews a sign-in may take the old one away first. */
  async function readSettled() {
    const deadline = clockMs() + RENEWAL_MS
    for (;;) {
      const current = await read()
      if (current !== '' || !known || clockMs() >= deadline) return current
      await pause(RENEWAL_MS / 10)
    }
  }

  return async () => {
    const current = await readSettled()
    if (current === undefined || current === known) return
    if (known && !current) {
      throw new Error('Anmeldung oder Sicherheitsprüfung nötig. Bitte im Kontofenster abschließen.')
    }
    const found = await lookAtHome()
    if (found?.status === 'wrong-account') {
      throw new Error(`${platform}: Zielkonto nicht bestätigt (${found.status}).`)
    }
    known = current
  }
}
