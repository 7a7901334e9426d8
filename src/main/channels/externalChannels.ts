/*
 * Opens one of a fixed set of web pages. The request carries only a key of the table, such as
 * `openai-install`; the address is looked up here and does not come from the window.
 */
import type { DesktopOpener } from '../../platform/Desktop.ts'
import type { RegisterChannel } from './registerChannel.ts'

const providerPages = {
  'anthropic-install': 'https://claude.ai/download',
  'openai-install': 'https://developers.openai.com/codex/cli',
  'openai-connectors': 'https://chatgpt.com/#settings/Connectors',
  'connector-setup': 'https://claude.ai/settings/connectors',
}

export function registerExternalChannels(
  register: RegisterChannel,
  { opener }: { opener: Pick<DesktopOpener, 'openLink'> },
) {
  register('external.open', async ({ target }) => {
    await opener.openLink(providerPages[target])
    return { opened: true }
  })
}
