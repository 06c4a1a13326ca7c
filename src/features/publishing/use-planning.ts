import { useEffect, useState } from 'react'
import { nextFreeSlot } from '../../clients/schedule-client.ts'
import { AppError } from '../../models/core/app-error.ts'

/** Whether posts can be planned here: a service without a calendar says so. */
export function usePlanning(open: boolean): boolean {
  const [offered, setOffered] = useState(false)
  useEffect(() => {
    if (!open) return
    let current = true
    const settle = (answer: boolean) => current && setOffered(answer)
    nextFreeSlot({}).then(
      () => settle(true),
      (error: unknown) => settle(!(error instanceof AppError && error.status === 404)),
    )
    return () => {
      current = false
    }
  }, [open])
  return open && offered
}
