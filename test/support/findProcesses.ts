import { readdirSync, readFileSync } from 'node:fs'

/**
 * The application that uses this data folder and all that it has started, or only what has `kind` in
 * its command line. Only on Linux.
 */
export function findProcesses(userData: string, kind = '') {
  return readdirSync('/proc')
    .map(Number)
    .filter((id) => {
      const command = readText(`/proc/${id}/cmdline`)
      // Chromium overwrites its environment, and some of its helpers do not name the folder.
      const isOurs = `${command}${readText(`/proc/${id}/environ`)}`.includes(userData)
      return isOurs && command.includes(kind)
    })
}

function readText(file: string) {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
