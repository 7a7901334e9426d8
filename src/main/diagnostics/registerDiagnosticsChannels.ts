import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type {
  ChannelSender,
  DesktopChannels,
  DesktopDialogs,
  DesktopOpener,
  DesktopWindow,
} from '../../platform/Desktop.ts'
import {
  ChannelContract,
  type RequestChannel,
  type RequestOf,
  type ResponseOf,
} from '../../shared/contract/ChannelContract.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { DiagnosticExports } from '../../shared/node/diagnostics/DiagnosticExports.ts'
import type { DiagnosticLogger } from '../../shared/node/diagnostics/DiagnosticLogger.ts'

interface Needs {
  channels: DesktopChannels
  dialogs: Pick<DesktopDialogs, 'save'>
  opener: Pick<DesktopOpener, 'openPath'>
  /** Refuses everybody but the application's own page. */
  checkSender: (sender: ChannelSender) => void
  logger: DiagnosticLogger
  exports: DiagnosticExports
  /** The log's folder. */
  folder: string
}

type DiagnosticsRequest = Extract<RequestChannel, `diagnostics.${string}`>

const recordsPerSecond = 100

/**
 * What the window asks of the log. These channels stand apart from the others: they must not write
 * about themselves into the log, and their failures are plain sentences.
 */
export function registerDiagnosticsChannels(needs: Needs) {
  const { logger, exports } = needs
  const register = <C extends DiagnosticsRequest>(
    channel: C,
    answer: (
      request: RequestOf<C>,
      window: DesktopWindow,
    ) => ResponseOf<C> | Promise<ResponseOf<C>>,
  ) => {
    const { request, response } = ChannelContract[channel]
    needs.channels.handle(channel, async (sender, payload) => {
      needs.checkSender(sender)
      try {
        const checked = request.parse(payload) as RequestOf<C>
        // The check has let nobody through who has no window.
        return response.parse(await answer(checked, sender.window!))
      } catch (cause) {
        const isForUser = cause instanceof ProductError
        const message = isForUser ? cause.message : 'Diagnostics are temporarily unavailable.'
        throw new Error(message, { cause })
      }
    })
  }

  register('diagnostics.status', () => logger.status())
  register('diagnostics.debug', ({ enabled }) => {
    logger.setDebug(enabled)
    return logger.status()
  })
  register('diagnostics.clear', async (_, window) => {
    await logger.clear()
    exports.cancel(window.id)
    return logger.status()
  })
  register('diagnostics.openFolder', async () => ({
    opened: (await needs.opener.openPath(needs.folder)) === null,
  }))

  register('diagnostics.prepare', ({ hours }, window) => exports.prepare(window.id, hours))
  register('diagnostics.page', ({ id, offset }, window) => exports.page(window.id, id, offset))
  register('diagnostics.save', async ({ id }, window) => {
    // Before the dialog: nobody should choose a place for an export that is gone.
    await exports.exportBytes(window.id, id)
    const path = await needs.dialogs.save({
      title: 'Save diagnostic logs',
      defaultPath: exportFileName(new Date()),
      filters: [{ name: 'ZIP archive', extensions: ['zip'] }],
    })
    if (!path) return { saved: false }
    // The dialog begins in the documents' folder, which some homes don't have yet.
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, await exports.exportBytes(window.id, id), { mode: 0o600 })
    return { saved: true }
  })
  register('diagnostics.cancel', (_, window) => {
    exports.cancel(window.id)
    return { cancelled: true as const }
  })

  const seconds = new WeakMap<DesktopWindow, { startedAt: number; records: number }>()
  register('diagnostics.record', ({ records }, window) => {
    const now = performance.now()
    let second = seconds.get(window)
    if (!second || now - second.startedAt >= 1000) {
      second = { startedAt: now, records: 0 }
      seconds.set(window, second)
    }
    second.records += records.length
    if (second.records > recordsPerSecond) logger.droppedEvents(records.length)
    else for (const record of records) logger.receive(record, 'renderer')
    return { accepted: true as const }
  })
}

/** Named after the time in UTC, to the minute. */
export function exportFileName(now: Date) {
  const [date, time] = now.toISOString().replaceAll(/[-:]/g, '').split('T')
  return `Tavrin-diagnostics-${date}-${time?.slice(0, 4)}.zip`
}
