import { useState } from 'react'
import { setupErrorMessage } from './account-setup.ts'

interface ConfirmedWork {
  busy: boolean
  error: string
  onConfirm: () => Promise<void>
}

/** For a dialog that closes with its work: busy until then, and open with the reason when it fails. */
export function useConfirmedWork(work: () => Promise<void>, failure = ''): ConfirmedWork {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  return {
    busy,
    error,
    async onConfirm() {
      setBusy(true)
      setError('')
      try {
        await work()
      } catch (reason) {
        setError(setupErrorMessage(reason, failure))
        setBusy(false)
      }
    },
  }
}
