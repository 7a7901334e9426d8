import { join } from 'node:path'
import type {
  ChannelSender,
  Desktop,
  DesktopApplication,
  DesktopWindow,
} from '../../platform/Desktop.ts'
import { ChannelContract } from '../../shared/contract/ChannelContract.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { DiagnosticExports } from '../../shared/node/diagnostics/DiagnosticExports.ts'
import { DiagnosticLogger } from '../../shared/node/diagnostics/DiagnosticLogger.ts'
import { DiagnosticLogStore } from '../../shared/node/diagnostics/DiagnosticLogStore.ts'
import { FinalExitWatchdog } from '../start/FinalExitWatchdog.ts'
import { quitAfterCleanup } from '../start/quitAfterCleanup.ts'
import { describeEnvironment } from './describeEnvironment.ts'
import { registerDiagnosticsChannels } from './registerDiagnosticsChannels.ts'
import { createTraceChannelOperation } from './traceChannelOperation.ts'

type NeededDesktop = Pick<
  Desktop,
  'application' | 'windows' | 'channels' | 'dialogs' | 'opener' | 'activity'
>

/**
 * Begins the log of this process and of all others, as early as its folder is certain: right after
 * the instance is claimed. It is the last to end, so that the end of everything else is recorded.
 */
export function startDiagnostics(
  desktop: NeededDesktop,
  checkSender: (sender: ChannelSender) => void,
) {
  const { application, windows, activity } = desktop
  const folder = join(application.folders.userData, 'diagnostics', 'v1')
  const operations = new Set(Object.keys(ChannelContract))
  const store = new DiagnosticLogStore(folder, { operations })
  const environment = describeEnvironment(application)
  const logger = new DiagnosticLogger({ store, operations, environment })
  const exports = new DiagnosticExports({ store, logger })
  diagnostics.install(logger)
  const started = logger.start().then(() => logger.emit('app.started', { stage: 'startup' }))

  process.on('uncaughtExceptionMonitor', (failure) => {
    logger.capture('app.failed', failure)
    logger.flushLast()
  })
  application.on('helperProcessGone', ({ reason, exitCode }) => {
    if (reason === 'clean-exit' || reason === 'killed') return
    logger.emit('worker.failed', { exitCode, stage: 'runtime' })
  })
  activity.onResume(() => {
    logger.emit('app.resume')
    logger.maintain()
  })
  closeLast(application, logger)
  registerDiagnosticsChannels({ ...desktop, checkSender, logger, exports, folder })

  // A page learns from this whether to record details itself.
  const tell = (window: DesktopWindow) => {
    if (window.isDestroyed()) return
    try {
      window.send('diagnostics.changed', { debugUntil: logger.debugStatus() })
    } catch {
      // A page that has just gone learns it when it is loaded again.
    }
  }
  logger.onChanged(() => windows.all().forEach(tell))

  return {
    logger,
    exports,
    /** Resolves when the log is open, or has turned out not to open. */
    started,
    trace: createTraceChannelOperation(logger),
    /** Every new window comes through here before its page is loaded. */
    watchWindow(window: DesktopWindow) {
      window.on('loaded', () => tell(window))
      window.on('navigating', ({ isMainFrame, isSamePage }) => {
        if (isMainFrame && !isSamePage) exports.cancel(window.id)
      })
      window.on('closed', () => exports.cancel(window.id))
    },
  }
}

/** Holds the quitting application until what is still waiting has been written. */
function closeLast(application: DesktopApplication, logger: DiagnosticLogger) {
  let closing = false
  application.on('willQuit', (quit) => {
    if (closing) return
    closing = true
    quit.refuse()
    logger.emit('app.stopping', { stage: 'shutdown' })
    quitAfterCleanup(application, () => logger.close(), new FinalExitWatchdog())
  })
}
