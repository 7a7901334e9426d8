import { rename } from 'node:fs/promises'

/** Moves a finished temporary file over its target in one step. */
export interface FileReplacer {
  replace(temporary: string, target: string): Promise<void>
}

let replacer: FileReplacer = { replace: rename }

/** Puts another way of replacing files in place for the whole process. */
export function setFileReplacer(next: FileReplacer) {
  replacer = next
}

export function replaceFile(temporary: string, target: string) {
  return replacer.replace(temporary, target)
}
