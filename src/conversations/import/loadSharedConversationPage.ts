/*
 * Opens a shared conversation link in a page of its own and polls that page until the number of
 * its messages stops changing, then hands back the checked reading. The exported loader owns the
 * page: it opens it, says where it may go, gives unknown failures a wording for the user and
 * closes it whatever happens. The polling helper runs the source text of readSharedPage there
 * again and again, and takes a reading only once the schema accepts it.
 */
import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import type { DesktopForeignPages, ForeignPage } from '../../platform/Desktop.ts'
import { asMap } from '../../shared/asMap.ts'
import { maximumMessageLength } from '../../shared/conversations/importProtocol.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { countSchema, utcDateTimeSchema } from '../../shared/records/scalars.ts'
import { trimmedText } from '../../shared/records/trimmedText.ts'
import { readSharedPage } from './readSharedPage.ts'

/**
 * A foreign page supplies this, so nothing of it is used before the parse. At least one message is
 * required, which makes the bare `{ terminal }` of a page without messages fail here and keeps the
 * polling going.
 */
const sharedConversationPageSchema = z.object({
  loadedAt: utcDateTimeSchema,
  partial: z.boolean(),
  ignoredRecordCount: countSchema,
  malformedRecordCount: countSchema,
  messages: z
    .array(
      z.object({
        role: z.enum(['user', 'assistant']),
        occurredAt: utcDateTimeSchema.nullable(),
        text: trimmedText(maximumMessageLength),
        attachmentLabels: z.array(trimmedText(240)).max(10),
      }),
    )
    .min(1)
    .max(10_000),
})
export type SharedConversationPage = z.infer<typeof sharedConversationPageSchema>

const patienceMs = 30_000
const pauseMs = 350
/** How often the page must show as many messages as before, until it counts as complete. */
const stableReadings = 2

// The site shows other browsers than these a page without the conversation.
const userAgent =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36'

/** Opens a shared conversation where nobody sees it, and reads it once it has come completely. */
export async function loadSharedConversationPage(
  pages: DesktopForeignPages,
  link: string,
): Promise<SharedConversationPage> {
  const { origin, pathname } = new URL(link)
  // The login path passes as well, because the polling recognises a conversation that is not
  // public by the page ending up there.
  const mayGoTo = (address: string) => {
    const url = new URL(address)
    return url.origin === origin && (url.pathname === pathname || url.pathname === '/login')
  }
  let page: ForeignPage | undefined
  try {
    page = await pages.open(link, { width: 900, height: 700, userAgent, mayGoTo })
    return await pollSharedConversation(page)
  } catch (cause) {
    if (cause instanceof ProductError) throw cause
    throw new ProductError(
      'runtime-unavailable',
      'The shared Claude conversation could not be opened. Check the link and network connection, then try again.',
      {},
      { cause },
    )
  } finally {
    // The page is undefined when opening it has failed.
    await page?.close()
  }
}

async function pollSharedConversation(page: ForeignPage) {
  const giveUpAt = Date.now() + patienceMs
  let messageCount = 0
  let sameReadings = 0
  while (Date.now() < giveUpAt) {
    if (page.isClosed()) {
      throw new ProductError('cancelled', 'Shared conversation inspection was cancelled')
    }
    // A run that fails counts as a reading that shows nothing, so the next round simply tries
    // again.
    const shown = await page.run(`(${readSharedPage})()`).catch(() => undefined)
    const { data } = sharedConversationPageSchema.safeParse(shown)
    // A refusal counts only while there is no valid reading.
    const isRefused = new URL(page.url).pathname === '/login' || asMap(shown)?.terminal === true
    if (!data && isRefused) {
      throw new ProductError(
        'not-found',
        'This Claude conversation is not publicly accessible. Confirm the link opens while signed out; organization-only and unshared chats cannot be imported.',
      )
    }
    if (data) {
      // Message counts of 3, 5, 5, 5 give 0, 0, 1, 2 same readings, so the fourth reading is
      // returned. A reading that the schema rejects leaves both numbers as they are.
      sameReadings = data.messages.length === messageCount ? sameReadings + 1 : 0
      messageCount = data.messages.length
      if (sameReadings === stableReadings) return data
    }
    await wait(pauseMs)
  }
  throw new ProductError(
    'runtime-unavailable',
    'Claude did not make the shared conversation available within 30 seconds. Check the link and try again.',
  )
}
