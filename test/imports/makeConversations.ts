/** A conversation as its user remembers it, whichever program keeps it. */
export interface SampleConversation {
  /** A UUID. */
  id: string
  title: string
  /** The folder that it was about. */
  folder: string
  isArchived: boolean
  exchanges: SampleExchange[]
}

export interface SampleExchange {
  question: string
  /** What the assistant said on its way, each time before it used a tool. */
  progress: string[]
  answer: string
  askedAt: Date
  answeredAt: Date
}

interface SampleOptions {
  exchanges?: number
  /** Of each question and answer. */
  textLength?: number
  /** The number of the first one. */
  from?: number
}

const minute = 60_000
const day = 24 * 60 * minute
const words =
  'plan budget meeting draft launch customer contract review team quarter board travel hiring pricing'.split(
    ' ',
  )

/**
 * Conversations of which each text is found only once, one a day back from yesterday. Every tenth is
 * archived, and three projects share them.
 */
export function makeConversations(
  count: number,
  { exchanges = 2, textLength = 60, from = 0 }: SampleOptions = {},
): SampleConversation[] {
  const yesterday = Date.now() - day
  return Array.from({ length: count }, (_, index) => from + index).map((number) => ({
    id: `${hex(number, 8)}-0000-4000-8000-000000000000`,
    title: `Conversation ${number}`,
    folder: `/home/ana/Code/${['garden', 'kitchen', 'cellar'][number % 3]}`,
    isArchived: number % 10 === 9,
    exchanges: Array.from({ length: exchanges }, (_, exchange) => {
      const askedAt = yesterday - (number % 1000) * day + (exchange - exchanges) * 2 * minute
      const text = (part: string) => makeText(`${part} ${number}.${exchange}`, textLength)
      return {
        question: text('Question'),
        progress: exchange === 0 ? [text('First look')] : [],
        answer: text('Answer'),
        askedAt: new Date(askedAt),
        answeredAt: new Date(askedAt + minute),
      }
    }),
  }))
}

/** Words that compress about as well as real ones. */
function makeText(beginning: string, length: number) {
  let text = `${beginning}:`
  let seed = 1
  for (const character of beginning) seed = (seed * 31 + character.charCodeAt(0)) % 2_147_483_647
  while (text.length < length) {
    seed = (seed * 48_271) % 2_147_483_647
    text += ` ${words[seed % words.length]}`
    if (seed % 7 === 0) text += ` ${seed}`
  }
  return text
}

function hex(number: number, length: number) {
  return number.toString(16).padStart(length, '0')
}

/** How a program writes its files: as before its last change, or as today. */
export type Generation = 'earlier' | 'current'

export function toLines(records: object[]) {
  return records.map((record) => `${JSON.stringify(record)}\n`).join('')
}
