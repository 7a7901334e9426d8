/*
 * Writes conversations to a JSON file and reads them back one by one, under limits chosen when the
 * object is made. `write` fills a temporary file through `#writeContent` and then puts it in the
 * place of the target. `read` draws texts from `readTexts`, checks each against its schema and
 * passes it to the caller, between two looks at the file's size and time. Both ways normalize the
 * events. Content that cannot be decoded or parsed ends as the same refusal.
 */
import { randomUUID } from 'node:crypto'
import { type FileHandle, open, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import * as z from 'zod'
import { isMessageEvent } from '../../conversations/messageEvents.ts'
import { normalizeHistoryEvents } from '../../conversations/normalizeHistoryEvents.ts'
import { ProductError } from '../../errors/ProductError.ts'
import {
  type ConversationBundleHeader,
  type ConversationTransferRecord,
  conversationBundleHeaderSchema,
  conversationTransferRecordSchema,
  type TransferSummary,
  transferredEventSchema,
} from '../../records/conversationTransfers.ts'
import { readLines } from '../readLines.ts'
import { replaceFile } from '../storage/fileReplacer.ts'
import { retryStorageStep } from '../storage/retryStorageStep.ts'

/** Users send exports around, so any Tavrin must be able to open them. */
const exportLimits = {
  fileBytes: 128 * 1024 * 1024,
  recordBytes: 32 * 1024 * 1024,
  conversations: 10_000,
  recordSchema: conversationTransferRecordSchema,
}

/** A backup that refused a long history would save nothing. */
const backupLimits = {
  fileBytes: Number.POSITIVE_INFINITY,
  recordBytes: Number.POSITIVE_INFINITY,
  conversations: Number.POSITIVE_INFINITY,
  recordSchema: conversationTransferRecordSchema.extend({
    events: z.array(transferredEventSchema),
  }),
}

/**
 * Takes the place of the header's closing brace when writing. The reader knows its own layout by a
 * first line that ends with exactly this text; any other file is read whole.
 */
const opening = ',"conversations":['
const closing = ']}'

/**
 * The file in which conversations travel between workspaces and lie in backups: one JSON object,
 * with each conversation on a line of its own, so that only one at a time needs to be in memory.
 */
export class ConversationBundleFile {
  #limits: typeof exportLimits

  constructor(purpose: 'export' | 'backup' = 'export') {
    this.#limits = purpose === 'backup' ? backupLimits : exportLimits
  }

  /**
   * Hands over one conversation after the other, and answers what the file says of itself. Damage is
   * found only where it is: when this fails, what was taken before has to be given up.
   */
  async read(
    path: string,
    take: (record: ConversationTransferRecord, header: ConversationBundleHeader) => unknown,
    signal?: AbortSignal,
  ): Promise<ConversationBundleHeader> {
    const file = await open(path)
    try {
      const before = await file.stat()
      if (!before.isFile() || before.size > this.#limits.fileBytes) {
        throw refusal('Choose a Tavrin conversation bundle no larger than 128 MiB.')
      }
      const reading = this.#readContent(file, before.size, take, signal)
      // Waits for the end without throwing yet. A change of the file can look like damage, so the
      // second `stat` has to come before that error is reported.
      await reading.catch(() => {})
      const after = await file.stat()
      if (after.size !== before.size || after.mtimeMs !== before.mtimeMs) {
        throw new ProductError(
          'conflict',
          'The conversation bundle changed while being read. Choose it again.',
        )
      }
      // The promise has settled by now; this hands on its header or throws the error held back
      // above.
      return await reading
    } finally {
      await file.close()
    }
  }

  /** Afterwards the file holds all the conversations; after a failure, what it held before. */
  async write(
    path: string,
    workspaceId: string,
    records: AsyncIterable<ConversationTransferRecord>,
    signal?: AbortSignal,
  ): Promise<TransferSummary> {
    // In the folder of the target, so that the replacement does not have to cross file systems.
    const temporary = join(dirname(path), `.tav-conversations-${randomUUID()}.tmp`)
    // 'wx' fails if the name exists, and 0o600 lets only the owner read the conversations.
    const file = await open(temporary, 'wx', 0o600)
    try {
      let summary: TransferSummary
      try {
        summary = await this.#writeContent(file, workspaceId, records, signal)
        // The content must be on the disk before the file takes the target's place, else a crash
        // could leave an incomplete bundle there.
        await file.sync()
      } finally {
        await file.close()
      }
      signal?.throwIfAborted()
      await retryStorageStep(() => replaceFile(temporary, path))
      return summary
    } finally {
      // After a success the temporary name is normally gone, which `force` accepts. A failed
      // removal must not hide the result or the first error.
      await rm(temporary, { force: true }).catch(() => {})
    }
  }

  async #readContent(
    file: FileHandle,
    size: number,
    take: (record: ConversationTransferRecord, header: ConversationBundleHeader) => unknown,
    signal: AbortSignal | undefined,
  ) {
    const texts = readTexts(file, size, this.#limits.recordBytes)
    // If there is no text at all, `parse` gets undefined and refuses the file as damaged.
    const header = parse(conversationBundleHeaderSchema, (await texts.next()).value)
    const identities = new Set<string>()
    const conversationIds = new Set<string>()
    for await (const text of texts) {
      signal?.throwIfAborted()
      // Tested before the record is added, so exactly 10,000 pass in an export. The size is tested
      // here as well, because `readWholeTexts` puts no limit on a single conversation.
      const isTooMuch =
        identities.size === this.#limits.conversations ||
        Buffer.byteLength(text) > this.#limits.recordBytes
      if (isTooMuch) throw damaged()
      const record = parse(this.#limits.recordSchema, text)
      if (identities.has(record.identity) || conversationIds.has(record.conversationId)) {
        throw damaged()
      }
      identities.add(record.identity)
      conversationIds.add(record.conversationId)
      // Awaited, so the next conversation is not parsed until the caller is done with this one.
      await take({ ...record, events: normalizeHistoryEvents(record.events) }, header)
    }
    return header
  }

  async #writeContent(
    file: FileHandle,
    workspaceId: string,
    records: AsyncIterable<ConversationTransferRecord>,
    signal: AbortSignal | undefined,
  ) {
    const { fileBytes, recordBytes, conversations, recordSchema } = this.#limits
    const summary = {
      conversationCount: 0,
      messageCount: 0,
      attachmentReferenceCount: 0,
      bytes: 0,
    }
    const append = async (bytes: Buffer) => {
      signal?.throwIfAborted()
      // Tested before writing, and the header and closing line pass through here too, so the limit
      // holds for the whole file.
      if (summary.bytes + bytes.length > fileBytes) {
        throw refusal('This export exceeds 128 MiB. Export smaller selections of conversations.')
      }
      await file.appendFile(bytes)
      summary.bytes += bytes.length
    }

    const header: ConversationBundleHeader = {
      format: 'tavrin-conversations',
      version: 1,
      workspaceId,
      createdAt: new Date().toISOString(),
    }
    // Dropping the last brace leaves the object open: `{…,"createdAt":"…"}` becomes
    // `{…,"createdAt":"…","conversations":[`.
    await append(Buffer.from(`${JSON.stringify(header).slice(0, -1)}${opening}\n`))
    for await (const record of records) {
      const events = normalizeHistoryEvents(record.events)
      // `safeParse` rather than `parse`, so that the refusal can name the conversation that does
      // not fit.
      const { data, error } = recordSchema.safeParse({ ...record, events })
      const text = data ? JSON.stringify(data) : ''
      // The separator goes before each record but the first, because it is not known in advance
      // which one is the last.
      const bytes = Buffer.from(summary.conversationCount > 0 ? `,\n${text}` : text)
      if (error || bytes.length - 2 > recordBytes) {
        const message = `“${record.title}” is too long for a conversation bundle. Export the others without it.`
        throw refusal(message, error)
      }
      if (summary.conversationCount === conversations) {
        throw refusal(
          'This selection is too large for one conversation bundle. Export smaller selections.',
        )
      }
      await append(bytes)
      summary.conversationCount++
      summary.messageCount += events.filter(isMessageEvent).length
      summary.attachmentReferenceCount += record.attachmentReferenceCount
    }
    // Without conversations this leaves an empty line after the header, which `readTexts` skips.
    await append(Buffer.from(`\n${closing}\n`))
    return summary
  }
}

/** The text of the header, then that of each conversation. */
async function* readTexts(
  file: FileHandle,
  size: number,
  maximumLength: number,
): AsyncGenerator<string, undefined> {
  // One byte more than a record may have, for the comma at the end of its line.
  const lines = readLines(file, size, maximumLength + ','.length)
  const { value: firstLine } = await lines.next()
  const first = firstLine ? decode(firstLine) : ''
  if (!first.endsWith(opening)) return yield* readWholeTexts(file)
  // Gives back the brace that the writer dropped, so the header is valid JSON on its own.
  yield `${first.slice(0, -opening.length)}}`
  let ended = false
  for await (const line of lines) {
    // Nothing may follow the closing line.
    if (ended || !line) throw damaged()
    const text = decode(line)
    if (text === closing) ended = true
    else if (text) yield text.endsWith(',') ? text.slice(0, -1) : text
  }
  // A file cut off between two conversations has only whole lines, so the missing end is noticed
  // only after they have been handed out.
  if (!ended) throw damaged()
}

/** For a file that another program has laid out anew. */
async function* readWholeTexts(file: FileHandle): AsyncGenerator<string, undefined> {
  // Splits one object into the same sequence that the line reader gives: first the header without
  // its conversations, then each conversation as text.
  const { conversations, ...header } = parse(
    z.looseObject({ conversations: z.array(z.unknown()) }),
    decode(await file.readFile()),
  )
  yield JSON.stringify(header)
  for (const conversation of conversations) yield JSON.stringify(conversation)
}

/**
 * `fatal` makes invalid bytes throw; otherwise they would silently turn into replacement
 * characters.
 */
const decoder = new TextDecoder('utf-8', { fatal: true })

function decode(bytes: Buffer) {
  try {
    return decoder.decode(bytes)
  } catch (cause) {
    throw damaged(cause)
  }
}

function parse<Schema extends z.ZodType>(schema: Schema, text = ''): z.output<Schema> {
  try {
    return schema.parse(JSON.parse(text))
  } catch (cause) {
    throw damaged(cause)
  }
}

function damaged(cause?: unknown) {
  return refusal(
    'This is not a complete, supported Tavrin conversation bundle. Choose an original export from Tavrin.',
    cause,
  )
}

function refusal(message: string, cause?: unknown) {
  return new ProductError('validation-failed', message, {}, { cause })
}
