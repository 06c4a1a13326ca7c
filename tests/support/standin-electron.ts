import { chmodSync, cpSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const inProject = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url))

const plist = (name: string) => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict><key>CFBundleExecutable</key><string>${name}</string></dict></plist>
`

/** Starts as Electron does: a program from its resources, or a script when it is told to be plain Node. */
const launcher = `#!/bin/sh
contents=$(cd "$(dirname "$0")/.." && pwd)
node="$contents/Frameworks/node"
[ -n "$ELECTRON_RUN_AS_NODE" ] && exec "$node" "$@"
export RADAREZ_STANDIN_RESOURCES="$contents/Resources"
exec "$node" --import "$contents/Frameworks/standin/desktop/standin/register.js" "$contents/Resources/app/dist/desktop/main.js" "$@"
`

/** A folder with the form of Electron for Macs, run by the stand-in. */
export function writeStandinElectron(folder: string): string {
  const contents = join(folder, 'Electron.app/Contents')
  for (const [path, name] of [
    ['', 'Electron'],
    ['Frameworks/Electron Helper.app/Contents', 'Electron Helper'],
  ] as const) {
    const macOs = join(contents, path, 'MacOS')
    mkdirSync(macOs, { recursive: true })
    writeFileSync(join(contents, path, 'Info.plist'), plist(name))
    writeFileSync(join(macOs, name), launcher)
    chmodSync(join(macOs, name), 0o755)
  }
  mkdirSync(join(contents, 'Resources'), { recursive: true })
  symlinkSync(process.execPath, join(contents, 'Frameworks/node'))
  for (const path of ['desktop/standin', 'scripts/find-browser.ts']) {
    cpSync(inProject(path), join(contents, 'Frameworks/standin', path), { recursive: true })
  }
  writeFileSync(join(contents, 'Frameworks/standin/package.json'), '{ "type": "module" }')
  return folder
}
