import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import type { Readable } from 'node:stream'
import { onTestFinished } from 'vitest'

const needed = ['Xvfb', 'openbox', 'xdotool']
const missing = needed.filter((program) => spawnSync('which', [program]).status !== 0)

/** Why the tests with a real window manager can't run here, or undefined. */
export const noTestScreen = missing.length > 0 ? `needs ${missing.join(', ')}` : undefined

/** A screen of its own with a window manager. The function presses keys and buttons on it. */
export async function startTestScreen() {
  const server = start('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'])
  const number = await new Promise<string>((resolve) => {
    ;(server.stdio[3] as Readable).once('data', (data) => resolve(String(data).trim()))
  })
  const before = process.env.DISPLAY
  process.env.DISPLAY = `:${number}`
  onTestFinished(() => {
    process.env.DISPLAY = before
  })
  start('openbox')
  return (...actions: string[]) => {
    const { status, stderr } = spawnSync(
      'xdotool',
      actions.flatMap((action) => action.split(' ')),
    )
    if (status !== 0) throw new Error(String(stderr))
  }
}

function start(program: string, args: string[] = []): ChildProcess {
  const child = spawn(program, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  onTestFinished(async () => {
    const ended = new Promise((resolve) => child.once('exit', resolve))
    child.kill()
    await ended
  })
  return child
}
