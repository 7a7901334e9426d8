import { readFileSync } from 'node:fs'

/** A process's own memory and its share of what it has in common with others. Only on Linux. */
export function megabytes(id: number) {
  const [, kilobytes] = /^Pss: +(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'latin1'))!
  return Number(kilobytes) / 1000
}
