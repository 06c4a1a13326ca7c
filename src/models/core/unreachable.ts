import { AppError } from './app-error.ts'

export const UNREACHABLE = 'Radarez auf deinem Mac ist gerade nicht erreichbar'

/** The service is away: nothing was refused, and nothing has arrived. */
export const isUnreachable = (error: unknown): boolean =>
  error instanceof AppError && error.message === UNREACHABLE
