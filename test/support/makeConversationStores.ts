import { join } from 'node:path'
import { openConversationStores } from '../../src/conversations/store/openConversationStores.ts'
import { makeStandInEncryption } from './makeStandInEncryption.ts'
import { makeTestFolder } from './makeTestFolder.ts'

/** The stores of conversations in a folder of their own; only the key store is a stand-in. */
export async function makeConversationStores() {
  const userData = await makeTestFolder()
  const { encryption, keyStore } = makeStandInEncryption(userData)
  /** The stores as the next start of the application finds them. */
  const reopen = () => openConversationStores(encryption, (name) => join(userData, name))
  return { ...reopen(), userData, keyStore, reopen }
}
