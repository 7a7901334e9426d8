/*
 * Keeps the drafts of a workspace in one encrypted record and each pasted picture in an encrypted
 * file beside it, which the record names by id. Saving takes three steps in one turn of the
 * workspace: new pictures are written, then the record is changed, then picture files that no
 * remaining draft names are deleted. In that order a failure midway can leave a picture too many,
 * but no stored draft that waits for a picture still to be written.
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import type { ClipboardImage } from '../../platform/Desktop.ts'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { messageTextSchema } from '../../shared/records/conversations.ts'
import {
  type ContextAttachment,
  contextAttachmentSchema,
} from '../../shared/records/runProfiles.ts'
import type { EncryptedFiles } from './EncryptedFiles.ts'
import { fileNameFor } from './fileNameFor.ts'
import { WorkspaceRecords } from './WorkspaceRecords.ts'

/**
 * For the whole workspace, not for one conversation. The draft saved longest ago makes room for a
 * new one.
 */
const mostMessages = 20

const unsentMessageSchema = z.object({
  /** Null for a new conversation. */
  conversationId: z.string().min(1).nullable(),
  text: messageTextSchema,
  attachments: z
    .array(
      z.union([
        /** A file or folder is known by its place. */
        z.object({ path: z.string() }),
        /** A pasted picture has none, and lies in a file of its own. */
        z.object({ pictureId: z.uuid() }),
        contextAttachmentSchema,
      ]),
    )
    .max(10),
})
export type UnsentMessage = z.infer<typeof unsentMessageSchema>

/**
 * The attachment's id becomes the file name, so it must equal the pictureId in the message.
 * Otherwise the next save deletes the picture.
 */
export interface PastedPicture {
  attachment: ContextAttachment
  image: ClipboardImage
}

const pictureFileSchema = z.object({
  attachment: contextAttachmentSchema,
  mediaType: z.enum(['image/png', 'image/jpeg']),
  data: z.string(),
})

const recordSchema = z.object({
  schemaVersion: z.literal(1),
  messages: z.array(unsentMessageSchema),
})

/** What the user has written into conversations and not sent yet. */
export class UnsentMessageStore {
  #folder: string
  #files: EncryptedFiles
  #records: WorkspaceRecords<typeof recordSchema>
  /**
   * The queue inside the records covers one change of the record. This one holds the record and
   * the picture files together.
   */
  #turns = new KeyedSerialQueue()

  constructor(folder: string, files: EncryptedFiles) {
    this.#folder = folder
    this.#files = files
    this.#records = new WorkspaceRecords(folder, files, recordSchema, {
      schemaVersion: 1,
      messages: [],
    })
  }

  async read(workspaceId: string, conversationId: string | null) {
    const { messages } = await this.#records.read(workspaceId)
    return messages.find((message) => message.conversationId === conversationId)
  }

  /**
   * Fails when the file is missing, since the schema doesn't accept undefined.
   */
  async readPicture(workspaceId: string, pictureId: string): Promise<PastedPicture> {
    const stored = await this.#files.read(this.#pictureFile(workspaceId, pictureId))
    const { attachment, mediaType, data } = pictureFileSchema.parse(stored)
    return { attachment, image: { mediaType, bytes: Buffer.from(data, 'base64') } }
  }

  /**
   * Takes the place of what was written there before. An empty message leaves nothing.
   * @param pictures Those that the message names.
   */
  save(workspaceId: string, message: UnsentMessage, pictures: PastedPicture[] = []) {
    const { conversationId, text, attachments } = message
    const isEmpty = text === '' && attachments.length === 0
    return this.#turns.run(workspaceId, async () => {
      const before = await this.#pictureFiles(workspaceId)
      for (const { attachment, image } of pictures) {
        const file = this.#pictureFile(workspaceId, attachment.id)
        // A picture that already lies under this id isn't encrypted and written again with each
        // save.
        if (before.includes(file)) continue
        const data = image.bytes.toString('base64')
        await this.#files.write(file, { attachment, mediaType: image.mediaType, data })
      }
      const messages = await this.#records.change(workspaceId, (record) => {
        const others = record.messages.filter((other) => other.conversationId !== conversationId)
        // The same record tells the change that nothing is to be written: there was no draft to
        // clear.
        if (isEmpty && others.length === record.messages.length) return [record, others]
        // A draft saved again moves to the end and counts as the latest. With 20 others the new
        // one makes 21, and the slice drops the first.
        const messages = isEmpty ? others : [...others, message].slice(-mostMessages)
        return [{ ...record, messages }, messages]
      })
      // Taken from all drafts that are left, so pictures of a draft that fell to the limit go too,
      // while those of other conversations stay.
      const named = messages.flatMap((each) =>
        each.attachments.map((kept) =>
          'pictureId' in kept ? this.#pictureFile(workspaceId, kept.pictureId) : '',
        ),
      )
      // Comes after the record is stored. If that fails, the old record still finds its pictures.
      for (const file of before) if (!named.includes(file)) await rm(file, { force: true })
    })
  }

  async #pictureFiles(workspaceId: string) {
    const folder = this.#pictureFolder(workspaceId)
    const names = (await ifPresent(readdir(folder))) ?? []
    return names.map((name) => join(folder, name))
  }

  #pictureFile(workspaceId: string, pictureId: string) {
    return join(this.#pictureFolder(workspaceId), `${pictureId}.enc`)
  }

  #pictureFolder(workspaceId: string) {
    return join(this.#folder, `${fileNameFor(workspaceId)}.pictures`)
  }
}
