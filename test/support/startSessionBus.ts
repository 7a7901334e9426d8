import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { onTestFinished } from 'vitest'
import { stop } from './runBundled.ts'

/** A desktop's message bus for one test, apart from the one of whoever runs the tests. */
export async function startSessionBus() {
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  onTestFinished(() => stop(daemon))
  const [address] = await once(daemon.stdout, 'data')
  return String(address).trim()
}
