// Presses every control of the interface on a copy of the demo data, and reports what a person would stumble over. Each
// new screen of a wide window is looked at in smaller ones too, and each text in both languages:
//   npm run crawl -- minutes=20 screens=en-wide,de-phone workers=4 routes=plan,library folder=/tmp/crawl

import { mkdtemp } from 'node:fs/promises'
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
import { createStateQueue, type Screen, type State } from './states.ts'
import { type Crawl, work } from './worker.ts'

const { positionals } = parseArgs({ allowPositionals: true })
const given = Object.fromEntries(positionals.map((part) => part.split('=')))
const minutes = Number(given.minutes ?? 20)
const screens = String(given.screens ?? 'en-wide,de-phone').split(',') as Screen[]
const routes = given.routes?.split(',')
const folder = resolve(given.folder ?? (await mkdtemp(join(tmpdir(), 'radarez-crawl-report-'))))

const states: State[] = STARTS.filter(({ route }) => !routes || routes.includes(route)).flatMap((start) =>
  screens.map((screen) => ({
    screen,
    start: { ...start, locale: screen.startsWith('de') ? 'de' : 'en' },
    path: [],
  })),
)
const copies = await makeDemoCopies()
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
  findings,
  queue: createStateQueue(states, own),
  judge: createJudge(findings, own),
  until: Date.now() + minutes * 60_000,
  presses: 0,
  busy: 0,
}
const summary = () =>
  `${crawl.presses} presses in ${crawl.queue.found()} states, ${crawl.queue.waiting()} controls left, ${findings.count()} findings`

console.log(`Pressing for at most ${minutes} minutes; the report grows in ${folder}/report.md`)
const ticker = setInterval(() => {
  console.log(summary())
  void findings.write(summary())
}, 20_000)
await Promise.all(Array.from({ length: Number(given.workers ?? 4) }, () => work(crawl)))
clearInterval(ticker)
await findings.write(summary())
console.log(summary())
await browser.close()
await copies.remove()
