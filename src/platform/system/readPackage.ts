import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** The application's folder, found from a program in it, and what its package file says. */
export function readPackage(program: string) {
  let folder = dirname(program)
  while (!existsSync(join(folder, 'package.json'))) {
    if (folder === dirname(folder)) throw new Error(`${program} belongs to no application folder.`)
    folder = dirname(folder)
  }
  // The installer's build adds `packaged` to its copy of the package file.
  const { version, packaged } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  return { folder, version: version as string, isPackaged: packaged === true }
}
