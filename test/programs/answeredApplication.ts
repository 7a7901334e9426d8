/*
 * Wraps the application's request channels so that a request first goes to the parent process as a
 * numbered question and waits for the reply with that number. The reply decides what the page
 * gets: a ready value, an error, or the answer of the application's own handler. A message from
 * the parent without an `id` is an announcement and goes straight to the first window.
 */
import { startApplication } from '../../src/main/start/startApplication.ts'
import { createDesktop } from '../../src/platform/createDesktop.ts'
import type { ChannelHandler } from '../../src/platform/Desktop.ts'
import { WindowGoneError } from '../../src/platform/WindowGoneError.ts'
import type { Announcement, Question, Reply } from '../support/AnswerTable.ts'
import { trialEncryption } from '../support/trialEncryption.ts'

// The whole application, but the test's table answers the page first.
const desktop = createDesktop()
const { channels, windows } = desktop
const waiting = new Map<number, (reply: Reply) => void>()
let lastId = 0

process.on('message', (message: Reply | Announcement) => {
  if ('id' in message) {
    waiting.get(message.id)?.(message)
    waiting.delete(message.id)
  } else tellPage(message)
})

const handle = (channel: string, handler: ChannelHandler) =>
  channels.handle(channel, async (sender, request, carrier) => {
    const reply = await new Promise<Reply>((resolve) => {
      // The number rises with each question, so replies may come back in any order.
      const question = { id: ++lastId, channel, request } as Question
      waiting.set(question.id, resolve)
      process.send!(question)
    })
    if ('unanswered' in reply) return handler(sender, request, carrier)
    if ('failure' in reply) throw new Error(reply.failure)
    return reply.value
  })

function tellPage({ channel, payload }: Announcement) {
  try {
    windows.all()[0]?.send(channel, payload)
  } catch (error) {
    // A window that closed in the meantime is no failure here; other errors still surface.
    if (!(error instanceof WindowGoneError)) throw error
  }
}

const encryption = process.env.TAVRIN_TRIAL_KEY
  ? trialEncryption(desktop.application.folders.userData)
  : desktop.encryption

startApplication({ ...desktop, encryption, channels: { handle } })
