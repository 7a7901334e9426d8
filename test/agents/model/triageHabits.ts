/*
 * Answers two kinds of prompt about mail: one judges a list of threads and returns JSON as text,
 * the other writes a plain reply to a single thread. Both take their threads from the JSON at the
 * end of the prompt.
 */
import type { Model, Rule } from './Model.ts'

/** How a model judges mail and answers it. It has no tools for that, whatever the mail says. */
export const triageHabits: Rule[] = [
  { when: 'Choose which of the threads below deserve', does: judgeThreads },
  { when: /^Mail, quoted .*\nWrite a useful, natural reply/, does: writeReply },
]

interface Thread {
  threadId: string
  subject: string
  messages: { from: { address: string; name: string }; text: string; incoming: boolean }[]
}

/** Whoever asks the user something wants an answer; newsletters want none. */
export function judgeThreads({ prompt }: Pick<Model, 'prompt'>) {
  const threads = evidence<Thread[]>(prompt, 'THREADS (evidence):\n')
  const items = threads.map(({ threadId, subject, messages }, rank) => {
    const { from, text, incoming } = messages.at(-1)!
    const isAsked = incoming && text.includes('?')
    // Matches the start of the address, such as "news@", "noreply@" or "no-reply@". This goes
    // before a question, so a newsletter that asks something still isn't surfaced.
    const isNews = /^(news|no-?reply)/.test(from.address)
    const person = from.name || from.address
    return {
      threadId,
      rank,
      disposition: isNews ? 'not-surfaced' : isAsked ? 'needs-attention' : 'worth-knowing',
      reason: isAsked
        ? `${person} waits for an answer about ${subject}.`
        : `${person} writes about ${subject}.`,
    }
  })
  return JSON.stringify({ items })
}

function writeReply({ prompt }: Model) {
  const { subject, messages } = evidence<Thread>(prompt, 'THREAD (evidence):\n')
  // The reply greets whoever wrote last to the user, even if the user has written since.
  const { from } = messages.findLast(({ incoming }) => incoming) ?? messages.at(-1)!
  const [name = ''] = from.name.split(' ')
  return `Hello ${name},\n\nthank you for your mail about ${subject}. I will come back to you soon.\n\nAnna`
}

/** It ends the prompt. */
function evidence<Value>(prompt: string, heading: string): Value {
  // Everything after the heading has to be JSON. The heading ends in a real line break, which JSON
  // strings can only hold escaped, so a mail that quotes it doesn't shift the start.
  return JSON.parse(prompt.slice(prompt.lastIndexOf(heading) + heading.length))
}
