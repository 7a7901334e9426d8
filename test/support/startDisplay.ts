/*
 * Starts Xvfb, waits for its display number and then starts openbox on that display. Both are
 * stopped when the test finishes.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { onTestFinished } from 'vitest'
import { stop } from './runBundled.ts'

/** A screen with a window manager for one test; answers the value for `DISPLAY`. */
export async function startDisplay() {
  const size = ['-screen', '0', '1600x1000x24', '-nolisten', 'tcp']
  const screen = spawn('Xvfb', ['-displayfd', '3', ...size], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  onTestFinished(() => stop(screen))
  // The server picks a free number itself and writes it to descriptor 3 when it is ready: "99"
  // becomes `:99`.
  const [number] = await once(screen.stdio[3] as Readable, 'data')
  const display = `:${String(number).trim()}`
  const manager = spawn('openbox', { env: { ...process.env, DISPLAY: display }, stdio: 'ignore' })
  onTestFinished(() => stop(manager))
  return display
}
