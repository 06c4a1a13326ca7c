// Stands in for the Codex program: `fake-codex-program.ts <folder> <the program's own arguments>`.
// What it does comes from `behaviour.json` in the folder, what it was asked goes to `calls.jsonl` there.

import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import type { FakeCodexBehaviour, FakeTurn } from './fake-codex.ts'

const [folder = '', ...args] = process.argv.slice(2)
const home = process.env.CODEX_HOME ?? ''
const authFile = join(home, 'auth.json')
const say = (line: string): void => {
  process.stdout.write(`${line}\n`)
}
const event = (value: unknown) => say(JSON.stringify(value))

// A real 1 x 1 picture.
const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

function behaviour(): FakeCodexBehaviour {
  return JSON.parse(readFileSync(join(folder, 'behaviour.json'), 'utf8'))
}

const { email: account, plan } = signedIn()

function signedIn(): { email: string | null; plan?: string } {
  try {
    const [, part = ''] = JSON.parse(readFileSync(authFile, 'utf8')).tokens.id_token.split('.')
    const claims = JSON.parse(Buffer.from(part, 'base64url').toString())
    return { email: claims.email, plan: claims['https://api.openai.com/auth'].chatgpt_plan_type }
  } catch {
    return { email: null }
  }
}

/** ChatGPT keeps its larger models for Plus and above. */
function refusalOf(model: unknown): FakeTurn | null {
  if (!['free', 'go'].includes(plan ?? '') || model === 'gpt-6-luna') return null
  return { error: `The '${model}' model is not supported when using Codex with a ChatGPT account.` }
}

