import { readFileSync } from 'node:fs'

/**
 * Tells a process from every other one that had or will have its number, where the system says when
 * processes began; otherwise nothing.
 */
export function processStart(pid: number) {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The program's name stands in brackets and may hold anything. The time is the 20th field after it.
    return status.slice(status.lastIndexOf(')') + 2).split(' ')[19]
  } catch {
    return undefined
  }
}
