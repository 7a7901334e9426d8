import { foldQuote } from '../shared/findQuote.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import { restoreOutsideText } from '../shared/outsideText.ts'
import { parseJson } from '../shared/parseJson.ts'
import type { CaptureEvidence, CaptureSegment } from '../shared/records/captureEvidence.ts'
import { stringsOf } from './capture/observations.ts'

/** What somebody said, and where it was said first: together they tell a promise from all others. */
export interface Statement {
  /** The whole sentence, since the model quotes now more of it and now less. */
  sentence: string
  /** The minute of the message, or the id of the document, event or Library item. */
  origin: string
}

/**
 * Fingerprints for the tasks of one capture pass. The same promise has the same one whenever it is
 * read again: through another AI or account, in a reply that quotes it, or worded anew by the model.
 */
export class StatementFingerprints {
  #counts = new Map<string, number>()

  /** Takes the time, too, that the model gives for the quote: it may name one promise at each place. */
  next(statement: Statement, sourceId: string, occurredAt: string) {
    const key = JSON.stringify([statement.origin, statement.sentence, sourceId, occurredAt])
    const count = this.#counts.get(key) ?? 0
    this.#counts.set(key, count + 1)
    return statementFingerprint(statement, count)
  }
}

/** A further task from the same sentence has a number of its own. */
export function statementFingerprint({ origin, sentence }: Statement, number = 0) {
  return sha256Hex(JSON.stringify(['statement-1', origin, sentence, number]))
}

/** Nothing when the evidence doesn't say it. */
export function findStatement(quote: string, item: CaptureEvidence): Statement | undefined {
  const { evidence, content, segments } = item
  if (evidence.kind === 'email') {
    const messages = segments ?? [{ occurredAt: evidence.occurredAt, content }]
    return findInMessages(quote, messages)
  }
  const origin = evidence.documentId ?? evidence.providerItemId ?? evidence.sourceId
  const texts = segments?.map((segment) => segment.content) ?? [content]
  for (const text of texts.flatMap(eventTexts)) {
    const sentence = findSentence(quote, text)
    if (sentence) return { sentence, origin }
  }
  return undefined
}

function findInMessages(quote: string, messages: CaptureSegment[]): Statement | undefined {
  const byTime = [...messages].sort((a, b) => Date.parse(a.occurredAt) - Date.parse(b.occurredAt))
  // First those who say it themselves: an answer may quote a message that wasn't read.
  for (const readLines of [ownLines, allLines])
    for (const { occurredAt, content } of byTime) {
      const sentence = findSentence(quote, readLines(content))
      // Two mail services may tell the seconds differently.
      if (sentence) return { sentence, origin: new Date(occurredAt).toISOString().slice(0, 16) }
    }
  return undefined
}

const quotedLine = /^[ \t]*>.*$/gm
/** Without what a mail quotes. */
export const ownLines = (text: string) => text.replace(quotedLine, '')
const allLines = (text: string) => text.replace(/^(?:[ \t]*>)+/gm, '')

/** An event is a record; were it one text, each change of it would change its sentences. */
function eventTexts(text: string): string[] {
  const record = text.startsWith('{') ? parseJson(text) : undefined
  return record === undefined ? [text] : [...stringsOf(record), text]
}

// One language for all, so that every computer finds the same sentences.
const segmenter = new Intl.Segmenter('en', { granularity: 'sentence' })

/** Lines are broken anywhere, but a list item or a paragraph ends the sentence before it. */
const blockStart = /\n(?=[ \t]*(?:\n|[-*+•][ \t]|\d+[.)][ \t]|#+[ \t]))/

/** The sentence in which the quote begins. */
function findSentence(quote: string, text: string) {
  const wanted = foldQuote(restoreOutsideText(allLines(quote)))
  // Most messages of a long thread don't hold the words at all, and this is soon seen.
  const words = wanted.split(/[ "']/)
  if (!words.every((word) => text.includes(word))) return undefined
  const blocks = text.replaceAll('\r\n', '\n').split(blockStart).map(foldQuote).filter(Boolean)
  const start = blocks.join(' ').indexOf(wanted)
  if (!wanted || start < 0) return undefined
  let blockEnd = 0
  for (const block of blocks) {
    const blockBegan = blockEnd
    blockEnd += block.length + 1
    if (start >= blockEnd) continue
    return segmenter
      .segment(block)
      .containing(start - blockBegan)
      ?.segment.trim()
  }
  return undefined
}
