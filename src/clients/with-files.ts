import type { JsonRecord } from '../models/core/json.ts'
import { type FilePlace, JSON_WITH_FILES } from '../models/core/json-with-files.ts'

/** The body of a request that holds files somewhere. */
export function withFiles(body: JsonRecord): Blob {
  const files: Blob[] = []
  let end = 0
  const json = JSON.stringify(body, (_name, value: unknown) => {
    if (!(value instanceof Blob)) return value
    files.push(value)
    const from = end
    end += value.size
    return { file: [from, end] } satisfies FilePlace
  })
  return new Blob([json, '\n', ...files], { type: JSON_WITH_FILES })
}
