import { readFileSync } from 'node:fs'
import { release } from 'node:os'
import { fileURLToPath } from 'node:url'
import type { DesktopApplication } from '../../platform/Desktop.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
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
    knownDigest ??= sha256Hex(readFileSync(fileURLToPath(import.meta.url)))
    return knownDigest
  } catch {
    return 'unavailable'
  }
}
