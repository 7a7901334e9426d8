/*
 * Runs one command in an authorized folder and returns its output and exit code as an outcome.
 * Folder and environment are checked first; then a timer starts, and a slot is awaited and held
 * until the command has ended. The run's signal and the time limit are joined into one, which ends
 * the waiting as well as the running.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { LocalToolArguments } from '../../../shared/records/localTools.ts'
import { inspectItem } from '../files/inspectItem.ts'
import type { LocalToolCall, LocalToolOutcome } from '../LocalToolOutcome.ts'
import { buildCommandEnvironment } from './buildCommandEnvironment.ts'
import { CommandSlots } from './CommandSlots.ts'
import { executeCommand } from './executeCommand.ts'

/** Runs the commands of all runs, a few at a time. */
export class CommandTool {
  #slots = new CommandSlots()

  async execute(
    given: LocalToolArguments['command_execute'],
    { folders, settings, signal }: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const folder = await folders.find(given.cwd)
    if ((await inspectItem(folder))?.type !== 'directory') {
      throw new ProductError('invalid-path', 'The command working directory is not a folder')
    }
    const environment = buildCommandEnvironment(given.environment)

    // The wait for a slot counts: whoever asked waits no longer than that for the answer.
    const mostSeconds = settings.commandTimeoutMinutes * 60
    const limit = new AbortController()
    const end = () => limit.abort(stopped('The local command reached its time limit'))
    // With a setting of 10 minutes, a request for 30 seconds gets 30, one for 900 gets 600, and no
    // request gets 600.
    const timer = setTimeout(end, Math.min(given.timeoutSeconds ?? mostSeconds, mostSeconds) * 1000)
    const either = AbortSignal.any([signal, limit.signal])
    // Giving back a slot that was never taken would let too many commands run. The message for a
    // stopped command depends on this too.
    let hasSlot = false
    try {
      await this.#slots.take(settings.maximumConcurrentCommands, either)
      hasSlot = true
      const command = { command: given.command, folder, environment, signal: either }
      const { exitCode, stdout, stderr, outputTruncated } = await executeCommand(command)
      const label = folders.labelOf(folder)
      return {
        result: { cwd: label, exitCode, stdout, stderr, outputTruncated },
        targetLabel: `Command in ${label}`,
        summary:
          exitCode === 0
            ? 'Local command completed.'
            : `Local command exited with code ${exitCode}.`,
        evidenceHash: sha256Hex(JSON.stringify({ stdout, stderr, exitCode })),
        exitCode,
        outputTruncated,
      }
    } catch (failure) {
      // The run's own signal is asked, not the joined one, so that a time limit keeps its message.
      // Once the run is stopped, that replaces whatever else failed.
      if (!signal.aborted) throw failure
      throw stopped(`The ${hasSlot ? '' : 'queued '}local command was stopped`)
    } finally {
      clearTimeout(timer)
      if (hasSlot) this.#slots.giveBack()
    }
  }
}

function stopped(message: string) {
  return new ProductError('cancelled', message)
}
