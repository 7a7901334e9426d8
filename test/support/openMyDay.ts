import type { Page } from 'playwright-core'

/** Ends the set-up. What has changed a moment before is shown first, and the user presses again. */
export async function openMyDay(page: Page) {
  const dialog = page.getByRole('dialog')
  do {
    const pressed = dialog.getByRole('button', { name: 'Open my day' }).click({ timeout: 1000 })
    await pressed.catch(() => {})
    await dialog.waitFor({ state: 'hidden', timeout: 3000 }).catch(() => {})
  } while (await dialog.isVisible())
}
