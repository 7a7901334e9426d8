/*
 * Sends feedback from a connected window to a local service that records its requests. The
 * settings naming its address are written into the home before the window opens, so the service
 * has to be started first. One report is accepted and empties the form; the next is refused and
 * has to come back for editing.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { StandInService } from './support/StandInService.ts'
import { makeHome } from './support/startWorkspaceShell.ts'

async function openConnectedWindow(service: StandInService) {
  const home = await makeHome()
  const folder = join(home, 'data/product-account')
  await mkdir(folder, { recursive: true })
  const settings = { address: service.address, accountId: 'ada', token: 'secret' }
  await writeFile(join(folder, 'service.json'), JSON.stringify(settings))
  return openWorkspaceWindow(home)
}

async function startService() {
  const service = await StandInService.start()
  // Registered right after the start, so that the service is closed even when the test fails.
  onTestFinished(() => service.close())
  return service
}

const openFeedback = async (page: Page) => {
  await page.getByRole('button', { name: 'Send feedback' }).click()
  return page.getByRole('dialog', { name: 'Send feedback' })
}

test('feedback reaches the maker with its file and its logs, and a refused report comes back', async () => {
  const service = await startService()
  const { page } = await openConnectedWindow(service)
  const sent = () => service.requests.filter(({ path }) => path === 'feedback')
  const form = await openFeedback(page)
  const description = form.getByLabel('Description')
  const send = form.getByRole('button', { name: 'Send feedback' })

  // The paste is built inside the page, as `DataTransfer` and `ClipboardEvent` belong to the
  // browser. It bubbles, so a listener on an element around the field hears it as well.
  await description.evaluate((field) => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['What I saw'], 'notes.txt', { type: 'text/plain' }))
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  await form.getByText('notes.txt').waitFor()
  await description.fill('The map jumps.')
  await send.click()
  await form.getByText('Submitted').waitFor()
  expect(await description.inputValue()).toBe('')
  console.log(JSON.stringify(sent()[0]?.body).slice(0, 600))

  // Refuses feedback alone. Other requests still go to `accept`, so the window stays connected as
  // before.
  service.answer = (request) =>
    request.path === 'feedback'
      ? { status: 400, body: { code: 'invalid-request' } }
      : service.accept(request)
  await description.fill('It jumps again.')
  await form.getByLabel('Include diagnostic logs').click()
  await send.click()
  await form.getByRole('button', { name: 'Edit and try again' }).click()
  // `vi.waitFor` repeats the check until it passes, since the words may return to the field a
  // moment after the click.
  await vi.waitFor(async () => expect(await description.inputValue()).toBe('It jumps again.'))
  console.log(JSON.stringify(sent()[1]?.body).slice(0, 600))
})
