import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorldFiles } from './worldFiles.ts'

/** What a world says; the rest is as in an ordinary one. */
export type WorldContent = {
  [Name in keyof WorldFiles]?: WorldFiles[Name] extends unknown[]
    ? WorldFiles[Name]
    : Partial<WorldFiles[Name]>
}

export function writeWorld(folder: string, content: WorldContent) {
  for (const [name, part] of Object.entries(content)) {
    writeFileSync(join(folder, `${name}.json`), JSON.stringify(part, null, 2))
  }
}
