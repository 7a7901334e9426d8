import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { stop } from './runBundled.ts'

const config = join(import.meta.dirname, 'sessionBus.conf')

/** A desktop's message bus for one test, apart from the one of whoever runs the tests. */
export async function startSessionBus() {
  const options = [`--config-file=${config}`, '--nofork', '--print-address']
  const daemon = spawn('dbus-daemon', options, {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  onTestFinished(() => stop(daemon))
  const [address] = await once(daemon.stdout, 'data')
  return String(address).trim()
}
