import { useEffect, useState } from 'react'
import { loadPatiently } from '../../clients/load-patiently.ts'
import { afterPaint } from '../../kit/after-paint.ts'

type ActivityRules = typeof import('../../kit/status/activity-rows.ts')

/** Stays when another brand opens. */
let known: ActivityRules | undefined

/** What makes rows of work and posts. It knows every channel's states, so it loads after the first page. */
export function useActivityRules(): ActivityRules | undefined {
  const [rules, setRules] = useState(known)
  useEffect(() => {
    if (known) return
    return afterPaint(() => {
      loadPatiently(() => import('../../kit/status/activity-rows.ts')).then(
        (loaded) => {
          known = loaded
          setRules(loaded)
        },
        () => {
          // An update has replaced the file: the next screen that opens offers to load the app anew.
        },
      )
    })
  }, [])
  return rules
}
