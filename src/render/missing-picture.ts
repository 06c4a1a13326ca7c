import { AppError } from '../models/core/app-error.ts'

/** Of many slides that are drawn one after the other, says which one misses its picture, and what helps. */
export async function withSlideNamed(index: number, drawing: Promise<void>): Promise<void> {
  try {
    await drawing
  } catch (cause) {
    if (!(cause instanceof AppError) || cause.code !== 'slide-image') throw cause
    throw new AppError(`Das Bild von Slide ${index + 1} fehlt. Wähle ein anderes oder entferne es.`, {
      cause,
    })
  }
}
