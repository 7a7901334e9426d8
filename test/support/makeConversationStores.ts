import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { openConversationStores } from '../../src/conversations/store/openConversationStores.ts'
import { makeStandInEncryption } from './makeStandInEncryption.ts'

/** The stores of conversations in a folder of their own; only the key store is a stand-in. */
export async function makeConversationStores() {
  const userData = await mkdtemp(join(tmpdir(), 'conversations-'))
  onTestFinished(() => rm(userData, { recursive: true, force: true }))
  const { encryption, keyStore } = makeStandInEncryption(userData)
  /** The stores as the next start of the application finds them. */
  const reopen = () => openConversationStores(encryption, (name) => join(userData, name))
  return { ...reopen(), userData, keyStore, reopen }
}
