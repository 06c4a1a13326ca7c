/*
 * Measures the service's state replies and the document store's writes, each beside a bare
 * counterpart doing the same work with little around it. The state is measured twice: as a rate of
 * repeated replies from a running service, and as the time of the first reply after a start.
 * Saving skips the service and writes straight to the store. Each measurement works in a temporary
 * folder of its own, which `inFolder` removes afterwards.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { fileURLToPath } from 'node:url'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { type Benchmark, compareRates, compareTimes } from './compare.ts'
import { benchDraft, fillLibrary } from './library.ts'
import { repliesPerSecond } from './load.ts'

const largeLibrary = { posts: 5000, drafts: 500, images: 0 }

/**
 * Lends `work` a fresh temporary folder and removes it whether the work succeeds or throws.
 * Nothing may use the folder after the promise of `work` settles, so servers and databases have to
 * be closed inside it.
 */
export async function inFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-bench-'))
  try {
    // The `await` matters: without it the folder would be removed while the work is still going
    // on.
    return await work(folder)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Starts the bare server with some bytes; returns its address and how to end it. */
async function startBare(folder: string, body: Buffer): Promise<{ url: string; stop: () => void }> {
  const file = join(folder, 'body')
  await writeFile(file, body)
  const program = fileURLToPath(new URL('bare-server.ts', import.meta.url))
  const server = spawn(process.execPath, [program, file], { stdio: ['ignore', 'pipe', 'inherit'] })
  // The server's first output serves as the sign that it is listening. It has to hold the address
  // after ` at `, which the next line cuts out.
  const [line] = await once(server.stdout, 'data')
  return { url: String(line).split(' at ')[1]!.trim(), stop: () => server.kill() }
}

/** A state that nothing has changed since it was last read. */
export async function stateBenchmarks(): Promise<Benchmark[]> {
  return [
    await cachedState('state from cache, new library', { posts: 0, drafts: 3, images: 0 }),
    await cachedState('state from cache, 5,000 posts', largeLibrary),
  ]
}

function cachedState(name: string, size: typeof largeLibrary): Promise<Benchmark> {
  return inFolder(async (folder) => {
    await fillLibrary(folder, size)
    const service = await startService({ data: folder })
    // This reply does two jobs: its bytes become the body the bare server sends, so both sides
    // send the same amount, and the service has already put the state together once before the
    // rates are taken.
    const state = await fetch(`${service.url}/api/state`)
    const bare = await startBare(folder, Buffer.from(await state.arrayBuffer()))
    const rate = (url: string) => () => repliesPerSecond(url, '/api/state')
    try {
      // Awaited here so that `finally` stops the two servers after the comparison and not during
      // it.
      return await compareRates({
        name,
        unit: 'replies/s',
        ours: rate(service.url),
        bare: rate(bare.url),
        atLeast: 0.7,
      })
    } finally {
      bare.stop()
      await service.stop()
    }
  })
}

/** The first state after a start, against reading and parsing the same rows. */
export async function coldStateBenchmark(): Promise<Benchmark[]> {
  const benchmark = await inFolder(async (data) => {
    await fillLibrary(data, largeLibrary)
    return compareTimes({
      name: 'first state after a start, 5,000 posts',
      rounds: 5,
      atMostMoreMs: 300,
      // Starts a new service in each round, so no state is left in memory from the round before.
      // The clock starts only once the service is up; starting it is not part of this time.
      async ours() {
        const service: RunningService = await startService({ data })
        const startedAt = performance.now()
        await (await fetch(`${service.url}/api/state`)).arrayBuffer()
        const ms = performance.now() - startedAt
        await service.stop()
        return ms
      },
      // The least a first state can cost in this comparison: reading the stored rows and parsing
      // their JSON. Opening the database stays outside the clock, as the start of the service does
      // above.
      async bare() {
        const database = new DatabaseSync(join(data, 'library.sqlite'))
        const startedAt = performance.now()
        for (const row of database.prepare('SELECT value FROM docs').all()) JSON.parse(String(row.value))
        const ms = performance.now() - startedAt
        database.close()
        return ms
      },
    })
  })
  return [benchmark]
}

const savers = 50
const savesEach = 40

/** 50 savers at once, each with drafts of its own; fails when a single write is lost. */
export async function savingBenchmarks(): Promise<Benchmark[]> {
  return [await saving('draft'), await saving('publication')]
}

/**
 * Compares writing 2,000 documents through the store with a plain upsert into SQLite. Both sides
 * go through `rate`, so they share the documents, their order and the way the savers take turns.
 */
function saving(kind: 'draft' | 'publication'): Promise<Benchmark> {
  return inFolder(async (folder) => {
    // Numbers the database files, so each round writes into an empty one and never updates rows of
    // an earlier round.
    let run = 0
    const documents = Array.from({ length: savers * savesEach }, (_, index) => benchDraft(`d${index}`))

    async function rate(save: (document: { id: string }) => void): Promise<number> {
      const startedAt = performance.now()
      await Promise.all(
        Array.from({ length: savers }, async (_, saver) => {
          // Each saver has its own stretch of 40: saver 3 takes documents 120 to 159.
          for (const document of documents.slice(saver * savesEach, (saver + 1) * savesEach)) {
            save(document)
            // Saving is synchronous, so this pause is what lets the other savers in. Without it a
            // saver would write all its 40 documents before the next one began.
            await null
          }
        }),
      )
      // Documents per millisecond, times 1,000: 2,000 writes in 500 ms are 4,000 writes a second.
      return (documents.length / (performance.now() - startedAt)) * 1000
    }

    return compareRates({
      name: `50 parallel savers, ${kind}s`,
      unit: 'writes/s',
      atLeast: 0.5,
      async ours() {
        const store = openDocumentStore({ file: join(folder, `ours-${run++}.sqlite`) })
        const writes = await rate((document) => store.put(kind, document))
        // The ids are all different, so the store must list as many documents as were written.
        // Counting comes after the clock has stopped.
        const kept = store.list(kind).length
        store.close()
        if (kept !== documents.length) throw new Error(`${documents.length - kept} writes were lost.`)
        return writes
      },
      async bare() {
        const database = new DatabaseSync(join(folder, `bare-${run++}.sqlite`))
        // In WAL mode `FULL` syncs the log at each commit, while `NORMAL` leaves that mostly to
        // checkpoints. Drafts and publications are therefore compared with different bare speeds.
        database.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = ${kind === 'draft' ? 'NORMAL' : 'FULL'};
          CREATE TABLE docs (kind TEXT NOT NULL, id TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (kind, id))`)
        const upsert = database.prepare(
          'INSERT INTO docs (kind, id, value) VALUES (?, ?, ?) ON CONFLICT (kind, id) DO UPDATE SET value = excluded.value',
        )
        const writes = await rate((document) => {
          upsert.run(kind, document.id, JSON.stringify(document))
        })
        database.close()
        return writes
      },
    })
  })
}
