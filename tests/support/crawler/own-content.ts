import { existsSync } from 'node:fs'
import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export interface OwnContent {
  /** Whether people or platforms wrote this, in whatever language. */
  holds(text: string): boolean
  /** The text without the titles, captions and names in it. */
  without(text: string): string
}

/** Reads what is stored in a library that no service has open. */
export async function readOwnContent(data: string): Promise<OwnContent> {
  const copy = join(data, 'read.sqlite')
  for (const end of ['', '-wal']) {
    const file = join(data, `library.sqlite${end}`)
    if (existsSync(file)) await cp(file, copy + end)
  }
  const library = new DatabaseSync(copy)
  const tables = library.prepare("select name from sqlite_master where type = 'table'").all()
  const rows = tables.flatMap(({ name }) => library.prepare(`select * from "${name}"`).all())
  library.close()
  const stored = rows
    .map((row) => JSON.stringify(row).replaceAll('\\"', '"').replaceAll('\\\\', '\\'))
    .join('\n')
  const named = /"(?:title|caption|name|handle|expectedHandle|body|tiktokTitle)":"([^"\\]{4,})/g
  const texts = [...new Set([...stored.matchAll(named)].map(([, text]) => text ?? ''))].sort(
    (one, other) => other.length - one.length,
  )
  return {
    holds: (text) => stored.includes(text.replace(/…$/, '')),
    without: (text) => texts.reduce((rest, own) => rest.replaceAll(own, '«»'), text),
  }
}
