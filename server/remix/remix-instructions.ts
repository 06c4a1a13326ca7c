import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { InterpretedPlan } from '../../src/models/remix/edit-plan.ts'
import { ownBrandName, type Workspace } from '../../src/models/workspace/workspaces.ts'
import { clipped, type InstructionsRequest, readEditPlan } from './instructions-task.ts'
import { planFromKeywords } from './keyword-plan.ts'
import { normalizeInstructionsText } from './remix-options.ts'

/**
 * The first picture waits for the plan, and without it all would be paid for as nobody wished. Some models think for half
 * a minute, and accounts that are new at a provider wait for a minute while the template is read.
 */
const longestWaitMs = 120_000

interface InterpretRequest {
  /** Free wishes in any language. */
  instructions: unknown
  /** Of the template. */
  slideCount: number
  /** The language of the slideshow. */
  language: string
  workspace: Pick<Workspace, 'id' | 'brand' | 'benefit' | 'cta' | 'website' | 'logo'>
  generate: GenerateSelected
  signal?: AbortSignal
  timeoutMs?: number
}

/** What the wishes for an own version come to; null when there are none. Without an answer in time, keywords must do. */
export async function interpretRemixInstructions(request: InterpretRequest): Promise<InterpretedPlan | null> {
  const { slideCount, language, workspace, generate, signal, timeoutMs = longestWaitMs } = request
  const text = normalizeInstructionsText(request.instructions)
  if (!text) return null
  const question: InstructionsRequest = {
    task: 'remix-instructions',
    instructions: text,
    slideCount,
    language,
    brand: clipped(ownBrandName(workspace.brand), 100),
    benefit: clipped(workspace.benefit, 300),
    cta: clipped(workspace.cta, 100),
    website: clipped(workspace.website, 200),
    hasLogo: Boolean(workspace.logo),
  }
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error('No answer in time.')), timeoutMs)
  try {
    const options = { workspaceId: workspace.id, signal }
    const answer = await Promise.race([generate({ ...question, ...options }, options), late.promise])
    return { ...readEditPlan(answer, slideCount), source: 'ai', text }
  } catch (error) {
    if (signal?.aborted) throw error
    return { ...planFromKeywords(text, slideCount), source: 'fallback', text }
  } finally {
    clearTimeout(timer)
  }
}
