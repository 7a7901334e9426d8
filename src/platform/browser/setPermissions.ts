import type { PermissionRequest } from '../Desktop.ts'
import type { ProtocolSession } from './BrowserPipe.ts'
import { pageOrigin } from './browserSwitches.ts'

/** Grants the page these media and refuses everything else, without a question to the user. */
export async function setPermissions(
  browser: ProtocolSession,
  mediaTypes: PermissionRequest['mediaTypes'],
) {
  await browser.send('Browser.grantPermissions', {
    origin: pageOrigin,
    permissions: [
      'clipboardSanitizedWrite',
      'idleDetection',
      ...mediaTypes.map((type) => `${type}Capture` as const),
    ],
  })
}
