import * as z from 'zod'
import { opened, request } from './channel.ts'

export const externalChannels = {
  /** Opens a page of an AI provider. The window names the page, never its address. */
  'external.open': request(
    z.object({
      target: z.enum([
        'anthropic-install',
        'openai-install',
        'connector-setup',
        'openai-connectors',
      ]),
    }),
    opened,
  ),
}
