import { IDEA_MAX_LENGTH } from '../models/creator/create-form.ts'
import { scopedStorage } from './workspace-scope.ts'

const KEY = 'radarez:kept-idea:v1'

/** Remembers an idea that was typed but not used, for the brand's next new slideshow. */
export function keepIdea(text: string): void {
  if (!text.trim()) return
  try {
    scopedStorage(localStorage).setItem(KEY, text.slice(0, IDEA_MAX_LENGTH))
  } catch {
    // A lost idea is no reason to hold the user back.
  }
}

export function takeKeptIdea(): string {
  try {
    const storage = scopedStorage(localStorage)
    const idea = storage.getItem(KEY) ?? ''
    storage.removeItem(KEY)
    return idea
  } catch {
    return ''
  }
}
