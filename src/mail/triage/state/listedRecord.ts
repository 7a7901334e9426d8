import type { EmailTriageRecord } from '../../../shared/records/emailTriage.ts'

/** A thread for lists: of its messages only the newest incoming one, else the newest, without text. */
export function listedRecord(record: EmailTriageRecord): EmailTriageRecord {
  const { thread } = record
  const { messages } = thread
  const { markdown: _, ...shown } =
    messages.findLast(({ incoming }) => incoming) ?? messages.at(-1)!
  return {
    ...record,
    readMessageIds: [],
    thread: {
      ...thread,
      messages: [{ ...shown, text: '', to: [], cc: [] }],
      complete: false,
    },
  }
}
