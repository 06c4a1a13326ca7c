/*
 * Runs the choice of the data folder against a table of environments, then lets the folders be
 * made on a real disk. The table passes platform and home explicitly, so its results don't depend
 * on the computer running it, apart from the temporary folder.
 */
import { chmod, mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createDataFolders, resolveRuntimeDataRoot } from './runtime-data-root.ts'

/**
 * Spelled in capitals because the check for the program's package lowercases each path component
 * before comparing.
 */
const archive = '/Applications/Radarez.app/Contents/Resources/App.ASAR'
const library = '/home/mia/Library/Application Support/Radarez'

/**
 * An empty variable falls back to `/app/data`, but two blanks count as set, are trimmed to nothing
 * and end in the temporary folder.
 */
const cases = [
  { name: 'the chosen folder', environment: { ZEVOZUDO_DATA: ' /data/mia ' }, gives: '/data/mia' },
  { name: 'nothing chosen', environment: { ZEVOZUDO_DATA: '' }, gives: '/app/data' },
  { name: 'only blanks', environment: { ZEVOZUDO_DATA: '  ' }, gives: join(tmpdir(), 'radarez-data') },
  {
    name: 'a folder inside the program',
    environment: { ZEVOZUDO_DATA: `${archive}/data`, RADAREZ_RUNTIME_DATA: '/safe' },
    gives: '/safe',
  },
  {
    name: 'two folders inside the program',
    environment: { ZEVOZUDO_DATA: `${archive}/data`, RADAREZ_RUNTIME_DATA: archive },
    gives: library,
  },
  {
    name: 'a folder inside the program, away from a Mac',
    environment: { ZEVOZUDO_DATA: archive, XDG_DATA_HOME: '/share' },
    platform: 'linux' as const,
    gives: '/share/Radarez',
  },
]
for (const { name, gives, ...surroundings } of cases) {
  test(`${name} puts the data into ${gives}`, () => {
    const data = resolveRuntimeDataRoot({
      root: '/app',
      platform: 'darwin',
      home: '/home/mia',
      ...surroundings,
    })
    expect(data).toBe(gives)
  })
}

test('a library that other accounts could read is closed to them', async () => {
  const data = await mkdtemp(join(tmpdir(), 'data-root-'))
  onTestFinished(() => rm(data, { recursive: true }))
  // `mkdtemp` already makes a folder only its owner can enter, so without widening it first the
  // test would prove nothing.
  await chmod(data, 0o755)
  createDataFolders(data)
  expect((await stat(data)).mode & 0o777).toBe(0o700)
})
