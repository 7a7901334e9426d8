import { WorkspaceBackupService } from '../../src/workspace/backup/WorkspaceBackupService.ts'

// A child process for the tests of backups: dies without warning when the copy reaches a phase.
const [workspace = '', destination = '', lastPhase] = process.argv.slice(2)
await new WorkspaceBackupService().createFullBackup(workspace, destination, {
  onProgress: ({ phase }) => {
    if (phase === lastPhase) process.kill(process.pid, 'SIGKILL')
  },
})
