import { type JsonRecord, recordOf } from '../core/json.ts'
import { saysOtherThings } from '../core/shared-words.ts'
import { textForm } from '../core/text.ts'
import { plainText } from '../slide/text-spans.ts'
import { draftIdea, draftTopic } from './draft-presentation.ts'

/** What a post was about. Its slideshow, or the card of that, may have been used for another subject since. */
export function postTopic({ title, hook }: JsonRecord, draft?: object | null): string {
  const said = textForm(title || hook)
  const isReused = draft && said && saysOtherThings(said, plainText(draftTopic({ ...draft })))
  const { automation } = recordOf(draft)
  const idea = isReused ? '' : draftIdea(draft) || textForm(recordOf(automation).topic)
  return (idea || said).trim()
}
