import { agentSurface } from '../clients/agent-surfaces.ts'
import { readAutomations } from '../clients/automations-client.ts'
import { apiRequest } from '../clients/json-request.ts'
import { userTimeZone } from '../clients/user-time-zone.ts'
import { type ActiveWorkspace, activeWorkspaceId } from '../clients/workspace-scope.ts'
import { getCurrentLocale, t } from '../locales/translate.ts'
import type { AssistantTurn } from '../models/assistant/assistant-actions.ts'
import { type JsonRecord, recordOf, recordsOf } from '../models/core/json.ts'
import { type ChatMessage, turnMessages } from './chat-messages.ts'

/** Sends the chat with what is on screen, and returns the assistant's answer. Nothing is done yet. */
export async function askAssistant(
  messages: readonly ChatMessage[],
  workspaces: readonly ActiveWorkspace[],
  signal: AbortSignal,
): Promise<AssistantTurn> {
  const answer = await apiRequest<Partial<AssistantTurn>>(
    'agent/turn',
    {
      messages: turnMessages(messages, t),
      context: await describeScreen(workspaces),
      uiLanguage: getCurrentLocale(),
      timezone: userTimeZone(),
      now: new Date().toISOString(),
    },
    { signal, failure: 'Der Assistent ist gerade nicht erreichbar.' },
  )
  return { reply: '', status: '', ask: null, actions: [], ...answer }
}

async function describeScreen(workspaces: readonly ActiveWorkspace[]): Promise<JsonRecord> {
  const automations = await readAutomations().then(
    (answer) => recordsOf(answer.automations).slice(0, 12).map(describeAutomation),
    () => [],
  )
  const storyboard = agentSurface('storyboard')?.snapshot()
  return {
    ...agentSurface('app')?.snapshot(),
    editor: agentSurface('editor')?.snapshot() ?? null,
    ...(storyboard ? { storyboard } : {}),
    automations,
    workspaces: workspaces.map(({ id, brand, name, website }) => ({
      id,
      brand: brand || name,
      website: website ?? '',
    })),
    activeWorkspaceId: activeWorkspaceId(),
  }
}

function describeAutomation({
  id,
  name,
  paused,
  status,
  schedule,
  channels,
  delivery,
}: JsonRecord): JsonRecord {
  return {
    id,
    name,
    paused: Boolean(paused) || status === 'paused',
    times: recordOf(schedule).times,
    channels,
    delivery: delivery ?? 'approval',
  }
}
