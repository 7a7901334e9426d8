import { systemErrorCode } from '../../errors/storageErrors.ts'

export function isProcessAlive(pid: number) {
  try {
    process.kill(pid, 0)
    return true
  } catch (failure) {
    // Another user's process cannot be asked, but it is there.
    return systemErrorCode(failure) === 'EPERM'
  }
}
