import { isRecord, type JsonRecord, listOf } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'
import { IDEA_MAX_LENGTH } from '../models/creator/create-form.ts'
import { scopedStorage } from './workspace-scope.ts'

const KEY = 'radarez:kept-idea:v1'
const MOST = 5

/** An idea with what was chosen for it. */
export interface KeptIdea extends JsonRecord {
  topic: string
}

/** Remembers an idea that was typed but not used, for the brand's next new slideshow. */
export function keepIdea(idea: KeptIdea): void {
  const topic = idea.topic.slice(0, IDEA_MAX_LENGTH)
  if (topic.trim()) change((ideas) => [{ ...idea, topic }, ...without(ideas, topic)].slice(0, MOST))
}

/** The one that was left last. */
export function takeKeptIdea(): KeptIdea | null {
  let newest: KeptIdea | null = null
  change(([first = null, ...others]) => {
    newest = first
    return others
  })
  return newest
}

/** It is on the screen again. */
export function dropKeptIdea(topic: string): void {
  change((ideas) => without(ideas, topic))
}

const without = (ideas: KeptIdea[], topic: string) => ideas.filter((idea) => idea.topic !== topic)

function change(edit: (ideas: KeptIdea[]) => KeptIdea[]): void {
  try {
    const storage = scopedStorage(localStorage)
    const ideas = edit(parse(storage.getItem(KEY) ?? ''))
    if (ideas.length > 0) storage.setItem(KEY, JSON.stringify(ideas))
    else storage.removeItem(KEY)
  } catch {
    // A lost idea is no reason to hold the user back.
  }
}

function parse(stored: string): KeptIdea[] {
  try {
    // Earlier versions kept the words alone.
    return listOf(JSON.parse(stored)).map((idea) =>
      isRecord(idea) ? { ...idea, topic: textForm(idea.topic) } : { topic: textForm(idea) },
    )
  } catch {
    return stored ? [{ topic: stored }] : []
  }
}
