import { messageOf } from '../../../src/models/core/app-error.ts'
import { clipText } from '../../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../../src/models/core/json.ts'
import { storageProblem } from '../../../src/models/core/storage-problem.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { sourceSnapshot } from '../../../src/models/drafts/source-snapshot.ts'
import { copySourceHash } from '../../../src/models/publishing/publication-copy.ts'
import { untilStored } from '../../core/until-stored.ts'
import type { CreationRecords, CreationRun } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import { automationTag, draftFields, withTexts } from './draft-composition.ts'

const longestTitle = 150

/** Has title, description and hashtags written while the pictures are drawn. No creation fails by them. */
export function startPostCopy(
  { core, postCopy, workspaceFor }: CreationServices,
  { records, held }: { records: CreationRecords; held: CreationRun },
): { saveFor(draftId: string): void } {
  const writing = write()
  // Told once there is a slideshow to tell it of.
  writing.catch(() => {})

  async function write(): Promise<JsonRecord | null> {
    const job = records.find(held.id)
    if (!job || !records.owns(held)) return null
    const fields = draftFields(job, workspaceFor(job.workspaceId))
    const source = sourceSnapshot(core.store.get('post', job.sourceId ?? ''))
    const title = clipText(String(fields.title), longestTitle)
    const post = {
      ...fields,
      ...automationTag(job),
      title,
      source,
      slides: withTexts(job),
    } as unknown as Draft
    const { madeCopy } = job
    // After a restart, or once the slideshow was thrown away, it need not be paid for again.
    if (madeCopy && madeCopy.sourceHash === copySourceHash(post)) return madeCopy
    const copy = await postCopy.make(post)
    // The pictures may have come first.
    records.note(held.id, { madeCopy: copy })
    return copy
  }

  async function save(draftId: string): Promise<void> {
    try {
      const copy = await writing
      const draft = core.store.get<Draft>('draft', draftId)
      if (!copy || !draft) return
      await postCopy.save(draft, copy)
      records.note(held.id, { copyStatus: 'completed', copyError: null })
    } catch (error) {
      const copyError = messageOf(storageProblem(error) ?? error)
      await untilStored(() => records.note(held.id, { copyStatus: 'failed', copyError }))
    }
  }
  return { saveFor: (draftId) => void save(draftId) }
}
