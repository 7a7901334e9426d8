/*
 * Attaches files of many kinds, a folder and a pasted picture to a message and looks at what the
 * agent was really asked. The same steps run for both agents, which differ in how a PDF reaches
 * them. Items are chosen first and handed to `send` later, so the test also changes a file in
 * between, sends unreadable documents and sends the same items twice. Refused messages come before
 * the successful one, because a successful one uses the items up.
 */
import { execFileSync } from 'node:child_process'
import { rename, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { makeOfficeFile } from './documents/makeOfficeFile.ts'
import { makeEndlessPdf, makePdf } from './documents/makePdf.ts'
import { startTalking } from './support/startTalking.ts'

const png = Buffer.from('89504e470d0a1a0a00', 'hex')

test.each([
  // Claude takes a PDF as it is and reads other files itself; ChatGPT gets each page as a picture.
  { agent: 'claude', providerId: 'anthropic', pictures: 3 },
  { agent: 'codex', providerId: 'openai', pictures: 4 },
] as const)('what the user attaches reaches $agent', async ({ agent, providerId, pictures }) => {
  execFileSync(process.execPath, ['scripts/build.js'])
  const agents = await startAgents()
  const { home, request, user, send, endOf } = await startTalking(agents, providerId)
  // `user.chosenPath` is what the user picks in the next file dialog, so it has to be set before
  // the request. The answer is a list, and one chosen file makes its first item.
  const attach = async (name: string, content: string | Buffer) => {
    user.chosenPath = join(home, name)
    await writeFile(user.chosenPath, content)
    return (await request('conversation.context.choose', { kind: 'files' }))[0]!
  }
  const letter = '<w:p><w:r><w:t>Dear board</w:t></w:r></w:p>'
  const cells = '<row><c r="A1"><v>42</v></c></row>'
  user.pastedImages = [{ mediaType: 'image/png', bytes: png }]
  // The calls share one `user.chosenPath`. The awaits inside the list keep them one after another;
  // started together, they would overwrite each other's choice.
  const contexts = [
    await attach('plan.md', 'The plan'),
    await attach('letter.docx', await makeOfficeFile({ 'word/document.xml': letter })),
    await attach('sums.xlsx', await makeOfficeFile({ 'xl/worksheets/sheet1.xml': cells })),
    await attach('old.rtf', '{\\rtf1 Old words}'),
    await attach('mail.eml', 'Subject: Lunch\n\nAt noon?'),
    await attach('two.pdf', makePdf(['One', 'Two'])),
    await attach('logo.png', png),
    ...(await request('conversation.context.register-clipboard-images', { maximumItems: 1 })),
  ]
  user.chosenPath = join(home, 'Work')
  contexts.push(...(await request('conversation.context.choose', { kind: 'folder' })))

  // After the choice another thing lies under the same name: a link to the renamed file. The
  // message must be refused although the path can still be read.
  const moved = await attach('moved.txt', 'Moved')
  await rename(join(home, 'moved.txt'), join(home, 'secret.txt'))
  await symlink(join(home, 'secret.txt'), join(home, 'moved.txt'))
  await expect(send('Read', { contexts: [...contexts, moved] })).rejects.toThrow(
    'moved.txt is no longer available.',
  )
  // Two thousand nested paragraphs, none of them closed. The other items go along again, which
  // also shows that a refused message leaves them usable.
  const deep = await attach(
    'deep.docx',
    await makeOfficeFile({ 'word/document.xml': '<p>'.repeat(2000) }),
  )
  await expect(send('Read', { contexts: [...contexts, deep] })).rejects.toThrow(
    'safe inspection limit',
  )
  // Tried only where pages are turned into pictures, since the other agent gets the PDF unopened.
  if (agent === 'codex') {
    const endless = await attach('endless.pdf', makeEndlessPdf())
    await expect(send('Read', { contexts: [endless] })).rejects.toThrow(
      'endless.pdf could not be read. It may be damaged, or too large.',
    )
  }

  const { runId } = await send('Read', { contexts })
  expect(await endOf(runId)).toMatchObject({ type: 'completed' })
  // The last question of the last start is the message just sent.
  const asked = agents
    .starts(agent)
    .flatMap((start) => start.asked)
    .at(-1)!
  // The logo and the pasted picture make two for either agent. The PDF adds one as a whole file,
  // giving 3, or one for each of its two pages, giving 4.
  expect(asked.attachments).toBe(pictures)
  // One piece of text for each readable file: the cell `A1` with the value 42 has to arrive as
  // "A1: 42". The folder is recognised by its name.
  for (const text of [
    'The plan',
    'Dear board',
    'A1: 42',
    'Old words',
    'At noon?',
    'Files from folder: Work',
  ]) {
    expect(asked.prompt).toContain(text)
  }
  // The message that went through has consumed its items.
  await expect(send('Again', { contexts })).rejects.toThrow('One of the attached items expired.')
})
