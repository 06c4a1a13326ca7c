import { type HookInput, type HookType, type HookVariant, MAX_HOOK } from './hook-lab.ts'
import type { TextAssistRequest } from './text-assist.ts'

// Simple proposals for tests and demonstrations, without any AI.

export function offlineHooks({ hook, language }: HookInput): HookVariant[] {
  const base = hook.replace(/[.!?…]+$/, '')
  const inside = base.toLowerCase()
  const texts: [HookType, string][] =
    language === 'de'
      ? [
          ['question', `Warum spricht keiner über ${base}?`],
          ['pov', `POV: ${base}`],
          ['mistake', `Hör auf damit: ${base}`],
          ['curiosity', `${base} – der Teil, den alle überspringen`],
          ['promise', `${base}. Speicher dir das.`],
        ]
      : [
          ['question', `Why does nobody talk about ${inside}?`],
          ['pov', `POV: ${base}`],
          ['mistake', `Stop doing this: ${inside}`],
          ['curiosity', `${base} – the part everyone skips`],
          ['promise', `${base}. Save this for later.`],
        ]
  return texts.map(([type, text]) => ({ type, text: text.slice(0, MAX_HOOK) }))
}

export function offlineRewrites({
  action,
  text,
  language,
}: Pick<TextAssistRequest, 'action' | 'text' | 'language'>): string[] {
  const german = language === 'de'
  if (action === 'stronger') {
    return [`${text.replace(/[.!?…]+$/, '')}${german ? ' – und zwar heute.' : ' – starting today.'}`]
  }
  if (action === 'rephrase') return [`${german ? 'Anders gesagt: ' : 'In other words: '}${text}`]
  const words = text.split(/\s+/)
  const short = words.slice(0, Math.max(2, Math.ceil(words.length / 2))).join(' ')
  return [short, `${short} …`]
}
