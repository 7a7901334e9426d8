import { join } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { memoryRoot } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { isTemporaryFile } from '../../shared/node/storage/unfinishedWrites.ts'
import type { RegisterChannel } from '../channels/registerChannel.ts'
import type { CurrentWorkspace } from './CurrentWorkspace.ts'

const lockedCodes = new Set(['EACCES', 'EPERM', 'EROFS'])

export function workspaceGoneError(cause?: unknown) {
  const message =
    'The workspace folder is no longer at its place. Put it back, or open the workspace where it is now.'
  return new ProductError('not-found', message, {}, { cause })
}

/** The failure in the user's words, when the workspace's folder itself is the reason for it. */
export async function explainWorkspaceFailure(workspace: string, failure: unknown) {
  if (!(await pathExists(workspace))) return workspaceGoneError(failure)
  if (!(await pathExists(join(workspace, memoryRoot)))) {
    const message = `The folder “${memoryRoot}” with your memory is missing from the workspace folder. Put it back.`
    return new ProductError('not-found', message, {}, { cause: failure })
  }
  if (!lockedCodes.has(systemErrorCode(failure) ?? '') || !isOfWriting(failure)) return failure
  const message = 'Tavrin may not change the workspace folder. Check who may write to it.'
  return new ProductError('runtime-unavailable', message, {}, { cause: failure })
}

/** What cannot be read is one file. What cannot be written is mostly all of the folder. */
function isOfWriting(failure: unknown) {
  const { path = '', syscall = '' } = Object(failure)
  return isTemporaryFile(path) || ['mkdir', 'rename', 'unlink', 'rmdir'].includes(syscall)
}

/** For channels that work on the open workspace: their failures are explained to the user. */
export function explainingFolderFailures(
  register: RegisterChannel,
  workspace: CurrentWorkspace,
): RegisterChannel {
  return (channel, handler) =>
    register(channel, async (request, sender) => {
      try {
        return await handler(request, sender)
      } catch (error) {
        const { path } = workspace
        throw path === null ? error : await explainWorkspaceFailure(path, error)
      }
    })
}
