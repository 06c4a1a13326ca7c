import { listOf } from '../models/core/json.ts'
import { IDEA_MAX_LENGTH } from '../models/creator/create-form.ts'
import { scopedStorage } from './workspace-scope.ts'

const KEY = 'radarez:kept-idea:v1'
const MOST = 5

/** Remembers an idea that was typed but not used, for the brand's next new slideshow. */
export function keepIdea(text: string): void {
  const idea = text.slice(0, IDEA_MAX_LENGTH)
  if (idea.trim()) change((ideas) => [idea, ...ideas.filter((other) => other !== idea)].slice(0, MOST))
}

/** The one that was left last. */
export function takeKeptIdea(): string {
  let newest = ''
  change(([first = '', ...others]) => {
    newest = first
    return others
  })
  return newest
}

/** It is on the screen again. */
export function dropKeptIdea(text: string): void {
  change((ideas) => ideas.filter((idea) => idea !== text))
}

function change(edit: (ideas: string[]) => string[]): void {
  try {
    const storage = scopedStorage(localStorage)
    const ideas = edit(parse(storage.getItem(KEY) ?? ''))
    if (ideas.length > 0) storage.setItem(KEY, JSON.stringify(ideas))
    else storage.removeItem(KEY)
  } catch {
    // A lost idea is no reason to hold the user back.
  }
}

function parse(stored: string): string[] {
  try {
    return listOf(JSON.parse(stored)).map(String)
  } catch {
    // Earlier versions kept one, as it was typed.
    return stored ? [stored] : []
  }
}
