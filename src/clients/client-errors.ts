import type { ErrorInfo } from 'react'
import { messageOf } from '../models/core/app-error.ts'

/** Tells the service's log what went wrong while drawing. `page` says where. */
export function reportClientError(error: unknown, { page, info }: { page: string; info: ErrorInfo }): void {
  const report = {
    message: messageOf(error),
    stack: (error instanceof Error && error.stack) || '',
    componentStack: info.componentStack ?? '',
    page,
  }
  // Not by the brand's road: the report must get through whatever state the page is in.
  fetch('/api/client-errors', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(report),
    keepalive: true,
  }).catch(() => {})
}
