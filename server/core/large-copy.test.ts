import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { copyLargeFile } from './large-copy.ts'

afterEach(() => vi.unstubAllGlobals())

test('a Mac whose disk, or program, shares nothing gets a copy all the same, and what is written to one stays there', async () => {
  // Elsewhere, the system's program doesn't know what it is asked for.
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'darwin' } }))
  const folder = await mkdtemp(join(tmpdir(), 'radarez-copy-'))
  const [source, target] = [join(folder, 'film.mp4'), join(folder, 'reel', 'video.mp4')]
  const film = Buffer.alloc(600_000, 7)
  await writeFile(source, film)
  await copyLargeFile(source, target)
  await writeFile(source, 'damaged')
  expect((await readFile(target)).equals(film)).toBe(true)
  expect((await stat(target)).mode & 0o777).toBe(0o600)
  await expect(copyLargeFile(join(folder, 'gone.mp4'), join(folder, 'reel', 'gone.mp4'))).rejects.toThrow()
  expect(await readdir(join(folder, 'reel'))).toEqual(['video.mp4'])
  await rm(folder, { recursive: true })
})