function note(kind: string, input: unknown = null): void {
  const call = { kind, args, pid: process.pid, account, cwd: process.cwd(), env: process.env, input }
  appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify(call)}\n`)
  if (behaviour().stuck !== kind) return
  startStubbornChild()
  while (true) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0)
}

/** Notes the turn and says how it goes. */
function nextTurn(kind: 'exec' | 'appServer', input: unknown): FakeTurn {
  const log = existsSync(join(folder, 'calls.jsonl')) ? readFileSync(join(folder, 'calls.jsonl'), 'utf8') : ''
  const earlier = log.split('\n').filter((line) => line.startsWith(`{"kind":"${kind}"`)).length
  note(kind, input)
  const turns = behaviour()[kind] ?? [{}]
  return turns[Math.min(earlier, turns.length - 1)] ?? {}
}

function startStubbornChild(): void {
  spawn('/bin/sh', ['-c', "trap '' TERM HUP INT; while :; do sleep 1; done"], { stdio: 'inherit' })
}

async function hang(): Promise<never> {
  process.on('SIGTERM', () => {})
  startStubbornChild()
  while (true) await wait(1000)
}

async function login(): Promise<void> {
  note('login')
  const how = behaviour().login ?? 'succeeds'
  if (args.includes('--device-auth')) {
    say('Follow these steps to sign in with ChatGPT using device code authorization:')
    say('\u001b[94mhttps://auth.openai.com/codex/device\u001b[0m')
    say('Enter this one-time code \u001b[90m(expires in 15 minutes)\u001b[0m')
    say('\u001b[94mQX7B-9KD2M\u001b[0m')
  } else {
    say('Starting local login server on http://localhost:1455.')
    say('Open https://auth.openai.com/oauth/authorize?response_type=code&state=s1.')
  }
  if (how === 'hangs') await hang()
  while (behaviour().login === 'waits') await wait(50)
  await wait(300)
  if (how === 'fails') process.exit(1)
  writeFileSync(authFile, readFileSync(join(folder, 'sign-in.json')))
  process.stderr.write('Successfully logged in\n')
}

async function exec(): Promise<void> {
  const prompt = await text(process.stdin)
  const turn = nextTurn('exec', prompt)
  if (turn.crash) process.exit(134)
  const threadId = randomUUID()
  event({ type: 'thread.started', thread_id: threadId })
  event({ type: 'turn.started' })
  for (const each of turn.events ?? []) typeof each === 'string' ? say(each) : event(each)
  if (turn.hang) await hang()
  if (turn.leavesChild) startStubbornChild()
  if (turn.tool)
    event({ type: 'item.started', item: { id: 'item_0', type: turn.tool, status: 'in_progress' } })
  if (args.includes('image_generation')) await savePicture(turn, threadId)
  else await wait(turn.delayMs ?? 0)
  if (turn.error) {
    event({ type: 'error', message: turn.error })
    event({ type: 'turn.failed', error: { message: turn.error } })
    process.exit(1)
  }
  const answer = turn.answer ?? '{"ok":true,"from":"exec"}'
  event({ type: 'item.completed', item: { id: 'item_9', type: 'agent_message', text: answer } })
  event({ type: 'turn.completed', usage: { input_tokens: 10, output_tokens: 5 } })
  // What it leaves behind must not keep it.
  process.exit(0)
}

/** A run of its own says nothing of its picture; it only saves it. */
async function savePicture(turn: FakeTurn, threadId: string): Promise<void> {
  if (turn.error) return
  await wait(turn.delayMs ?? 0)
  const saves = turn.saves ?? 'home'
  if (saves === 'nothing') return
  const place = { home: join(home, 'generated_images', threadId), run: process.cwd(), elsewhere: folder }
  mkdirSync(place[saves], { recursive: true })
  const savedPath = join(place[saves], `exec-${randomUUID()}.png`)
  writeFileSync(savedPath, picture)
  if (saves === 'home') return
  event({ type: 'item.completed', item: { id: 'item_1', type: 'agent_message', text: savedPath } })
}

/** Gives what the model says about it. */
async function drawPicture(
  turn: FakeTurn,
  notify: (method: string, params: object) => void,
): Promise<string> {
  const item = { type: 'imageGeneration', id: `exec-${randomUUID()}`, revisedPrompt: null, failure: null }
  notify('item/started', { item: { ...item, status: 'in_progress', result: '' } })
  await wait(turn.delayMs ?? 0)
  if (turn.saves === 'nothing' || turn.pictureError) {
    notify('item/completed', { item: { ...item, status: 'failed', result: '' } })
    return turn.pictureError ?? 'done'
  }
  notify('item/completed', { item: { ...item, status: 'completed', result: picture.toString('base64') } })
  return 'done'
}

interface Message {
  id?: number
  method?: string
  params?: { threadId?: string; [field: string]: unknown }
}

/** As a key's models do in the program that is lived with. */
async function written(body: unknown): Promise<string> {
  const { writeAnswer } = await import('./writing-model.ts')
  return JSON.stringify(
    writeAnswer({ host: '', path: '', method: 'POST', headers: {}, body }) ?? { ok: true },
  )
}

/** Each turn goes its own way, so a slow one doesn't hold up the others. */
async function appServer(): Promise<void> {
  note('app-server')
  const interrupted = new Set<string>()
  for await (const line of createInterface({ input: process.stdin })) {
    const message: Message = JSON.parse(line)
    if (message.method === behaviour().stuck) note(message.method ?? '')
    const reply = (result: unknown) => event({ id: message.id, result })
    if (message.method === 'initialize') reply({ userAgent: 'codex/0.162.1' })
    else if (message.method === 'thread/start') {
      note('thread/start', message.params)
      reply({ thread: { id: randomUUID() } })
    } else if (message.method === 'turn/start') {
      const { threadId = '' } = message.params ?? {}
      reply({ turn: { id: `turn-${threadId}`, status: 'inProgress' } })
      const turn = nextTurn('appServer', message.params)
      if (turn.writes) turn.answer = await written(message.params)
      void runTurn(threadId, refusalOf(message.params?.model) ?? turn, interrupted)
    } else if (message.method === 'turn/interrupt') {
      interrupted.add(message.params?.threadId ?? '')
      note('turn/interrupt', message.params)
      reply({})
    } else if (message.method) {
      if (message.id !== undefined) reply({})
    } else note('refusal', message)
  }
}

async function runTurn(threadId: string, turn: FakeTurn, interrupted: Set<string>): Promise<void> {
  const notify = (method: string, params: object) => event({ method, params: { threadId, ...params } })
  const complete = (status: string, error: unknown = null) =>
    notify('turn/completed', { turn: { id: `turn-${threadId}`, status, error } })
  if (turn.crash) process.exit(134)
  if (turn.hang) return hang()
  if (turn.freeze) process.kill(process.pid, 'SIGSTOP')
  event({ id: 9000, method: 'item/commandExecution/requestApproval', params: { threadId } })
  if (turn.pauseMs) await wait(turn.pauseMs)
  for (const each of turn.events ?? []) {
    if (typeof each === 'string') say(each)
    else {
      const { method, params } = each as { method: string; params: object }
      notify(method, params)
    }
  }
  while (turn.offline && !args.includes('features.unbounded_connection_retries=false')) {
    notify('error', { error: { message: 'Reconnecting... waiting for network' }, willRetry: true })
    await wait(500)
  }
  if (turn.tool) notify('item/started', { item: { id: 'i0', type: turn.tool } })
  let answer = turn.answer ?? '{"ok":true,"from":"app-server"}'
  if (args.includes('image_generation') && !turn.error) answer = await drawPicture(turn, notify)
  else await wait(turn.delayMs ?? 0)
  if (interrupted.has(threadId)) return complete('interrupted')
  if (turn.error) {
    const { error: message, httpStatusCode } = turn
    const kind = httpStatusCode === 500 ? 'internalServerError' : { httpConnectionFailed: { httpStatusCode } }
    const info = httpStatusCode && { codexErrorInfo: kind }
    notify('error', { error: { message, ...info }, willRetry: false })
    return complete('failed', { message, ...info })
  }
  notify('item/completed', { item: { id: 'i1', type: 'agentMessage', text: answer } })
  complete('completed')
}

const [command, subcommand] = args
if (command === '--version' || subcommand === 'status' || subcommand === '--help') {
  // The shell answers these, unless they are to be stuck.
  note(args.slice(0, 2).join(' '))
} else if (command === 'login') {
  await login()
} else if (command === 'logout') {
  note('logout')
  if (!behaviour().staysSignedIn) rmSync(authFile, { force: true })
} else if (command === 'exec') {
  await exec()
} else if (command === 'app-server') {
  await appServer()
} else {
  process.exit(2)
}
