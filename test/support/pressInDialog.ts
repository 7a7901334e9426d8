/*
 * Finds an element by role and name in the accessibility tree and clicks it with the page's mouse.
 * It polls until the element exists and two looks in a row give the same box.
 */
import type { Page } from 'playwright-core'
import { vi } from 'vitest'

/** The page can't look into the application's own dialogs, so this finds its way as a reader does. */
export async function pressInDialog(page: Page, role: string, accessibleName: string) {
  const browser = await page.context().newCDPSession(page)
  const { root } = await browser.send('DOM.getDocument')
  const { backendNodeId } = root
  let lastPlace: number[] = []
  const [left = 0, top = 0] = await vi.waitFor(async () => {
    const asked = { backendNodeId, role, accessibleName }
    const { nodes } = await browser.send('Accessibility.queryAXTree', asked)
    const backendDOMNodeId = nodes.at(-1)?.backendDOMNodeId
    if (!backendDOMNodeId) throw new Error(`No ${role} "${accessibleName}" yet`)
    const { model } = await browser.send('DOM.getBoxModel', { backendNodeId: backendDOMNodeId })
    // The first look never counts as still, for it is compared with an empty list.
    const isStill = `${model.border}` === `${lastPlace}`
    lastPlace = model.border
    if (!isStill) throw new Error(`The ${role} "${accessibleName}" still moves`)
    return lastPlace
  })
  // The border's points start at its top left corner, so this hits 12 pixels inside it.
  await page.mouse.click(left + 12, top + 12)
  await browser.detach()
}
