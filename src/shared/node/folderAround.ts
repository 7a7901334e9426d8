import { dirname, sep } from 'node:path'

/** The folder around a file, so written that it is told from one that the user has chosen itself. */
export function folderAround(file: string) {
  return `${dirname(file)}${sep}.`
}

export function isFolderAround(folder: string) {
  return folder.endsWith(`${sep}.`)
}
