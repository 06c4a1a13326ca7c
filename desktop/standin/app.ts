import { execFileSync } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { readFileSync, readlinkSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { desk } from './desk.ts'
import { refusableEvent } from './event.ts'
import { program } from './program.ts'
import { endSessions } from './session.ts'
import { windowNews, windows } from './views.ts'

/** Whether the process still is a program on the stand-in, and not one that got its number since. */
function isProgram(pid: number): boolean {
  try {
    const command = execFileSync('ps', ['-ww', '-o', 'command=', '-p', String(pid)], { encoding: 'utf8' })
    return command.includes('standin/register.js')
  } catch {
    return false
  }
}

const projectDir = join(import.meta.dirname, '../..')
/** Where a packaged program finds what was shipped with it. */
const resources = process.env.RADAREZ_STANDIN_RESOURCES
if (resources) Object.defineProperty(process, 'resourcesPath', { value: resources })

class App extends EventEmitter {
  readonly isPackaged = resources !== undefined
  readonly commandLine = {
    appendSwitch(name: string, value?: string): void {
      if (program.isReady) throw new Error(`The switch ${name} comes too late to have an effect`)
      program.switches.push(value === undefined ? `--${name}` : `--${name}=${value}`)
    },
  }
  private ending = false

  constructor() {
    super()
    windowNews.on('all-closed', () => {
      if (this.ending) return
      if (!this.emit('window-all-closed')) this.quit()
    })
  }

  setPath(name: string, path: string): void {
    program.setPath(name, path)
  }

  getVersion(): string {
    const manifest = readFileSync(
      join(resources ?? projectDir, resources ? 'app' : '', 'package.json'),
      'utf8',
    )
    return (JSON.parse(manifest) as { version: string }).version
  }

  async whenReady(): Promise<void> {
    program.isReady = true
    // Electron quits in order when it is asked to end.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => this.quit())
  }

  setAboutPanelOptions(options: object): void {
    desk.aboutPanel = { ...options }
  }

  requestSingleInstanceLock(): boolean {
    // Another program may call as soon as it finds the lock.
    process.on('SIGUSR2', () => this.emit('second-instance', {}, [], process.cwd()))
    const file = join(program.path('userData'), 'standin.lock')
    if (!this.takeLock(file)) return false
    process.on('exit', () => rmSync(file, { force: true }))
    return true
  }

  /** False also where no lock can be made, as in Electron. */
  private takeLock(file: string): boolean {
    for (;;) {
      try {
        // Whoever finds the link finds its owner in it.
        symlinkSync(String(process.pid), file)
        return true
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return false
        const owner = Number(readlinkSync(file))
        if (isProgram(owner)) {
          process.kill(owner, 'SIGUSR2')
          return false
        }
        rmSync(file, { force: true })
      }
    }
  }

  quit(): void {
    if (this.ending) return
    const event = refusableEvent()
    this.emit('before-quit', event)
    if (event.defaultPrevented) return
    this.ending = true
    for (const window of [...windows]) window.close()
    // A window that refuses to close keeps the program alive.
    this.ending = false
    if (windows.size === 0) this.exit(0)
  }

  exit(code = 0): void {
    if (this.ending) return
    this.ending = true
    for (const window of [...windows]) window.removeAllListeners('close').close()
    endSessions().finally(() => process.exit(code))
  }
}

export const app = new App()
desk.quit = () => app.quit()
