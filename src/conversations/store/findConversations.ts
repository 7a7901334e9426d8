/*
 * Cleans up and lists a folder in one pass: a backup whose conversation is gone takes its place
 * again, and other leftovers are deleted. A failure is recorded, and the pass goes on with the
 * next name.
 */
import { readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ifPresent } from '../../shared/errors/ifPresent.ts'

export const conversationEnding = '.conversation'
const leftover = /^(.+\.conversation)\.(replace|backup)-[^.]+$/

/** The names of a workspace's conversation folders, once what a crash left half done has an end. */
export async function findConversations(folder: string) {
  const names = new Set((await ifPresent(readdir(folder))) ?? [])
  for (const name of [...names]) {
    const [, conversation, kind] = leftover.exec(name) ?? []
    if (!conversation) continue
    try {
      if (kind === 'backup' && !names.has(conversation)) {
        await rename(join(folder, name), join(folder, conversation))
        // If a second backup of the same conversation follows, it now counts as superfluous and is
        // deleted.
        names.add(conversation)
      } else {
        await rm(join(folder, name), { recursive: true })
      }
    } catch (error) {
      recordStorageFailure(error)
    }
  }
  return [...names].filter((name) => name.endsWith(conversationEnding))
}
