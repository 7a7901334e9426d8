import { FinalExitWatchdog } from '../../src/main/start/FinalExitWatchdog.ts'

// An application that can no longer end by itself.
process.on('SIGTERM', () => {})
setInterval(() => {}, 1000)
await new FinalExitWatchdog().arm()
