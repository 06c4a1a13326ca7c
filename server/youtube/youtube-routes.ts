/*
 * Lists a workspace's YouTube channels and Shorts and changes its channel accounts. GET requests
 * read from `accounts` and `history`, narrowed to the workspace of the request; a POST names an
 * action, which `changeAccounts` looks up in a table and runs. Actions return a `Reply` instead of
 * writing to the response, so status and body of a POST are sent in one place. Other paths and
 * methods return false and are left to other routes.
 */
import type { IncomingMessage } from 'node:http'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ShortPublisher } from './short-publisher.ts'
import type { PublicRecord } from './workflow-records.ts'
import type { YoutubeAccount, YoutubeAccounts } from './youtube-accounts.ts'

interface YoutubeRoutesOptions {
  accounts: YoutubeAccounts
  publisher: Pick<ShortPublisher, 'verifyAccount'>
  history: () => readonly PublicRecord[]
  workspaceFor: (id: string) => Workspace
  /** Asks Google for a token, which also notes whether the sign-in still works. Costs none of the daily requests. */
  renewToken?: (account: Pick<YoutubeAccount, 'credentialId'>) => Promise<unknown>
  store: Pick<DocumentStore, 'put'>
  now: () => string
}

interface Reply {
  status?: number
  value: unknown
}

/** A brand's YouTube channels and Shorts. */
export function createYoutubeRoutes({
  accounts,
  publisher,
  history,
  workspaceFor,
  renewToken,
  store,
  now,
}: YoutubeRoutesOptions): RouteHandler {
  /** A brand must not go on posting to a channel that was taken from it. */
  function forgetDefault({ channels, ...workspace }: Workspace, channelId: string): void {
    // Unlinking a channel that isn't the default leaves the workspace untouched, so no new
    // `updatedAt` is stored.
    if (channels?.youtube !== channelId) return
    store.put('workspace', { ...workspace, channels: { ...channels, youtube: null }, updatedAt: now() })
  }

  async function verify(channelId: string, workspaceId: string): Promise<Reply> {
    try {
      const { id, title } = await publisher.verifyAccount({ youtubeChannelId: channelId, workspaceId })
      return { value: { account: accounts.markVerified(id, title) } }
    } catch (error) {
      // A storage failure says nothing about the account, so it is passed on instead of being
      // reported as a failed verification.
      if (storageProblem(error)) throw error
      // Absent fields become null in the reply, and the code 'YOUTUBE_AUTH' turns the 400 into a
      // 401.
      const { code, endpoint } = error as { code?: string; endpoint?: string }
      return {
        // The page offers a new sign-in then.
        status: code === 'YOUTUBE_AUTH' ? 401 : 400,
        value: { error: messageOf(error), code: code ?? null, endpoint: endpoint ?? null },
      }
    }
  }

  const actions: Readonly<
    Record<string, (input: JsonRecord, channelId: string, workspace: Workspace) => Reply | Promise<Reply>>
  > = {
    verify: (_input, channelId, { id }) => verify(channelId, id),
    /** Whether Google still takes the sign-ins of all the brand's channels. */
    async look(_input, _channelId, { id: workspaceId }) {
      // Accounts without a `credentialId` have no sign-in to renew and are left out.
      const known = accounts.list({ workspaceId }).accounts.filter(({ credentialId }) => credentialId)
      // Without an answer, what was known still holds.
      await Promise.all(known.map((account) => renewToken?.(account).catch(() => {})))
      // Listed a second time, because the renewals may have changed what is noted about a sign-in;
      // `known` was taken before them.
      return { value: accounts.list({ workspaceId }) }
    },
    add: ({ title }, channelId, { id: workspaceId }) => ({
      status: 201,
      value: { account: accounts.add({ channelId, title, workspaceId }) },
    }),
    select: (_input, channelId, { id: workspaceId }) => ({
      value: accounts.select(channelId, { workspaceId }),
    }),
    unlink(_input, channelId, workspace) {
      // Unlinked first: if that throws, the workspace keeps its default channel.
      const value = accounts.unlink(channelId, { workspaceId: workspace.id })
      forgetDefault(workspace, channelId)
      return { value }
    },
  }

  async function changeAccounts(request: IncomingMessage): Promise<Reply> {
    const input = await body(request, 16_384)
    const workspace = workspaceFor(workspaceFromRequest(request, input))
    const name = textForm(input.action)
    // `hasOwn` keeps inherited names such as 'constructor' from being taken for actions.
    const action = Object.hasOwn(actions, name) ? actions[name] : undefined
    if (!action) throw new AppError('Unbekannte YouTube-Kontoaktion.')
    return action(input, textForm(input.channelId).trim(), workspace)
  }

  return async (request, response, { path }) => {
    const isGet = request.method === 'GET'
    if (path === '/api/youtube-accounts' && request.method === 'POST') {
      // The status falls back to 200; `add` sets 201 and a failed `verify` sets 400 or 401.
      const { status = 200, value } = await changeAccounts(request)
      json(response, status, value)
      return true
    }
    if (!isGet || !(path === '/api/youtube-accounts' || path === '/api/youtube-publications')) return false
    const workspaceId = workspaceFor(workspaceFromRequest(request)).id
    json(
      response,
      200,
      path === '/api/youtube-accounts'
        ? accounts.list({ workspaceId })
        : { publications: history().filter((record) => belongsToWorkspace(record, workspaceId)) },
    )
    return true
  }
}
