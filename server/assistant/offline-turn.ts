import type { AssistantActionType } from '../../src/models/assistant/assistant-actions.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { detectContentLanguage } from '../../src/models/language/detect-language.ts'
import type { AssistantRequest } from './assistant-input.ts'
import type { RewriteRequest, RewrittenSlides } from './editor-rewrite.ts'

const germanWords = /\b(ich|du|bitte|mach|erstelle|für|ein|eine|einen|und|neue|neues|neuen|neuer)\b/i

function isGerman(message: string): boolean {
  const detected = detectContentLanguage(message)
  return detected ? detected === 'de' : /[äöüß]/i.test(message) || germanWords.test(message)
}

/** Answers like the model would, by plain rules, from the last message alone. */
export function stubAgentTurn({ messages, context, uiLanguage }: AssistantRequest): JsonRecord {
  const message = messages.at(-1)?.text ?? ''
  const says = (pattern: RegExp) => pattern.test(message.toLowerCase())
  const german = isGerman(message)
  const inMessage = (de: string, en: string) => (german ? de : en)
  const inInterface = (de: string, en: string) => (uiLanguage === 'en' ? en : de)

  const brand = recordOf(context.brand)
  const draft = recordOf(context.draft)
  const slides = recordsOf(draft.slides)
  const plan = recordsOf(recordOf(context.storyboard).slides)
  const [automation] = recordsOf(context.automations)
  const slide = Number(/slide\s?(\d+)/i.exec(message)?.[1] ?? 0)

  const actions: JsonRecord[] = []
  const add = (type: AssistantActionType, args: JsonRecord, de: string, en: string) =>
    actions.push({ type, args, label: inInterface(de, en) })

  if (says(/automation|automati|morgens|abends|morning|evening/)) {
    add('automation.create', automationArgs(), 'Automation anlegen', 'Create automation')
  }
  if (slide && context.draft && says(/bild|image|foto|photo/)) {
    const prompt = `Warm candid photo matching: ${textForm(slides[slide - 1]?.title || draft.title)}`
    add(
      'editor.replaceImage',
      { slide, prompt },
      `Neues Bild für Slide ${slide}`,
      `New image for slide ${slide}`,
    )
  }
  if (context.draft && says(/cta|icon|logo/)) {
    const title = inInterface('Folge für mehr', 'Follow for more')
    const args = { position: 'end', title, body: textForm(brand.name), logo: true }
    add('editor.addSlide', args, 'CTA-Slide mit Logo', 'CTA slide with logo')
  }
  if (slides.length > 0 && says(/text|story|formulier|rewrite|stolz|proud/)) {
    add('editor.rewrite', { instruction: message }, 'Texte neu formulieren', 'Rewrite texts')
  }
  if (plan.length > 0 && says(/storyboard|hook|einstieg|plan/)) {
    const title = textForm(plan[0]?.title).split(/\s+/).slice(0, 5).join(' ')
    const why = inMessage(
      'Ein kürzerer Einstieg liest sich in 2 Sekunden.',
      'A shorter opener reads in 2 seconds.',
    )
    const args = { why, changes: [{ slide: 1, title }] }
    add('storyboard.propose', args, 'Storyboard-Änderung vorschlagen', 'Propose a storyboard change')
  }
  if (says(/ergebnis|\bresults?\b|wie läuft|how am i doing|zahlen/)) {
    add('results.explain', { period: 28 }, 'Ergebnisse lesen', 'Read results')
  }
  if (automation?.id && says(/beste zeit|best time/)) {
    const args = { automationId: automation.id }
    add('automation.applyBestTime', args, 'Beste Zeiten vorschlagen', 'Propose best times')
  }
  if (says(/entdeck|discover|recherch|research/)) {
    const query = message.replace(/^.*?(?:zu|for|über)\s+/is, '').slice(0, 80)
    add('discover.search', { query }, 'Recherche starten', 'Start research')
  }

  if (actions.length > 0) {
    return {
      reply: inMessage('Alles klar, ich setze das direkt um.', 'Got it, doing that now.'),
      status: inInterface('Arbeite …', 'Working …'),
      ask: null,
      actions,
    }
  }
  const option = (value: string, de: string, en: string) => ({ value, label: inMessage(de, en), hint: '' })
  return {
    reply: inMessage('Was soll ich für dich erledigen?', 'What should I do for you?'),
    status: '',
    ask: {
      id: 'intent',
      title: inMessage('Wähle eine Aufgabe', 'Pick a task'),
      submit: inMessage('Weiter', 'Continue'),
      fields: [
        {
          id: 'task',
          label: inMessage('Aufgabe', 'Task'),
          type: 'choice',
          options: [
            option('automation', 'Automation anlegen', 'Create automation'),
            option('slideshow', 'Slideshow erstellen', 'Create slideshow'),
            option('discover', 'Virale Ideen finden', 'Find viral ideas'),
          ],
          value: 'automation',
          placeholder: '',
          required: true,
        },
      ],
    },
    actions: [],
  }

  function automationArgs(): JsonRecord {
    const named = recordsOf(context.workspaces).find((workspace) => {
      const [word] = textForm(workspace.brand || workspace.name)
        .toLowerCase()
        .trim()
        .split(/\s+/)
      return word && message.toLowerCase().includes(word)
    })
    const name = textForm(named?.brand || brand.name) || 'Brand'
    const times = [
      ...(says(/morgen|morning|früh/) ? ['08:00'] : []),
      ...(says(/abend|evening|night/) ? ['19:00'] : []),
    ]
    const connected = Object.entries(recordOf(brand.channels)).flatMap(([channel, on]) =>
      on ? [channel] : [],
    )
    const slideCount = Number(/(\d+)\s*(?:slide|folien)/i.exec(message)?.[1] ?? 5)
    return {
      ...(named ? { workspaceId: named.id } : {}),
      name: `${name} · ${inInterface('Virale Themen', 'Viral topics')}`,
      topicsMode: 'research',
      theme: textForm(brand.benefit || brand.name),
      images: 'starter',
      slideCount: clamp(slideCount, 3, 10),
      times: times.length > 0 ? times : ['09:00', '18:00'],
      channels: connected.length > 0 ? connected : ['tiktok'],
      autopilot: says(/postet|automatisch.*post|auto.?post|automatically post/),
    }
  }
}

/** The texts as they are, but for a new hook. */
export function offlineRewrite({ slides, only, language }: RewriteRequest): RewrittenSlides {
  const hook = language === 'de' ? 'Ich sag es stolz: Ich bin nüchtern.' : 'I say it proudly: I’m sober.'
  return {
    slides: slides
      .filter(({ slide }) => only.length === 0 || only.includes(slide))
      .map((texts) => (texts.slide === 1 ? { ...texts, title: hook } : texts)),
  }
}
