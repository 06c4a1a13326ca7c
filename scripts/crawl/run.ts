// Presses every control of the interface on a copy of the demo data, and reports what a person would stumble over: on the
// computer in two sizes and on a paired phone. Each screen that says something new is read in the other language, too.
// With refuses=all, nothing can be stored, and each press has to say so.
// With clicks=2, everything is clicked twice, and must be done once.
// With again=800, each place is pressed once more after so many milliseconds, which must store nothing that was not meant.
// With the folder of an earlier run, it goes on where that one ended.
// With routes= it begins on these pages, in this order; setup is what greets somebody new.
//   npm run crawl -- minutes=20 screens=en-wide,de-phone workers=3 routes=plan,library folder=/tmp/crawl

import { mkdtemp, readFile, rename, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { chromium } from 'playwright'
import { makeDemoCopies } from '../../tests/support/crawler/demo-copies.ts'
import { readOwnContent } from '../../tests/support/crawler/own-content.ts'
import { STARTS } from '../../tests/support/crawler/starts.ts'
import { HOME_ADDRESS } from '../../tests/support/phone-door.ts'
import { findBrowser } from '../find-browser.ts'
import { createFindings } from './findings.ts'
import { createJudge } from './judge.ts'
import { createTasks, type KeptTasks, type Screen } from './tasks.ts'
import { type Crawl, work } from './worker.ts'

const ALL = 'en-wide-desktop,de-phone,en-middle-desktop'

const { positionals } = parseArgs({ allowPositionals: true })
const given = Object.fromEntries(positionals.map((part) => part.split('=', 2)))
const minutes = Number(given.minutes ?? 60)
const screens = String(given.screens ?? ALL).split(',') as Screen[]
const routes: string[] | undefined = given.routes?.split(',')
const folder = resolve(given.folder ?? (await mkdtemp(join(tmpdir(), 'radarez-crawl-report-'))))
const keptFile = join(folder, 'tasks.json')
const kept: Partial<Record<Screen, KeptTasks>> = JSON.parse(
  await readFile(keptFile, 'utf8').catch(() => '{}'),
)

const pageOf = ({ route, newcomer }: (typeof STARTS)[number]) => (newcomer ? 'setup' : route.split('?')[0])
const starts = routes ? routes.flatMap((name) => STARTS.filter((start) => pageOf(start) === name)) : STARTS
const copies = await makeDemoCopies({ hasTroubles: true })
const own = readOwnContent(copies.template)
const findings = await createFindings(folder, own)
const browser = await chromium.launch({
  executablePath: findBrowser(),
  // Nobody outside this computer is asked.
  args: [
    `--host-resolver-rules=MAP ${HOME_ADDRESS} 127.0.0.1 , MAP * ~NOTFOUND , EXCLUDE 127.0.0.1`,
    '--autoplay-policy=no-user-gesture-required',
  ],
})
const crawl: Crawl = {
  browser,
  copies,
  own,
  findings,
  tasks: new Map(
    screens.map((screen) => {
      const locale = screen.startsWith('de') ? 'de' : 'en'
      const tasks = starts.map(
        (start) => ({ screen, start: { ...start, locale }, path: [], tries: 0 }) as const,
      )
      return [screen, createTasks(tasks, own, kept[screen])]
    }),
  ),
  clicks: Number(given.clicks ?? 1),
  again: Number(given.again ?? 0),
  refuses: given.refuses === 'all',
  judge: createJudge(findings, own),
  until: Date.now() + minutes * 60_000,
  busy: 0,
}
for (const task of findings.earlier) crawl.tasks.get(task.screen)?.again({ ...task, tries: 0 }, true)
const summary = () =>
  [...crawl.tasks]
    .map(
      ([screen, { pressed, seen, tooFar, lost, waiting }]) =>
        `${screen}: ${pressed()} of ${seen()} kinds of controls pressed, ${lost().length} not there again, ${waiting()} left, ${tooFar().length} too far away`,
    )
    .concat(`${findings.count()} findings`)
    .join('; ')
async function write(): Promise<void> {
  for (const [screen, tasks] of crawl.tasks) kept[screen] = tasks.keep()
  // Whoever ends the walk while it writes keeps what was there.
  await writeFile(`${keptFile}.new`, JSON.stringify(kept))
  await rename(`${keptFile}.new`, keptFile)
  await findings.write(
    summary(),
    [...crawl.tasks.values()].flatMap(({ lost }) => lost()),
    [...crawl.tasks].flatMap(([screen, { tooFar }]) => tooFar().map((name) => `${screen} ${name}`)),
  )
}

console.log(`Pressing for at most ${minutes} minutes; the report grows in ${folder}/report.md`)
const ticker = setInterval(() => {
  console.log(summary())
  void write()
}, 20_000)
const workers = Number(given.workers ?? 3)
await Promise.all(
  // Each begins with a screen of its own and then helps the others.
  Array.from({ length: workers }, (_, index) => {
    const first = index % screens.length
    return work(crawl, [...screens.slice(first), ...screens.slice(0, first)])
  }),
)
clearInterval(ticker)
await write()
console.log(summary())
await browser.close()
await copies.remove()
