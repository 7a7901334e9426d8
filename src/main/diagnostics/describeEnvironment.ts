import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync } from 'node:fs'
import { release } from 'node:os'
import { fileURLToPath } from 'node:url'
import type { DesktopApplication } from '../../platform/Desktop.ts'
import type { DiagnosticEnvironment } from '../../shared/records/diagnostics.ts'

/** What the log says of the computer: versions, and nothing that tells one computer from another. */
export function describeEnvironment(application: DesktopApplication): DiagnosticEnvironment {
  const { platform, arch } = process
  return {
    appVersion: application.version,
    buildId: digestOfProgram(),
    platform: platform === 'win32' || platform === 'darwin' ? platform : 'linux',
    architecture: arch === 'arm64' || arch === 'ia32' ? arch : 'x64',
    shell: application.shellVersion,
    shellRuntime: application.runtimeVersion,
    packaged: application.isPackaged,
    osVersion: /^[\d.]+/.exec(release())?.[0],
  }
}

let knownDigest: string | undefined

/** This module lies in the bundle of the main process, which the digest therefore identifies. */
function digestOfProgram() {
  try {
    // Once, since the file is large and every opening of a workspace asks.
    knownDigest ??= digestOfFile(fileURLToPath(import.meta.url))
    return knownDigest
  } catch {
    return 'unavailable'
  }
}

/** In pieces, since the C library would keep the memory of a large buffer for as long as this runs. */
function digestOfFile(path: string) {
  const file = openSync(path, 'r')
  try {
    const hash = createHash('sha256')
    const piece = Buffer.allocUnsafe(64 * 1024)
    for (;;) {
      const length = readSync(file, piece, 0, piece.length, null)
      if (!length) return hash.digest('hex')
      hash.update(piece.subarray(0, length))
    }
  } finally {
    closeSync(file)
  }
}
