import { readFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'
import { join } from 'node:path'

/** Each file needs only those before it. */
const files = [
  '../../../src/models/core/hashtags',
  'elements',
  'caption-key',
  'composer-commands',
  'read-back-commands',
  'submit-observer',
  'instagram-frame',
  'sound-commands',
  'page-program',
]
const isBuilt = import.meta.url.endsWith('.js')

/** A page can load no modules, so their names share one scope there: none may stand in two files. */
function plainScript(name: string): string {
  const source = readFileSync(join(import.meta.dirname, `${name}.${isBuilt ? 'js' : 'ts'}`), 'utf8')
  const script = isBuilt ? source : stripTypeScriptTypes(source)
  return script.replace(/^import [^;]*? from '[^']+';?$/gm, '').replace(/^export /gm, '')
}

let source: string | undefined

/** The expression that gives `platformPage` inside a page. */
export function platformPageSource(): string {
  source ??= `(() => {\n'use strict'\n${files.map(plainScript).join('\n')}\nreturn platformPage\n})()`
  return source
}
