import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import type { HookKind, PostTemplate, ResultPost } from '../../src/models/results/result-types.ts'
import { starterTemplateById } from '../../src/models/starter/starter-templates.ts'

// How a post was made, so that the results can tell what works.

type DraftFacts = Pick<ResultPost, 'template' | 'look' | 'automation' | 'made'>

const nameOf = (value: unknown): string | null => oneLine(value).slice(0, 80) || null

/** Drafts point to their template, which may have been renamed since. */
export type FormatName = (id: string) => unknown

function templateOf(draft: JsonRecord, formatName: FormatName): PostTemplate | null {
  const { kind, id, name } = recordOf(draft.template)
  if (kind === 'format' && id) {
    const known = formatName(textForm(id)) || name || recordOf(recordOf(draft.automation).format).name
    return { kind: 'format', id: textForm(id), name: nameOf(known) }
  }
  const starterId = textForm((kind === 'starter' && id) || recordOf(draft.starterTemplate).id)
  if (!starterId) return null
  const { title } = starterTemplateById(starterId) ?? {}
  return { kind: 'starter', id: starterId, name: nameOf(title?.de), nameEn: nameOf(title?.en) }
}

export function draftFactsOf(draft: JsonRecord | null | undefined, formatName: FormatName): DraftFacts {
  if (!draft) return { template: null, look: null, automation: null, made: null }
  const style = textForm(recordOf(draft.creatorOptions).style)
  const { id, name } = recordOf(draft.automation)
  return {
    template: templateOf(draft, formatName),
    // Both are shown as one look.
    look: (style === 'tiktok' ? 'ugc' : style) || null,
    automation: id ? { id: textForm(id), name: nameOf(name) } : null,
    made: id ? 'automation' : 'manual',
  }
}

const NUMBER_HOOK =
  /^\d|\d\s*(?:tipps?|tips|dinge|things|wege|ways|fehler|mistakes|gründe|reasons)(?![\p{L}\p{N}])/u
const ASKING_HOOK = /^(?:wie|warum|how|why|what|was)(?![\p{L}\p{N}])/u
const PERSONAL_HOOK = /(?<![\p{L}\p{N}])(?:ich|i|my|mein|meine)(?![\p{L}\p{N}])/u

/** How the first words of a post draw people in. */
export function hookPattern(hook: string | null | undefined): HookKind | null {
  const text = (hook ?? '').trim().toLowerCase()
  if (!text) return null
  if (text.endsWith('?')) return 'question'
  if (NUMBER_HOOK.test(text)) return 'number'
  if (ASKING_HOOK.test(text)) return 'how-why'
  return PERSONAL_HOOK.test(text) ? 'personal' : 'statement'
}
