/*
 * Offers the health services of the open workspace to the window: scans, findings, repairs,
 * exceptions and reports. Most handlers only unpack the request and pass it on. Three do more: one
 * checks a memory against its finding before reading it, one asks for a place before writing a
 * report, and one either judges a single finding or starts the daily tidying.
 */
import { join } from 'node:path'
import type { Desktop } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs extends Pick<Desktop, 'application' | 'dialogs'> {
  shell: ShellState
  memory: MemoryRepository
}

export function registerHealthChannels(
  register: RegisterChannel,
  { shell, memory, application, dialogs }: Needs,
) {
  // Looked up anew for each request, because another workspace may have been opened since the
  // channels were registered.
  const health = () => shell.workspace.require('health')

  register('health.current', () => health().worker.current())
  register('health.run', () => health().scans.run({ trigger: 'manual' }))
  register('health.cancel', async ({ runId }) => ({
    cancelled: await health().scans.cancel(runId),
  }))

  register('health.query', (query) => health().worker.query(query))
  register('health.finding', ({ fingerprint }) => health().worker.finding(fingerprint))
  register('health.subject', async ({ fingerprint, path }) => {
    const { subjects } = await health().worker.finding(fingerprint)
    // The path comes from the window, so it has to match a subject of the finding exactly;
    // otherwise this channel would read whatever memory was asked for.
    if (subjects.some((subject) => subject.path === path)) return memory.readByPath(path)
    throw new ProductError('validation-failed', 'Choose a memory belonging to this finding.')
  })

  register('health.cleanup', () => health().tidy.cleanUp())
  register('health.repair', ({ fingerprint }) =>
    health().repairs.repair(fingerprint, { isChosen: true }),
  )
  register('health.resolve', (choice) => health().repairs.resolve(choice))
  register('health.repairs', () => health().repairs.recent())
  register('health.undoRepair', ({ receiptId }) => health().repairs.undo(receiptId))

  register('health.exceptions', () => health().exceptions.list())
  register('health.exception.create', (request) => health().exceptions.create(request))
  register('health.exception.remove', async ({ exceptionId }) => ({
    removed: await health().exceptions.remove(exceptionId),
  }))

  register('health.exportPreview', ({ format }) => health().exports.preview(format))
  register('health.export', async ({ format }) => {
    // Taken before the dialog opens, so the report comes from the workspace that was asked,
    // however long the dialog stays open.
    const { exports } = health()
    const extension = format === 'json' ? 'json' : 'md'
    const path = await dialogs.save({
      title: 'Export redacted Memory Health report',
      defaultPath: join(application.folders.documents, `memory-health.${extension}`),
      filters: [{ name: 'Memory Health report', extensions: [extension] }],
    })
    // Null means that no place was chosen: nothing is written, and the answer is `exported: false`
    // with a null path.
    if (path !== null) await exports.write(format, path)
    return { exported: path !== null, path }
  })

  register('health.assertions', () => health().worker.assertions())
  register('health.activity', ({ limit }) => health().worker.activity(limit))

  register('health.adjudicate', async ({ fingerprint }) => {
    const { judgments, worker, scans } = health()
    // With a fingerprint, just this finding is judged and the routine below is not started.
    if (fingerprint) return judgments.adjudicate(fingerprint)
    await shell.workspace.require('routines').scheduler.runNow('memory-tidy-daily')
    // A quiet scan is started only when the worker has no current result to return.
    return (await worker.current()) ?? scans.run({ trigger: 'manual', isQuiet: true })
  })
}
