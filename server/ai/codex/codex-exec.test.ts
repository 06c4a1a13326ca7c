import assert from 'node:assert/strict'
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'vitest'
import { type FakeCodexBehaviour, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { codexExecArgs, codexIsolation, resolveCodexModel } from './codex-exec.ts'

const config = `
service_tier = "flex" # cheap
[mcp_servers.docs]
command = "docs"
  [mcp_servers.search] # mine
[mcp_servers.docs]
`

async function aProgram(
  { onTestFinished }: Pick<TestHooks, 'onTestFinished'>,
  behaviour: FakeCodexBehaviour = {},
) {
  const folder = await mkdtemp(join(tmpdir(), 'codex-exec-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await writeFile(join(folder, 'config.toml'), config)
  const codex = await installFakeCodex(folder, behaviour)
  return { codex, options: { binary: codex.binary, env: { PATH: process.env.PATH, CODEX_HOME: folder } } }
}
type TestHooks = { onTestFinished(work: () => unknown): void }

test('a program that can leave the configuration out does, and keeps its service tier', async (hooks) => {
  const { options } = await aProgram(hooks)
  const isolation = await codexIsolation(options)
  assert.equal(isolation.args[0], '--ignore-user-config')
  assert.equal(isolation.args.filter((arg) => arg === '-c').length, 10)
  assert.ok(!isolation.args.join().includes('mcp_servers'))
  assert.equal(isolation.serviceTier, 'flex')
  assert.equal((await codexIsolation({ ...options, serviceTier: 'priority' })).serviceTier, 'priority')
  assert.deepEqual(codexExecArgs({ isolation, enable: ['image_generation'], reasoningEffort: 'low' }), [
    ...['exec', '--model', 'gpt-6-astra', ...isolation.args, '--enable', 'image_generation'],
    ...['--sandbox', 'read-only', '--ephemeral', '--skip-git-repo-check', '--json'],
    ...['-c', 'approval_policy="never"', '-c', 'model_provider="openai"'],
    ...['-c', 'model_reasoning_effort="low"', '-c', 'service_tier="flex"'],
  ])
})

test('an older program gets every server of the configuration switched off', async (hooks) => {
  const { options } = await aProgram(hooks, { knowsIgnoreUserConfig: false })
  const isolation = await codexIsolation(options)
  assert.deepEqual(isolation.args.slice(0, 4), [
    ...['-c', 'mcp_servers.docs.enabled=false', '-c', 'mcp_servers.search.enabled=false'],
  ])
  assert.equal(isolation.serviceTier, null)
  assert.equal(codexExecArgs({ isolation }).at(-1), 'service_tier="priority"')
})

test('each version of the program is asked once what it can do', async (hooks) => {
  const { codex, options } = await aProgram(hooks)
  await Promise.all([codexIsolation(options), codexIsolation(options)])
  assert.equal((await codex.calls('exec --help')).length, 1)
  await utimes(codex.binary, 1, 1)
  await codexIsolation(options)
  assert.equal((await codex.calls('exec --help')).length, 2)
})

test('only the listed models run', () => {
  assert.equal(resolveCodexModel(), 'gpt-6-astra')
  assert.equal(resolveCodexModel('gpt-6.1-sol'), 'gpt-6.1-sol')
  assert.throws(() => resolveCodexModel('gpt-9'), /Codex unterstützt dieses Modell in Radarez nicht: gpt-9$/)
})
