import type { GenerateSelected } from '../../../src/models/ai/structured-task.ts'
import type { OnDeviceIntel } from './on-device-client.ts'

/**
 * Lets this computer read the slides of a template before a model is asked to explain it. What was read with
 * confidence goes along as text, and no picture leaves. All writing and every judgement of style stays with the
 * brand's provider.
 */
export function withOnDeviceRoute(
  generate: GenerateSelected,
  intel: Pick<OnDeviceIntel, 'slideTextsFromImages'>,
): GenerateSelected {
  return async (request, options) => {
    if (request.task !== 'template-breakdown') return generate(request, options)
    const { slidePaths, ...rest } = request
    const isReadable =
      request.kind === 'vision' && Array.isArray(slidePaths) && slidePaths.length === request.slideCount
    const signal = options?.signal as AbortSignal | undefined
    const slideTexts = isReadable
      ? await intel.slideTextsFromImages(slidePaths, { signal }).catch(() => null)
      : null
    if (!slideTexts) return generate(rest, options)
    const answer = await generate({ ...rest, kind: 'text', images: [], slideTexts }, options)
    return { ...answer, prefilledSlideTexts: slideTexts }
  }
}
