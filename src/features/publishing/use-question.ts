import { useState } from 'react'

/** Nothing more leaves while its person is asked whether to discard it. */
export interface Question {
  toggle(isOpen: boolean): void
  /** At once where none is open. */
  answered(): Promise<void>
}

function createQuestion(): Question {
  let open: PromiseWithResolvers<void> | null = null
  return {
    toggle(isOpen) {
      open?.resolve()
      open = isOpen ? Promise.withResolvers() : null
    },
    answered: () => open?.promise ?? Promise.resolve(),
  }
}

export function useQuestion(): Question {
  const [question] = useState(createQuestion)
  return question
}
