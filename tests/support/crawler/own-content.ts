import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { STARTER_TEMPLATES } from '../../../src/models/starter/starter-templates.ts'

export interface OwnContent {
  /** Whether people or platforms wrote this, in whatever language. */
  holds(text: string): boolean
  /** The text without the titles, captions and names in it. */
  without(text: string): string
}

/** Reads what is stored in a library that no service has open. */
export function readOwnContent(data: string): OwnContent {
  const library = new DatabaseSync(join(data, 'library.sqlite'))
  const tables = library.prepare("select name from sqlite_master where type = 'table'").all()
  const rows = tables.flatMap(({ name }) => library.prepare(`select * from "${name}"`).all())
  library.close()
  // These speak the language of the posts, not of the interface.
  const starters = STARTER_TEMPLATES.flatMap(({ title, slides }) => [
    ...Object.values(title),
    ...slides.flatMap((slide) => Object.values(slide).flat()),
  ]).filter((text) => typeof text === 'string')
  const stored = [...rows, starters]
    .map((row) => JSON.stringify(row).replaceAll('\\"', '"').replaceAll('\\\\', '\\'))
    .join('\n')
  const named = /"(?:title|caption|name|handle|expectedHandle|body|tiktokTitle)":"([^"\\]{4,})/g
  const titles = [...stored.matchAll(named)].map(([, text]) => text ?? '')
  const texts = [...new Set([...titles, ...starters.filter((text) => text.length > 3)])].sort(
    (one, other) => other.length - one.length,
  )
  return {
    holds: (text) => stored.includes(text.replace(/…$/, '')),
    without: (text) => texts.reduce((rest, own) => rest.replaceAll(own, '«»'), text),
  }
}
