/*
 * Starts the workspace shell twice on the same home folder to see what outlives a restart. The
 * first run saves two drafts and leaves one message in the middle of being sent; a file is deleted
 * while nothing runs. The second run reads the drafts back, resolves their attachments, then
 * clears one draft and looks at what remains on disk.
 */
import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { identity, makeHome } from '../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../test/support/startWorkspaceShell.ts'

test('what was not sent comes back after a restart, with the files that are still there', async () => {
  const home = await makeHome()
  const first = await startWorkspaceShell(home)
  const { workspaceId } = await first.request('workspace.create', {
    path: join(home, 'Work'),
    personalization: identity,
  })
  const attach = async (name: string) => {
    // Stands for the user's choice in the file dialog, so it must be set before the request.
    first.user.chosenPath = join(home, name)
    await writeFile(first.user.chosenPath, 'The plan')
    return (await first.request('conversation.context.choose', { kind: 'files' }))[0]!
  }
  const bytes = Buffer.from('89504e470d0a1a0a', 'hex')
  first.user.pastedImages = [{ mediaType: 'image/png', bytes }]
  const paste = () =>
    first.request('conversation.context.register-clipboard-images', { maximumItems: 1 })
  const contexts = [await attach('plan.md'), await attach('gone.md'), ...(await paste())]
  await first.request('conversation.unsent.save', {
    conversationId: null,
    text: 'Compare them',
    contexts,
  })
  await first.request('conversation.unsent.save', {
    conversationId: 'talk',
    text: 'And then',
    contexts: [],
  })
  const sent = { conversationId: 'talk', text: 'First', contexts: [] }
  const { unsentMessages } = first.services.conversations
  // The callback's promise never settles, so the message is still being sent when the shell quits.
  // Awaiting it would hang the test.
  void unsentMessages.send(workspaceId, sent, () => new Promise(() => {}))
  // Nothing is on the disk yet, and the agent hasn't begun to answer.
  await first.quit()
  await rm(join(home, 'gone.md'))

  const { request, services } = await startWorkspaceShell(home)
  const read = (conversationId: string | null) =>
    request('conversation.unsent.read', { conversationId })
  // The workspace opens again by itself after the start, so the reads wait for it.
  await expect.poll(() => request('workspace.current', {})).toBeTruthy()
  // The unfinished message comes first and the later draft follows on a new line.
  expect(await read('talk')).toEqual({ text: 'First\nAnd then', contexts: [] })
  const kept = await read(null)
  // Of the three contexts, gone.md is dropped because its file was deleted; the pasted image never
  // had a file chosen by the user.
  expect(kept).toMatchObject({
    text: 'Compare them',
    contexts: [{ label: 'plan.md' }, { label: 'Pasted image.png' }],
  })
  expect(await services.conversations.attachments.resolve(kept.contexts)).toMatchObject([
    { content: 'The plan' },
    { content: bytes.toString('base64') },
  ])

  // Saving nothing clears this draft alone; the one for the other conversation must stay.
  await request('conversation.unsent.save', { conversationId: null, text: '', contexts: [] })
  expect(await read(null)).toEqual({ text: '', contexts: [] })
  expect((await read('talk')).text).toBe('First\nAnd then')
  const files = await readdir(join(home, 'unsent-messages'), { recursive: true })
  // Nested entries are listed as folder/name, so an empty list means that no subfolder still holds
  // a file.
  expect(files.filter((file) => file.includes('/'))).toEqual([])
  const { items } = await request('runtime.conversations.promptHistory', {})
  // A message whose sending was cut off must not appear among the earlier prompts.
  expect(items).toEqual([])
})
