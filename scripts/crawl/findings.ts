import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright'
import type { OwnContent } from '../../tests/support/crawler/own-content.ts'
import { nameTask, type Task, withoutContent } from './tasks.ts'

interface Finding {
  kind: string
  /** How to get there. */
  way: string
  detail: string
  picture: string
}

export interface Findings {
  /** Notes it once for each control and each text, with a picture. */
  add(kind: string, task: Task, detail: string, page?: Page): Promise<void>
  count(): number
  write(summary: string, lost: readonly Task[]): Promise<void>
}

export async function createFindings(folder: string, own: OwnContent): Promise<Findings> {
  await mkdir(join(folder, 'pictures'), { recursive: true })
  const all: Finding[] = []
  const known = new Set<string>()
  return {
    async add(kind, task, detail, page) {
      const control = withoutContent(task.control?.key ?? task.start.route, own)
      const isText = /^(raw|language|nameless)$/.test(kind)
      const name = [kind, task.screen, isText ? detail : control + detail.slice(0, 60)].join('|')
      if (known.has(name)) return
      known.add(name)
      const picture = page ? `pictures/${kind}-${known.size}.png` : ''
      all.push({ kind, way: nameTask(task), detail, picture })
      // A page that hangs gives no picture.
      await page?.screenshot({ path: join(folder, picture), timeout: 4000 }).catch(() => {})
    },
    count: () => all.length,
    async write(summary, lost) {
      const lines = [`# ${summary}`]
      for (const [kind, some] of Map.groupBy(all, (finding) => finding.kind)) {
        lines.push('', `## ${kind} (${some.length})`, '')
        for (const { way, detail, picture } of some) lines.push(`- ${way}\n  ${detail} ${picture}`)
      }
      if (lost.length > 0) lines.push('', `## not found again (${lost.length})`, '')
      for (const task of lost) lines.push(`- ${nameTask(task)}`)
      await writeFile(join(folder, 'report.md'), `${lines.join('\n')}\n`)
    },
  }
}
