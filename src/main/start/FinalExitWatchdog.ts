import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'

// The start time tells this process from a later one that was given the same id.
const script = `
same() { [ "$(/bin/ps -p "$1" -o lstart=)" = "$2" ]; }
for second in 1 2 3; do sleep 1; same "$1" "$2" || exit 0; done
kill -TERM "$1"
for second in 4 5; do sleep 1; same "$1" "$2" || exit 0; done
kill -KILL "$1"
`

/**
 * Ends from outside an application that hangs while it quits: Node.js waits for every file operation
 * that is under way, and one on a lost network drive never ends.
 */
export class FinalExitWatchdog {
  #armed = false

  async arm() {
    if (process.platform === 'win32' || this.#armed) return
    this.#armed = true
    try {
      const options = { encoding: 'utf8', timeout: 1000 } as const
      const own = ['-p', String(process.pid), '-o', 'lstart=']
      const { stdout } = await promisify(execFile)('/bin/ps', own, options)
      const started = stdout.replace(/\n$/, '')
      if (started.trim() === '') return
      const shell = spawn(
        '/bin/sh',
        ['-c', script, 'tav-final-exit', String(process.pid), started],
        { detached: true, stdio: 'ignore' },
      )
      await Promise.race([once(shell, 'spawn'), wait(1000, undefined, { ref: false })])
      shell.on('error', noteFailure)
      shell.unref()
    } catch (error) {
      noteFailure(error)
    }
  }
}

function noteFailure(error: unknown) {
  diagnostics.capture('app.failed', error, { stage: 'shutdown' })
}
