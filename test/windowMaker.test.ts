import { randomUUID } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { refusal, StandInMaker } from './support/StandInMaker.ts'

async function openConnectedWindow(service: StandInMaker) {
  const home = await makeHome()
  const folder = join(home, 'data/product-account')
  await mkdir(folder, { recursive: true })
  const settings = { address: service.address, accountId: 'ada', token: 'secret' }
  await writeFile(join(folder, 'service.json'), JSON.stringify(settings))
  return openWorkspaceWindow(home)
}

/**
 * The closing is registered with the running test, so it also happens when that test fails. This
 * can therefore be called only from within a test.
 */
async function startService() {
  const service = await StandInMaker.start()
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
  const form = await openFeedback(page)
  const description = form.getByLabel('Description')
  const send = form.getByRole('button', { name: 'Send feedback' })

  // A paste with a file can't be typed, so the event is built inside the page. It bubbles, so a
  // listener on an element around the field hears it too.
  await description.evaluate((field) => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['What I saw'], 'notes.txt', { type: 'text/plain' }))
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  await form.getByText('notes.txt').waitFor()
  await description.fill('The map jumps.')
  await send.click()
  await form.getByText('Submitted').waitFor()
  // If no request came, the report is undefined and the check below fails, instead of the
  // destructuring.
  const [{ body: report } = {}] = service.takeRequests('feedback')
  expect(report).toMatchObject({
    description: 'The map jumps.',
    diagnostic: { sha256: expect.any(String) },
    attachments: [{ name: 'notes.txt', base64: btoa('What I saw') }],
  })

  // Only reports are refused. Everything else is still accepted, so the rest of the connection
  // works on.
  service.answer = (request) =>
    request.path === 'feedback' ? refusal(400, 'invalid-request') : service.accept(request)
  await description.fill('It jumps again.')
  // The first report carried its logs without this box being touched, so it starts out ticked and
  // the click clears it.
  await form.getByLabel('Include diagnostic logs').click()
  await send.click()
  await form.getByRole('button', { name: 'Edit and try again' }).click()
  await vi.waitFor(async () => expect(await description.inputValue()).toBe('It jumps again.'))
  // This reads the first entry again, so it relies on the earlier report having been taken out by
  // the first call.
  const [{ body: refused } = {}] = service.takeRequests('feedback')
  expect(refused).not.toHaveProperty('diagnostic')
})

test('an announcement counts as unread until the user has read it', async () => {
  const service = await startService()
  service.announcements = [
    {
      id: randomUUID(),
      title: 'A new version is ready',
      body: 'It draws the map faster.',
      importance: 'normal',
      startsAt: '2026-01-01T00:00:00.000Z',
      expiresAt: '2100-01-01T00:00:00.000Z',
      action: null,
      read: false,
      dismissed: false,
    },
  ]
  const { page } = await openConnectedWindow(service)
  await page.getByRole('button', { name: 'Announcements, 1 unread' }).click()
  await page.getByRole('button', { name: 'Mark as read' }).click()
  await page.keyboard.press('Escape')
  // The exact name has no count behind it, so this waits until nothing is unread.
  await page.getByRole('button', { name: 'Announcements', exact: true }).waitFor()
})

test('without the maker’s service a report is kept, and the window says that it goes nowhere', async () => {
  const { page } = await openWorkspaceWindow(await makeHome())
  const form = await openFeedback(page)
  await form.getByText('a report cannot be sent').waitFor()
  await form.getByLabel('Description').fill('Kept for later')
  await form.getByRole('button', { name: 'Send feedback' }).click()
  await form.getByText('Not sent: this copy of Tavrin is not connected').waitFor()
  await page.keyboard.press('Escape')
  // The report couldn't be sent, so the form has to come back with the text still in it.
  const reopened = await openFeedback(page)
  await vi.waitFor(async () =>
    expect(await reopened.getByLabel('Description').inputValue()).toBe('Kept for later'),
  )
})
