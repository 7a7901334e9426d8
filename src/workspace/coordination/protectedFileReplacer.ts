import { rename } from 'node:fs/promises'
import type { FileReplacer } from '../../shared/node/storage/fileReplacer.ts'

const protectedFile = /[/\\]\.tav[/\\](?:identities\.json|policy\.json|setup[/\\].+)$/

/** Leaves the files of a workspace that the system protects to the one program that may replace them. */
export function protectedFileReplacer(packagedProgram: FileReplacer): FileReplacer {
  return {
    replace: (temporary, target) =>
      protectedFile.test(target)
        ? packagedProgram.replace(temporary, target)
        : rename(temporary, target),
  }
}
