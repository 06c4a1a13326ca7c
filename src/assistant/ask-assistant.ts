import { agentSurface } from '../clients/agent-surfaces.ts'
import { askOnce } from '../clients/ask-once.ts'
import { readAutomations } from '../clients/automations-client.ts'
import { runsOnPhone } from '../clients/desktop-bridge.ts'
import { readResults } from '../clients/results-client.ts'
import { rememberResultsSummary, resultsSummaryAge, resultsSummaryFor } from '../clients/results-summary.ts'
import { userTimeZone } from '../clients/user-time-zone.ts'
import { type ActiveWorkspace, activeWorkspaceId } from '../clients/workspace-scope.ts'
import { resultsAssistantSummary } from '../features/results/results-analysis.ts'
import { getCurrentLocale, t } from '../locales/translate.ts'
import {
  type AssistantAction,
  type AssistantMessage,
  type AssistantTurn,
  TURN_MESSAGE_LENGTH,
  TURN_MESSAGES,
} from '../models/assistant/assistant-actions.ts'
import { withShownTopics } from '../models/assistant/shown-topics.ts'
import { type JsonRecord, recordOf, recordsOf } from '../models/core/json.ts'
import { sha256Hex } from '../models/core/sha256.ts'
import { sortedJson } from '../models/core/sorted-json.ts'
import {
  type AutopilotOutcome,
  autopilotPauseText,
  autopilotRemedy,
} from '../models/planning/autopilot-state.ts'
import { type ChatMessage, turnMessages } from './chat-messages.ts'
import { describePostText } from './post-text.ts'

const SUMMARY_FRESH_MS = 60_000

/**
 * Sends the chat with what is on screen, and returns the assistant's answer. Nothing is done yet. `onLook` is called at
 * the moment that it describes.
 */
export async function askAssistant(
  messages: readonly ChatMessage[],
  workspaces: readonly ActiveWorkspace[],
  signal: AbortSignal,
  onLook: () => void,
): Promise<AssistantTurn> {
  let cards: readonly string[] = []
  const context = await describeScreen(workspaces, () => {
    onLook()
    cards = agentSurface('storyboard')?.cardIds() ?? []
  })
  // Its answer counts the slides as they were, so it holds as long as they say the same.
  const wish = [messages.at(-1)?.id, sha256Hex(sortedJson([context.draft, context.storyboard]))]
  const answer = await askOnce<Partial<AssistantTurn>>(
    'agent/turn',
    {
      messages: newest(turnMessages(messages, t), REQUEST_BYTES - bytesOf(context)),
      context,
      uiLanguage: getCurrentLocale(),
      timezone: userTimeZone(),
      now: new Date().toISOString(),
    },
    { wish, signal, failure: 'Der Assistent ist gerade nicht erreichbar.' },
  )
  const actions = (answer.actions ?? []).map((action) => withCards(action, cards))
  return { reply: '', status: '', ask: null, ...answer, actions }
}

/** It names the cards of a storyboard by their numbers, which are others once its person has moved one. */
function withCards(action: AssistantAction, cards: readonly string[]): AssistantAction {
  if (action.type !== 'storyboard.propose') return action
  const changes = recordsOf(action.args.changes).map((change) => ({
    ...change,
    card: cards[Number(change.slide) - 1],
  }))
  return { ...action, args: { ...action.args, changes } }
}

/** A little less than the service takes. */
const REQUEST_BYTES = 118_000
const CHAT_BYTES = 50_000
const LISTED_AUTOMATIONS = 12
/** More than that of them isn't read either. */
const AUTOMATIONS_LENGTH = 16_000

const bytesOf = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length

/** As much of the chat as is read. All of it would at some point be refused, and so would every message after that. */
function newest(messages: readonly AssistantMessage[], room: number): AssistantMessage[] {
  const read = messages
    .slice(-TURN_MESSAGES)
    .map(({ role, text }) => ({ role, text: text.trim().slice(0, TURN_MESSAGE_LENGTH) }))
  while (read.length > 1 && bytesOf(read) > Math.min(CHAT_BYTES, room)) read.shift()
  return read
}

async function describeScreen(
  workspaces: readonly ActiveWorkspace[],
  onLook: () => void,
): Promise<JsonRecord> {
  const draftId = agentSurface('editor')?.snapshot().draftId
  const [results, postText, automations] = await Promise.all([
    freshResultsSummary(),
    describePostText(draftId),
    readAutomations().then(
      (answer) => recordsOf(answer.automations).map(describeAutomation),
      () => [],
    ),
  ])
  onLook()
  const storyboard = agentSurface('storyboard')?.snapshot()
  const { draft, ...app } = recordOf(agentSurface('app')?.snapshot())
  return {
    ...app,
    draft: draft && recordOf(draft).id === draftId ? { ...recordOf(draft), ...postText } : draft,
    ...(runsOnPhone() && { device: 'phone' }),
    results,
    editor: agentSurface('editor')?.snapshot() ?? null,
    ...(storyboard ? { storyboard } : {}),
    automations: withShownTopics(
      automations.slice(0, LISTED_AUTOMATIONS),
      (shown) => JSON.stringify(shown).length <= AUTOMATIONS_LENGTH,
    ),
    ...(automations.length > LISTED_AUTOMATIONS && {
      automationsNotListed: automations.length - LISTED_AUTOMATIONS,
    }),
    workspaces: workspaces.map(({ id, brand, name, website }) => ({
      id,
      brand: brand || name,
      website: website ?? '',
    })),
    activeWorkspaceId: activeWorkspaceId(),
  }
}

/** What the results page last knew, or read anew when that is a while ago. */
async function freshResultsSummary(): Promise<JsonRecord | null> {
  const brand = activeWorkspaceId()
  if (resultsSummaryAge(brand) > SUMMARY_FRESH_MS) {
    try {
      const state = await readResults()
      rememberResultsSummary(brand, resultsAssistantSummary(state, { nowMs: Date.now() }))
    } catch {
      // The assistant then knows what it knew before.
    }
  }
  return resultsSummaryFor(brand)
}

function describeAutomation({
  id,
  name,
  paused,
  status,
  slots,
  topics,
  topicsLeft,
  channels,
  delivery,
  slideCount,
  images,
  lastAutopilot,
}: JsonRecord): JsonRecord {
  const { mode: topicsMode, theme, list } = recordOf(topics)
  const last: AutopilotOutcome = delivery === 'autopilot' ? recordOf(lastAutopilot) : {}
  return {
    id,
    name,
    paused: Boolean(paused) || status === 'paused',
    // Many follow the brand's times, and have none of their own.
    times: recordOf(slots).times,
    weekdays: recordOf(slots).weekdays,
    topicsMode,
    theme,
    topics: list,
    // With none left, nothing more comes of a list.
    topicsLeft,
    channels,
    delivery: delivery ?? 'approval',
    slideCount,
    images,
    // Without it, whoever asks whether it posts would hear that it does.
    ...(autopilotRemedy(last) && { waitsForUser: autopilotPauseText(last.code, last.channel) }),
  }
}
