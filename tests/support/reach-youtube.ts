import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import './route-providers.ts'
import { CLIENT_ID } from './platforms/youtube.ts'

// Loaded into a started service: it can sign in to YouTube, and reaches the fake of the test that started it.

const read = fs.readFileSync
fs.readFileSync = ((path: fs.PathOrFileDescriptor, options: BufferEncoding) =>
  String(path).endsWith('youtube-oauth-config.json')
    ? JSON.stringify({ clientId: CLIENT_ID })
    : read(path, options)) as typeof read
syncBuiltinESMExports()
