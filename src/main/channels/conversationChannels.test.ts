/*
 * Runs the conversation channels against a whole shell in a temporary home, with requests sent as
 * the window sends them. The tests cover finding and exporting conversations, a locked key store,
 * and a backup restored after its conversations have grown. They share a start that makes a
 * workspace with one conversation, and the build script has to run before them.
 */
import { execFileSync } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { makeConversation, makeExchange } from '../../../test/support/conversations.ts'
import { identity, makeHome } from '../../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../../test/support/startWorkspaceShell.ts'

// A backup takes the state of the routines along, which is kept by a process of its own.
beforeAll(() => void execFileSync(process.execPath, ['scripts/build.js']))

const operationId = '8d9cfa54-3c57-4c4e-9d33-17e9e0b0c0a1'

/**
 * The conversation goes straight into the store, past the channels. It holds two exchanges, which
 * the tests count as 4 messages and 6 events.
 */
async function startWithConversation(home: string) {
  const started = await startWorkspaceShell(home)
  const path = join(home, 'Work')
  const { workspaceId } = await started.request('workspace.create', {
    path,
    personalization: identity,
  })
  const { store } = started.services.conversations
  await store.createRecord(makeConversation(2, { workspaceId }))
  return { ...started, workspaceId, path, store }
}

test('the window finds, arranges and exports conversations', async () => {
  const home = await makeHome()
  const { request, user } = await startWithConversation(home)
  const talk = { conversationId: 'talk' }
  expect(await request('runtime.conversations.sidebar', {})).toMatchObject({ recent: [talk] })
  await request('runtime.conversations.rename', { ...talk, title: 'A plan' })
  await request('runtime.conversations.pin', { ...talk, pinned: true })
  // The text stands in an answer and not in the new title, so the match has to name the message as
  // its field.
  expect(await request('runtime.conversations.list', { text: 'answer 1' })).toMatchObject({
    items: [{ title: 'A plan', searchMatch: { field: 'message' } }],
    total: 1,
  })
  const page = await request('runtime.conversations.read', {
    ...talk,
    page: { direction: 'latest', markRead: true },
  })
  expect(page.events).toHaveLength(6)

  const everything = { operationId, selection: { scope: 'all' as const } }
  // No path has been chosen yet, so the export ends with null, as when the user closes the dialog.
  // It must also leave the way free for the next one.
  expect(await request('runtime.conversations.export', everything)).toBeNull()
  user.chosenPath = join(home, 'Mine.tav-conversations')
  // Both are sent without waiting in between. The first marks the export as running before it
  // waits for anything, so the second meets a conflict, though both carry the same operation id.
  const [exported, second] = await Promise.allSettled([
    request('runtime.conversations.export', everything),
    request('runtime.conversations.export', everything),
  ])
  expect(exported).toMatchObject({ value: { conversationCount: 1, messageCount: 4 } })
  expect(second).toMatchObject({ reason: { message: expect.stringContaining('"conflict"') } })
  expect(await readFile(user.chosenPath, 'utf8')).toContain('A plan')
})

test('without its key the memory works, and conversations say why they do not', async () => {
  const home = await makeHome()
  const first = await startWithConversation(home)
  const { path, keyStore } = first
  await first.quit()
  // Locked between the two starts, so the second shell comes up on a home whose conversations
  // exist but can't be decrypted.
  keyStore.state = 'locked'

  const { request, services } = await startWorkspaceShell(home)
  expect(await request('workspace.current', {})).toMatchObject({ path })
  expect(await request('memory.search', { text: 'Ada' })).toBeInstanceOf(Array)
  // The backup fails along with the others, for it would take the conversations with it.
  for (const asked of [
    request('runtime.conversations.list', {}),
    request('runtime.conversations.promptHistory', {}),
    request('backup.create', { operationId, destination: join(home, 'Backup') }),
  ]) {
    await expect(asked).rejects.toThrow(/OS-backed encryption is not available/)
  }
  // No restart here: the same shell has to find the conversation once the key store opens.
  keyStore.state = 'open'
  expect(await request('runtime.conversations.list', {})).toMatchObject({ total: 1 })
  expect(await services.conversations.store.load(first.workspaceId, 'talk')).toBeTruthy()
})

test('a full backup comes back where its conversations have gone on', async () => {
  const home = await makeHome()
  const { request, store, workspaceId } = await startWithConversation(home)
  const [backup, restored] = [join(home, 'Backup'), join(home, 'Restored')]
  const manifest = await request('backup.create', { operationId, destination: backup })
  expect(manifest).toMatchObject({ conversationCount: 1, conversationsIncluded: true })
  // Appended after the backup was made, so the backup has 4 messages while the store has 6. The 6
  // expected after restoring show that the newer exchange wasn't overwritten by the older copy.
  await store.appendEvents(workspaceId, 'talk', makeExchange(2))
  await request('backup.restore', { operationId, source: backup, destination: restored })
  expect(await request('workspace.current', {})).toMatchObject({ path: restored })
  expect(await request('runtime.conversations.list', {})).toMatchObject({
    items: [{ messageCount: 6 }],
  })
})
