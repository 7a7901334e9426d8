/*
 * Checks the preview that opens beside a conversation, with a long PDF, a scanned one and a memory
 * document in turn. `showFile` puts a file and the record of its showing into the workspace,
 * `makeShowing` wraps the reference in a run, and `AnsweredConversations` serves that run to the
 * window. It is a single long test: the report is closed first, and the later runs then have to
 * open the preview again. New runs reach the window by a reload or a focus event.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { productFolder } from '../src/shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import type { ArtifactReference } from '../src/shared/records/runs.ts'
import { makePdf, makeScannedPdf } from './documents/makePdf.ts'
import { AnsweredConversations } from './support/AnsweredConversations.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { makeRun } from './support/conversations.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

/**
 * The run id is part of both texts, so the reply can be awaited by name: `the scan` gives "Here is
 * the scan."
 */
const makeShowing = (runId: string, artifact: ArtifactReference) =>
  makeRun(runId, [
    { type: 'user', text: `Show me ${runId}.` },
    { type: 'artifact', artifact },
    { type: 'assistant', text: `Here is ${runId}.`, partial: false },
    { type: 'completed', sessionId: null },
  ])

/** Puts a file into the workspace as one that a conversation has shown. */
async function showFile(workspace: string, name: string, bytes: Buffer) {
  const folder = join(workspace, productFolder, 'conversation-deliverables')
  // The id comes from the name and the revision from the bytes. The same name with other bytes
  // would keep its id and get a second record beside the first.
  const [artifactId, revision] = [sha256Hex(name), sha256Hex(bytes)]
  const reference = {
    artifactKind: 'file' as const,
    artifactId,
    revision,
    operation: 'shown' as const,
    displayName: name,
    relativePath: name,
    mediaType: 'application/pdf',
  }
  // With `recursive` the call also succeeds where the folder exists already, as it does for the
  // second file.
  await mkdir(folder, { recursive: true })
  await writeFile(join(workspace, name), bytes)
  const record = { reference, source: name, internal: true }
  // The record is named after id and revision, while the file itself lies at the top of the
  // workspace, where `source` and `relativePath` point.
  await writeFile(join(folder, `${artifactId}-${revision}.json`), JSON.stringify(record))
  return reference
}

test('documents open beside the conversation, and once closed only for something new', async () => {
  const conversations = new AnsweredConversations()
  const table = new AnswerTable(conversations.answers)
  const { page, path, invoke, reload } = await openWorkspaceWindow(await makeHome(), { table })
  const sheets = Array.from({ length: 3000 }, (_, index) => `Sheet ${index + 1} of the report`)
  const report = await showFile(path, 'Report.pdf', makePdf(sheets))
  const scan = await showFile(path, 'Scan.pdf', makeScannedPdf())
  const note = { kind: 'note' as const, title: 'Quay', markdown: 'Leased.', frontmatter: {} }
  const { documentId } = await invoke('memory.create', note)
  // Reading the note gives the revision and the path that the reference to it needs further down.
  const memory = await invoke('memory.read', { documentId })
  conversations.add('Harbor', [makeShowing('the report', report)])
  await reload()

  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const preview = (name: string) => page.getByRole('region', { name: `Preview of ${name}` })
  const sheet = (name: string) => page.getByRole('img', { name })
  const open = () => page.getByRole('button', { name: 'Read Harbor' }).click()
  const leave = () => page.getByRole('button', { name: 'New conversation' }).click()

  await open()
  await sheet('Page 1 of 3000').waitFor()
  // Jumps close to the end of the 3000 pages, so that a single "Next page" reaches the last one
  // and the button has to report that it leads no further.
  await page.getByLabel('Page number').fill('2999')
  await page.keyboard.press('Enter')
  await sheet('Page 2999 of 3000').waitFor()
  await button('Next page').press('Enter')
  await sheet('Page 3000 of 3000').waitFor()
  // `aria-disabled` leaves a button focusable, unlike `disabled`, so the keyboard focus isn't lost
  // on reaching the last page.
  expect(await button('Next page').getAttribute('aria-disabled')).toBe('true')
  const edge = page.getByRole('separator', { name: 'Resize document preview' })
  const before = (await sheet('Page 3000').boundingBox())!.width
  await edge.press('ArrowRight')
  // Moving the edge to the right has to make the page image narrower. The width is polled, as the
  // new layout may come after the key press has returned.
  await expect
    .poll(async () => (await sheet('Page 3000').boundingBox())!.width)
    .toBeLessThan(before)
  expect(await findAccessProblems(page)).toEqual([])

  // What was closed stays closed, also after a restart of the window.
  await button('Close document preview').click()
  await leave()
  await open()
  await page.getByText('Here is the report.').waitFor()
  await reload()
  await open()
  await page.getByText('Here is the report.').waitFor()
  // The reply is awaited before counting, because `count()` doesn't wait and would also find
  // nothing in a conversation that hasn't loaded.
  expect(await preview('Report.pdf').count()).toBe(0)

  conversations.append('Harbor', makeShowing('the scan', scan))
  // The run was merely added to the answers. The focus event stands for a user who comes back to
  // the window, upon which the new document has to show.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await sheet('Page 1 of 1').waitFor()
  // Reads one pixel in the middle of the canvas as red, green, blue and alpha. Opaque black is
  // `[0, 0, 0, 255]`, whereas a canvas that was never painted gives `[0, 0, 0, 0]`, so the alpha
  // value proves that the scan was drawn.
  const ink = await sheet('Page 1 of 1').evaluate((element) => {
    const canvas = element as HTMLCanvasElement
    const middle = [canvas.width / 2, canvas.height / 2] as const
    return [...canvas.getContext('2d')!.getImageData(...middle, 1, 1).data]
  })
  expect(ink).toEqual([0, 0, 0, 255])

  const { revision } = memory
  const facts = { title: 'Quay', displayName: 'Quay', relativePath: memory.path }
  const shown = { artifactKind: 'memory' as const, operation: 'shown' as const }
  // The reference is tied to the revision read before the file is rewritten below. The preview
  // then has to follow the new text and also say that it differs from what the conversation
  // showed.
  const reference = { ...shown, documentId, revision, ...facts }
  conversations.append('Harbor', makeShowing('the memory', reference))
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await preview('Quay').getByText('Leased.').waitFor()
  await writeFile(join(path, 'vault', memory.path), '# Quay\n\nSold in May.\n')
  await preview('Quay').getByText('Sold in May.').waitFor()
  await preview('Quay').getByText('Updated since this conversation').waitFor()
})
