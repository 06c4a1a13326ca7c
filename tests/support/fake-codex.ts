import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

/** What the stand-in does when it is asked for an answer or a picture. */
export interface FakeTurn {
  /** Text of the answer; a JSON object unless given. */
  answer?: string
  /** Writes what the task asks for, as the models of keys do. */
  writes?: boolean
  /** The failure it reports instead. */
  error?: string
  /** What ChatGPT itself answered then, as the app server tells it. */
  httpStatusCode?: number
  /** The app server reaches nobody, and waits for a network unless it is told not to. */
  offline?: boolean
  /** What it says before the answer: reconnect notices, noise that is no event. */
  events?: unknown[]
  /** How long the app server waits before it says that. */
  pauseMs?: number
  /** Kind of a tool that it starts first. */
  tool?: string
  delayMs?: number
  /** Never answers, ignores every polite request to end, and has a child that does the same. */
  hang?: boolean
  /** Stops in the middle of everything, as a program does that waits for itself. */
  freeze?: boolean
  /** Ends at once, without a word. */
  crash?: boolean
  /** What it leaves behind when it is done: a child that would run for minutes. */
  leavesChild?: boolean
  /** Where a run of its own saves its picture: in the home it was given, or in a place of its choice. */
  saves?: 'home' | 'run' | 'elsewhere' | 'nothing'
  /** Why the app server's picture failed, which the program tells the model alone. */
  pictureError?: string
}

export interface FakeCodexBehaviour {
  version?: string
  /**
   * How the sign-in goes on after the code is shown; one that waits does so until it is to go on. For tests that need
   * nothing but its end, the shell signs in and out `at-once`.
   */
  login?: 'succeeds' | 'fails' | 'waits' | 'hangs' | 'at-once'
  /** Of the account; Plus unless given. */
  plan?: string
  /** Whoever signs in next; Mia unless given. */
  email?: string
  /** Ends a sign-out without having signed out. */
  staysSignedIn?: boolean
  /** Says that an API key is signed in. */
  apiKey?: boolean
  knowsIgnoreUserConfig?: boolean
  /** What it never finishes: a command as its calls name it, or a request to its app server. */
  stuck?: string
  /** One after the other for the runs that follow; the last one stays. */
  exec?: FakeTurn[]
  appServer?: FakeTurn[]
}

/** One start of the stand-in, or one turn of its app server. Of short questions, only kind, process and PATH are known. */
export interface FakeCodexCall {
  kind: string
  args: string[]
  pid: number
  /** Who was signed in when the program started. */
  account: string | null
  cwd: string
  env: Record<string, string>
  /** What arrived on standard input, or the turn's parameters. */
  input: unknown
}

export interface FakeCodex {
  /** The program to run. */
  binary: string
  behave(behaviour: FakeCodexBehaviour): Promise<void>
  calls(kind?: string): Promise<FakeCodexCall[]>
}

const program = fileURLToPath(new URL('./fake-codex-program.ts', import.meta.url))

/** Most starts ask one of these. The shell answers: Node takes a quarter of a second of computing for each. */
const shortAnswers = `
note() { printf '{"kind":"%s","pid":%s,"env":{"PATH":"%s"}}\\n' "$1" $$ "$PATH" >> "$folder/calls.jsonl"; }
case "$1 $2" in
  "$stuck" | "$stuck ") ;;
  '--version ') note --version; echo "$version"; exit ;;
  'exec --help') note 'exec --help'; echo "Usage: codex exec [OPTIONS] $option"; exit ;;
  'login status')
    note 'login status'
    [ "$apiKey" ] && echo 'Logged in using an API key - sk-proj-***ABCDE' >&2 && exit
    [ -f "$CODEX_HOME/auth.json" ] && echo 'Logged in using ChatGPT' >&2 && exit
    echo 'Not logged in' >&2; exit 1 ;;
esac
if [ "$login" = at-once ]; then
  case "$1" in
    login) note login; cat "$folder/sign-in.json" > "$CODEX_HOME/auth.json"; exit ;;
    logout) note logout; rm -f "$CODEX_HOME/auth.json"; exit ;;
  esac
fi
`

/** What the shell has to know of the behaviour. */
function shellSettings({ stuck, version, apiKey, knowsIgnoreUserConfig, login }: FakeCodexBehaviour): string {
  return [
    `stuck='${stuck ?? 'nowhere'}'`,
    `version='${version ?? 'codex-cli 0.162.1'}'`,
    `apiKey=${apiKey ? 'yes' : ''}`,
    `login=${login ?? ''}`,
    `option=${knowsIgnoreUserConfig === false ? '' : '--ignore-user-config'}`,
  ].join('\n')
}

/** What the program keeps of whoever signs in next. */
function signInFile({ email = 'mia@example.com', plan = 'plus' }: FakeCodexBehaviour): string {
  const claims = { email, 'https://api.openai.com/auth': { chatgpt_plan_type: plan } }
  const part = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
  const idToken = `${part({ alg: 'RS256', typ: 'JWT' })}.${part(claims)}.c2lnbmF0dXJl`
  return JSON.stringify({ tokens: { id_token: idToken, refresh_token: 'rt_very-secret' } })
}

/** Puts a stand-in for the Codex program into a folder. It speaks the same protocol and uses no network. */
export async function installFakeCodex(folder: string, first: FakeCodexBehaviour = {}): Promise<FakeCodex> {
  const binary = join(folder, 'codex')
  // The stand-in may be reading it.
  const replace = async (name: string, content: string) => {
    await writeFile(join(folder, `next-${name}`), content)
    await rename(join(folder, `next-${name}`), join(folder, name))
  }
  const behave = async (behaviour: FakeCodexBehaviour) => {
    await replace('behaviour.json', JSON.stringify(behaviour))
    await replace('sign-in.json', signInFile(behaviour))
    await replace('settings.sh', shellSettings(behaviour))
  }
  await mkdir(folder, { recursive: true })
  // Its callers hand on hardly any setting, and without this one each of its many starts takes twice as long.
  const cache = `NODE_COMPILE_CACHE="${process.env.NODE_COMPILE_CACHE ?? ''}"`
  const start = `${cache} exec "${process.execPath}" "${program}" "$folder" "$@"`
  const script = ['#!/bin/sh', `folder="${folder}"`, '. "$folder/settings.sh"', shortAnswers, start]
  await writeFile(binary, script.join('\n'), { mode: 0o755 })
  await behave(first)
  return {
    binary,
    behave,
    async calls(kind) {
      const log = await readFile(join(folder, 'calls.jsonl'), 'utf8').catch(() => '')
      const calls: FakeCodexCall[] = log
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line))
      return kind ? calls.filter((call) => call.kind === kind) : calls
    },
  }
}

/** A storyboard as a good model writes it, a slide for each title. */
export function storyboardAnswer(titles: readonly string[]): string {
  const slides = titles.map((title, index) => ({
    title,
    body: index === 0 ? '' : 'Langsam und eins nach dem anderen.',
    imagePrompt: `A quiet kitchen at dawn, ${index + 1}`,
    role: index === 0 ? 'hook' : 'insight',
    visual: { motif: 'object-detail', shot: 'medium', textPosition: 'center' },
    icon: null,
  }))
  const visualDirection = { palette: 'warm', light: 'soft', composition: 'calm' }
  return JSON.stringify({ visualDirection, slides, musicMood: 'peaceful', characters: 'two friends' })
}
