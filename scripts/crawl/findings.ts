import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright'
import type { OwnContent } from '../../tests/support/crawler/own-content.ts'
import { type LostTask, nameTask, type Task, withoutContent } from './tasks.ts'

interface Finding {
  kind: string
  /** How to get there. */
  way: string
  detail: string
  picture: string
  task: Task
}

export interface Findings {
  /** Notes it once for each control and each text, with a picture. */
  add(kind: string, task: Task, detail: string, page?: Page): Promise<void>
  /** Shows the page on which a control could not be found again. */
  picture(task: Task, page?: Page): Promise<void>
  count(): number
  /** What an earlier walk found, to be looked at again: it may have been mended since. Until then, it stays found. */
  earlier: readonly Task[]
  /** Drops what an earlier walk found there, right before it is looked at again. */
  forget(task: Task): void
  write(summary: string, lost: readonly LostTask[], tooFar: readonly string[]): Promise<void>
}

export async function createFindings(folder: string, own: OwnContent): Promise<Findings> {
  await mkdir(join(folder, 'pictures'), { recursive: true })
  const file = join(folder, 'findings.json')
  const kept = JSON.parse(await readFile(file, 'utf8').catch(() => '{"all":[],"pictures":[]}'))
  const all: Finding[] = kept.all
  const earlier = new Set(all)
  const drop = (findings: readonly Finding[]) => {
    for (const finding of findings) all.splice(all.indexOf(finding), 1)
  }
  const nameOf = ({ kind, task, detail }: Pick<Finding, 'kind' | 'task' | 'detail'>) => {
    const control = withoutContent(task.control?.key ?? task.start.route, own)
    const isText = /^(raw|language|nameless)$/.test(kind)
    return [kind, task.screen, isText ? detail : control + detail.slice(0, 60)].join('|')
  }
  /** Of pages without the control that was looked for. */
  const pictures = new Map<string, string>(kept.pictures)
  return {
    earlier: [...earlier].map(({ task }) => task),
    async add(kind, task, detail, page) {
      const name = nameOf({ kind, task, detail })
      const same = all.filter((finding) => nameOf(finding) === name)
      if (same.some((finding) => !earlier.has(finding))) return
      drop(same)
      const picture = page ? `pictures/${kind}-${Date.now() % 1e8}.png` : ''
      all.push({ kind, way: nameTask(task), detail, picture, task })
      // A page that hangs gives no picture.
      await page?.screenshot({ path: join(folder, picture), timeout: 4000 }).catch(() => {})
    },
    async picture(task, page) {
      const picture = `pictures/without-${pictures.size + 1}.png`
      pictures.set(nameTask(task), picture)
      await page?.screenshot({ path: join(folder, picture), timeout: 4000 }).catch(() => {})
    },
    count: () => all.length,
    forget(task) {
      const way = nameTask(task)
      drop(all.filter((finding) => finding.way === way && earlier.has(finding)))
    },
    async write(summary, lost, tooFar) {
      const lines = [`# ${summary}`]
      for (const [kind, some] of Map.groupBy(all, (finding) => finding.kind)) {
        lines.push('', `## ${kind} (${some.length})`, '')
        for (const { way, detail, picture } of some) lines.push(`- ${way}\n  ${detail} ${picture}`)
      }
      const [copies, gone] = [lost.filter(({ twin }) => twin), lost.filter(({ twin }) => !twin)]
      if (copies.length > 0)
        lines.push('', `## not there again, but pressed elsewhere (${copies.length})`, '')
      for (const task of copies) lines.push(`- ${nameTask(task)}\n  as ${task.twin}`)
      if (gone.length > 0) lines.push('', `## not there again (${gone.length})`, '')
      for (const task of gone) {
        const name = nameTask(task)
        lines.push(`- ${name}\n  its page no longer has ${task.missing} ${pictures.get(name) ?? ''}`)
      }
      if (tooFar.length > 0) lines.push('', `## too many presses away (${tooFar.length})`, '')
      for (const name of tooFar) lines.push(`- ${name}`)
      await writeFile(join(folder, 'report.md'), `${lines.join('\n')}\n`)
      await writeFile(file, JSON.stringify({ all, pictures: [...pictures] }))
    },
  }
}
