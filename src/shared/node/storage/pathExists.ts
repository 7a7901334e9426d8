import { access } from 'node:fs/promises'

/** Whether the path can be reached, links followed. */
export function pathExists(path: string) {
  return access(path).then(
    () => true,
    () => false,
  )
}
