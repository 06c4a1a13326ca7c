import { isMac } from '../clients/platform.ts'
import { userTimeZone } from '../clients/user-time-zone.ts'
import { type ActiveWorkspace, WORKSPACE_CHANGED } from '../clients/workspace-scope.ts'
import { nameComputer } from '../locales/computer-name.ts'
import { getCurrentLocale, type TextValues, t } from '../locales/translate.ts'
import { openSlideKeys, openSlideshow, runAgentActions } from './action-executor.ts'
import { askAssistant } from './ask-assistant.ts'
import { type ChatSession, createChatSession } from './chat-session.ts'
import { asksAgain } from './said-answer.ts'

export interface AssistantBrands {
  /** The brands that one can switch to. */
  workspaces?: readonly ActiveWorkspace[]
  onSelectWorkspace?: (id: string) => Promise<boolean>
}

let brands: AssistantBrands = {}
let chat: ChatSession | undefined

export function offerBrands(newest: AssistantBrands): void {
  brands = newest
}

/** The chat of the open brand. It goes on while its panel is away for the setup of a brand. */
export function assistantChat(): ChatSession {
  if (chat) return chat
  // What a turn was asked for; the next one waits for its end.
  let slideshow: string | null = null
  let slideKeys: readonly number[] = []
  let isAgain = false
  const session = createChatSession({
    t: (german: string, values?: TextValues) =>
      isMac ? t(german, values) : nameComputer(t(german, values), getCurrentLocale()),
    ask(messages, signal) {
      slideshow = openSlideshow()
      const asked = messages.at(-1)
      isAgain = asked?.role === 'user' && asksAgain(asked.text)
      // By now another window may have removed one.
      const numberSlides = () => {
        slideKeys = openSlideKeys()
      }
      return askAssistant(messages, brands.workspaces ?? [], signal, numberSlides)
    },
    runActions: (actions, ui, meant = { slideshow, slideKeys, isAgain }) =>
      runAgentActions(actions, {
        ...meant,
        ui,
        context: {
          // Others may change them while a question waits.
          get workspaces() {
            return brands.workspaces ?? []
          },
          selectWorkspace: async (id) => (await brands.onSelectWorkspace?.(id)) ?? false,
          locale: getCurrentLocale(),
          timezone: userTimeZone(),
        },
      }),
  })
  window.addEventListener(WORKSPACE_CHANGED, session.changeBrand)
  chat = session
  return session
}
