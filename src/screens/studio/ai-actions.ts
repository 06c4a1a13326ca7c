import { apiRequest } from '../../clients/json-request.ts'
import { recoveryWay } from '../../features/ai/recovery-ways.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { RECOVERY_LABELS, recoveryOf } from '../../models/ai/recovery.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { createSlideKeys } from '../../models/editor/slide-keys.ts'
import { carryColors } from '../../models/slide/rich-text.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { measureContext } from '../../render/page-fonts.ts'
import { withTexts } from './deck-operations.ts'
import type { EditorCommands } from './editor-state.ts'
import type { EditorHost, OpenDeck } from './open-deck.ts'

const NO_ANSWER = 'Die KI hat gerade nicht geantwortet.'
const TIMEOUT_MS = 120_000

/** What AI writes into the open deck. */
export function createAiCommands(host: EditorHost, deck: OpenDeck): Pick<EditorCommands, 'assist'> {
  return {
    async assist(role, action, slideIndex = deck.index(), id = `${role}:${action}`) {
      const slides = deck.slides()
      const text = slides[slideIndex]?.[role] ?? ''
      if (!text || host.state().assistBusy) return
      const { topic, brand, notify } = host.props()
      const keys = createSlideKeys()
      const wanted = keys.follow(slides)[slideIndex]!
      // The text belongs to its slide, wherever that goes until the answer comes.
      const endFollowing = deck.follow(keys.follow)
      host.update({ assistBusy: id })
      try {
        const body = {
          action,
          kind: role,
          text: plainText(text),
          slideIndex,
          slideCount: slides.length,
          topic: plainText(topic),
          brand: brand.brand ?? '',
          language: brand.language,
          neighbours: slides
            .filter((_, index) => index !== slideIndex)
            .slice(0, 4)
            .map((slide) => plainText(slide.title)),
        }
        const answer = await apiRequest<{ options?: string[] }>('studio/text-assist', body, {
          timeoutMs: TIMEOUT_MS,
          failure: NO_ANSWER,
        })
        const option = answer.options?.[0]
        if (!option) throw new Error(NO_ANSWER)
        const index = keys.follow(deck.slides()).indexOf(wanted)
        // Whoever went on writing keeps their own words.
        if (deck.slides()[index]?.[role] !== text) return
        deck.seal()
        deck.changeSlide(
          (slide) => withTexts(slide, { [role]: carryColors(text, plainText(option)) }, measureContext()),
          index,
        )
        notify(action === 'shorter' ? 'Gekürzt · mit ⌘Z rückgängig' : 'Geändert · mit ⌘Z rückgängig')
      } catch (error) {
        const message = (!(error instanceof DOMException) && messageOf(error)) || NO_ANSWER
        const recovery = recoveryOf(error)
        const onClick = recoveryWay({ recovery })
        if (!recovery || !onClick) return notify(message)
        showToast({ message, tone: 'error', action: { label: RECOVERY_LABELS[recovery], onClick } })
      } finally {
        endFollowing()
        host.update({ assistBusy: '' })
      }
    },
  }
}
