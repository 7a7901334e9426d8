import { spawn } from 'node:child_process'
import { access } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { DesktopOpener } from '../Desktop.ts'

// Addresses and paths are always single arguments: no shell ever reads them.
type Command = [program: string, ...values: string[]]

export const opener: DesktopOpener = {
  async openLink(url) {
    // Rejects what is no address; the result can't pass for an option of the program.
    await runFirst(openCommands(new URL(url).href))
  },

  async openPath(path) {
    try {
      await access(path)
      await runFirst(openCommands(path))
      return null
    } catch (error) {
      return (error as Error).message
    }
  },

  async revealFile(path) {
    if (process.platform === 'darwin') await run(['open', '-R', path])
    else if (process.platform === 'win32') await run(['explorer.exe', `/select,${path}`])
    else await runFirst(openCommands(dirname(path)))
  },
}

function openCommands(target: string): Command[] {
  if (process.platform === 'darwin') return [['open', target]]
  if (process.platform === 'win32') return [['rundll32.exe', 'url.dll,FileProtocolHandler', target]]
  return [
    ['xdg-open', target],
    ['gio', 'open', target],
  ]
}

/** Runs the first of these programs that is installed. */
async function runFirst(commands: Command[]) {
  for (const command of commands) {
    try {
      return await run(command)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
  }
  throw new Error('This desktop has no program that opens links and files.')
}

// Some of these programs end at once, others stay as long as the browser that they have started.
const longEnough = 3_000

function run([program, ...values]: Command) {
  return new Promise<void>((resolve, reject) => {
    const child = spawn(program, values, { detached: true, stdio: 'ignore' })
    const timer = setTimeout(resolve, longEnough)
    child.once('error', reject)
    child.once('exit', (code) => {
      clearTimeout(timer)
      // The file manager of Windows ends with 1 whatever it did.
      if (code === 0 || program === 'explorer.exe') resolve()
      else reject(new Error(`${program} could not open it (code ${code}).`))
    })
    child.unref()
  })
}
