import { useEffect, useEffectEvent } from 'react'
import type { LintResult } from '../../models/design-check/design-check.ts'
import { DESIGN_AUTOFIX_EVENT, type DesignAutofixDetail } from '../../models/publishing/design-blockers.ts'
import type { EditorCommands } from './editor-state.ts'

/** Repairs what the publishing panel asks for, where a finding has a ready repair. */
export function useDesignAutofix(lint: LintResult | null, commands: EditorCommands): void {
  const asked = useEffectEvent((event: Event) => {
    const { detail } = event as CustomEvent<DesignAutofixDetail>
    const ids = detail.issueIds.map((id) => id.replace(/^design:/, ''))
    const repairs = (lint?.issues ?? []).flatMap((issue) =>
      ids.includes(issue.id) && issue.fix && 'patch' in issue.fix ? [[issue, issue.fix] as const] : [],
    )
    if (repairs.length === 0) return
    event.preventDefault()
    detail.handled = true
    commands.applyFixes(repairs)
  })
  useEffect(() => {
    window.addEventListener(DESIGN_AUTOFIX_EVENT, asked)
    return () => window.removeEventListener(DESIGN_AUTOFIX_EVENT, asked)
  }, [])
}
