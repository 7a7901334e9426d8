import { execFileSync } from 'node:child_process'
import { onTestFinished } from 'vitest'

/** Whether a test may have a small or busy disk of its own. */
export function canMount() {
  if (process.platform !== 'linux' || process.getuid?.() !== 0) return false
  try {
    execFileSync('unshare', ['--mount', 'true'], { stdio: 'ignore' })
    return true
  } catch {
    return false
  }
}

export function mountUntilTestEnds(args: string[], place: string) {
  execFileSync('mount', args)
  onTestFinished(() => void execFileSync('umount', [place]))
}
