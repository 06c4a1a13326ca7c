import { stat } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { json } from './reply.ts'
import type { RouteHandler } from './request-road.ts'
import type { StaticFiles } from './static-files.ts'

/** Refuses what no route has taken: unknown API paths, and writing where there is only something to read. */
export const refuseUnknownRequests: RouteHandler = (request, response, { path }) => {
  if (path.startsWith('/api/')) {
    json(response, 404, { error: 'Endpunkt nicht gefunden.' })
  } else if (request.method !== 'GET' && request.method !== 'HEAD') {
    json(response, 405, { error: 'Methode nicht erlaubt.' })
  } else {
    return false
  }
  return true
}

/** The built interface. Every address that names no file opens its start page. */
export function createInterfaceRoute(folder: string, files: StaticFiles): RouteHandler {
  return async (request, response, { path }) => {
    const named = resolve(join(folder, decodedPath(path)))
    const info = named.startsWith(folder + sep) ? await fileInfo(named) : null
    if (info) {
      await files.serve(request, response, named, path, info)
      return true
    }
    const startPage = join(folder, 'index.html')
    const startInfo = await fileInfo(startPage)
    if (!startInfo) throw new AppError('Die Oberfläche ist noch nicht gebaut. „npm start“ baut sie.')
    await files.serve(request, response, startPage, '/index.html', startInfo)
    return true
  }
}

function decodedPath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch (cause) {
    throw new AppError('Ungültige Adresse.', { cause })
  }
}

async function fileInfo(file: string) {
  const info = await stat(file).catch(() => null)
  return info?.isFile() ? info : null
}
