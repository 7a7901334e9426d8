import { LongWork } from '../../shared/node/LongWork.ts'
import type { CalendarEvent, CalendarStateFile } from '../../shared/records/calendar.ts'
import { eventText } from './keptEvents.ts'

/** Most lists stay as they are from one save to the next. Hours may lie between, so V8 may let them go. */
const encodedLists = new WeakMap<CalendarEvent[], WeakRef<Buffer>>()

/** What `JSON.stringify` would give, in parts, in less time and without holding up others. */
export async function encodeState({ version, accounts }: CalendarStateFile) {
  const parts: (string | Buffer)[] = [`{"version":${version},"accounts":{`]
  for (const [key, { events, scanCheckpoint, ...account }] of Object.entries(accounts)) {
    parts.push(`${parts.length > 1 ? ',' : ''}${JSON.stringify(key)}:`)
    parts.push(openRecord(account), '"events":', await encodeList(events))
    if (scanCheckpoint) {
      const { progress, ...checkpoint } = scanCheckpoint
      const { events: found, ...position } = progress
      parts.push(',"scanCheckpoint":', openRecord(checkpoint), '"progress":')
      parts.push(openRecord(position), '"events":', await encodeList(found), '}}')
    }
    parts.push('}')
  }
  parts.push('}}')
  return parts
}

/** A record to which another field is added. */
const openRecord = (fields: object) => `${JSON.stringify(fields).slice(0, -1)},`

async function encodeList(events: CalendarEvent[]) {
  const known = encodedLists.get(events)?.deref()
  if (known) return known
  const work = new LongWork()
  const encoded: Buffer[] = []
  let text = '['
  for (const [index, event] of events.entries()) {
    text += index ? `,${eventText(event)}` : eventText(event)
    if (!work.isPauseDue) continue
    encoded.push(Buffer.from(text))
    text = ''
    await work.pause()
  }
  const list = Buffer.concat([...encoded, Buffer.from(`${text}]`)])
  encodedLists.set(events, new WeakRef(list))
  return list
}
