import { isAbsolute, join, sep } from 'node:path'

/**
 * Where a file lies now that a record names by its whole path. The data folder may have been moved or copied since, so
 * only the way within `folder`, which lies in it, is believed. A path that leads anywhere else stays as it is.
 */
export function pathNow(path: string, data: string, folder: string): string {
  const inside = join(sep, folder, sep)
  const at = path.lastIndexOf(inside)
  if (at < 0 || !isAbsolute(path)) return path
  const found = join(data, folder, path.slice(at + inside.length))
  return found.startsWith(join(data, inside)) ? found : path
}
