/*
 * Keeps a table from random ids to files, folders and pasted pictures, and hands out just the
 * references. Registering checks an item and stores where it lies; resolving looks the id up again
 * and reads the content at that moment, so changes on the disk up to then count. Memories are not
 * in the table: their reference holds the document id, and they are read from the repository. A
 * reference that was released or has another kind than the stored one counts as expired.
 */
import { randomUUID } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import type { OfficeTextExtractor } from '../../library/extraction/OfficeTextExtractor.ts'
import type { ClipboardImage } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { folderAround } from '../../shared/node/folderAround.ts'
import type { ContextAttachment } from '../../shared/records/runProfiles.ts'
import type { RunAttachment } from '../../shared/records/runRequests.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import {
  type AttachmentContent,
  describeFileAttachment,
  plainText,
  resolveFileAttachment,
  sizeText,
} from './fileAttachments.ts'
import { resolveFolderAttachment } from './resolveFolderAttachment.ts'
import type { Thumbnails } from './Thumbnails.ts'

interface Needs {
  memory: Pick<MemoryRepository, 'read'>
  officeText: Pick<OfficeTextExtractor, 'extract'>
  thumbnails: Thumbnails
}

/**
 * Holds either a path or an image: the path for what was chosen on the disk, the image for what
 * was pasted and has no file.
 */
interface Registration {
  attachment: ContextAttachment
  /** Where the file or folder really lies. */
  path?: string
  /** A picture that was pasted. */
  image?: ClipboardImage
}

/**
 * Applies when items are registered and again when they are resolved, since several small groups
 * could add up to more than one message takes. Two messages below spell the number out.
 */
const mostItems = 10
const longestImage = 10_000_000
const longestMemory = 500_000
/**
 * Counted on the content as it is sent, so base64 costs a third more than the file: 9,000,000
 * bytes on the disk use up all 12,000,000.
 */
const inlineBudget = 12_000_000
/**
 * For files that are handed over by path. Their size on the disk counts, not the length of the
 * path.
 */
const pathBudget = 500_000_000

/**
 * What the user has attached to messages that are not sent yet. The window only knows references, so
 * that its page can name no file of the computer.
 */
export class AttachmentRegistry {
  #needs: Needs
  /**
   * By the id of the attachment. Entries stay until they are released, and live in memory alone.
   */
  #registrations = new Map<string, Registration>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** One item that can't be attached refuses them all. */
  async registerPaths(paths: string[]) {
    assertFewItems(paths)
    // Collected first and registered together, so a failure at the third path leaves no entries
    // for the first two.
    const registrations: Registration[] = []
    for (const path of paths) registrations.push(await this.#describe(path))
    return this.#register(registrations)
  }

  async registerClipboardImages(images: ClipboardImage[]) {
    if (images.length > mostItems) {
      throw new ProductError('validation-failed', 'Paste no more than 10 images at once.')
    }
    // The pictures are handled side by side, and one that is refused rejects them all before
    // anything is registered. Promise.all keeps the order, so the numbers in the labels match the
    // order of pasting.
    const registrations = images.map(async (image, index): Promise<Registration> => {
      assertUsable(image)
      const thumbnail = await this.#needs.thumbnails.ofImage(image.bytes)
      // A single picture gets no number: "Pasted image.png", but "Pasted image 1.png" when there
      // are two.
      const number = images.length > 1 ? ` ${index + 1}` : ''
      const extension = image.mediaType === 'image/png' ? 'png' : 'jpg'
      const attachment: ContextAttachment = {
        id: randomUUID(),
        kind: 'file',
        label: `Pasted image${number}.${extension}`,
        detail: `Image · ${sizeText(image.bytes.length)}`,
        presentation: 'image',
        thumbnail,
      }
      return { attachment, image }
    })
    return this.#register(await Promise.all(registrations))
  }

  /** Reads what the user has attached, as it is now and in the same order. */
  async resolve(attachments: ContextAttachment[]) {
    assertFewItems(attachments)
    // Shared by all items of this call and drawn down by charge. As the items are read one after
    // another, those behind the one that exceeds it are not read any more.
    const budget = { inline: inlineBudget, path: pathBudget }
    const resolved: RunAttachment[] = []
    for (const attachment of attachments) {
      const found = await this.#resolveOne(attachment)
      await charge(budget, found)
      resolved.push(found)
    }
    return resolved
  }

  /** What stands behind a file, folder or picture. */
  find({ id, kind }: ContextAttachment) {
    const registration = this.#registrations.get(id)
    // The kind is compared because the reference comes from outside: a file must not be resolved
    // as a folder or the other way round.
    return registration?.attachment.kind === kind ? registration : undefined
  }

  /** Attaches a picture again that was pasted before. */
  restorePicture(picture: Required<Pick<Registration, 'attachment' | 'image'>>) {
    // The picture keeps the id it had, unlike a path, which gets a new one each time it is
    // registered.
    return this.#register([picture])
  }

  /** The folders in which a run may work because of its attachments. */
  authorizedRoots(attachments: ContextAttachment[]) {
    const roots = attachments.flatMap((attachment) => {
      // Memories and pasted pictures have no path here and so open no folder.
      const path = this.find(attachment)?.path
      if (!path) return []
      return attachment.kind === 'folder' ? path : folderAround(path)
    })
    return [...new Set(roots)]
  }

  /** Answers how many of them there were. */
  release(ids: string[]) {
    // Deleting inside the filter is intended: delete answers true when the entry existed, so an id
    // that is given twice counts once.
    return ids.filter((id) => this.#registrations.delete(id)).length
  }

  #register(registrations: Registration[]) {
    for (const registration of registrations) {
      this.#registrations.set(registration.attachment.id, registration)
    }
    return registrations.map(({ attachment }) => attachment)
  }

  async #describe(given: string): Promise<Registration> {
    // Follows links to the end and fails when nothing is there. The resulting path is stored, and
    // the later check in #read depends on its being free of links.
    const path = await realpath(resolve(given)).catch((cause) => {
      const message = 'The selected item is no longer available.'
      throw new ProductError('not-found', message, {}, { cause })
    })
    const found = await stat(path)
    const reference = { id: randomUUID(), label: cutText(basename(path), 240) }
    if (found.isDirectory()) {
      const detail = 'Folder · for this conversation'
      return { path, attachment: { ...reference, kind: 'folder', detail } }
    }
    if (!found.isFile()) {
      const message = 'Only files and folders can be added to a conversation.'
      throw new ProductError('unsupported', message)
    }
    // Refuses unsupported and oversized files already here, so the user hears of it when attaching
    // and not when sending.
    const description = await describeFileAttachment(path)
    const thumbnail = await this.#needs.thumbnails.ofFile(path, description.presentation)
    return { path, attachment: { ...reference, kind: 'file', ...description, thumbnail } }
  }

  async #resolveOne(attachment: ContextAttachment): Promise<RunAttachment> {
    if (attachment.kind === 'memory') return this.#resolveMemory(attachment.id)
    const registration = this.find(attachment)
    if (!registration) {
      const message = 'One of the attached items expired. Remove it and add it again.'
      throw new ProductError('validation-failed', message)
    }
    // Starts from the stored attachment, so a label or detail that was changed in the passed
    // reference has no effect.
    return { ...registration.attachment, ...(await this.#read(registration)) }
  }

  async #resolveMemory(documentId: string): Promise<RunAttachment> {
    const { id, title, path, frontmatter, markdown } = await this.#needs.memory.read(documentId)
    // Properties are written as JSON between dashes, followed by the body. Whether it was
    // truncated is judged by this uncut text.
    const text = `---\n${JSON.stringify(frontmatter, null, 2)}\n---\n${markdown}`
    return {
      id,
      kind: 'memory',
      label: cutText(title, 240),
      detail: cutText(path, 500),
      content: cutText(text, longestMemory),
      truncated: text.length > longestMemory,
      ...plainText,
    }
  }

  async #read({ attachment, path, image }: Registration): Promise<AttachmentContent> {
    if (image) {
      const { bytes, mediaType } = image
      return { content: bytes.toString('base64'), mediaType, encoding: 'base64', truncated: false }
    }
    const { kind, label } = attachment
    // Something else may have been put in its place, and the user has not chosen that.
    if ((await realpath(path!).catch(() => null)) !== path) {
      throw new ProductError('not-found', `${label} is no longer available.`)
    }
    // Both read the disk anew. A file also passes its size and type checks again, as it may have
    // grown since it was attached.
    return kind === 'folder'
      ? resolveFolderAttachment(path!, label)
      : resolveFileAttachment(path!, this.#needs.officeText)
  }
}

function assertFewItems(items: unknown[]) {
  if (items.length <= mostItems) return
  throw new ProductError('validation-failed', 'Add no more than 10 items to one message.')
}

const signatures = { 'image/png': '89504e470d0a1a0a', 'image/jpeg': 'ffd8ff' }

function assertUsable({ bytes, mediaType }: ClipboardImage) {
  // Eight bytes make 16 hex digits, the whole PNG signature; for a JPEG the first three bytes
  // decide. An image with fewer bytes than its signature gives a shorter string and is refused.
  if (!bytes.toString('hex', 0, 8).startsWith(signatures[mediaType])) {
    throw new ProductError('unsupported', 'The clipboard image could not be read as a PNG.')
  }
  if (bytes.length > longestImage) {
    const message = 'The pasted image is larger than the 10 MB attachment limit.'
    throw new ProductError('validation-failed', message)
  }
}

/** What one message may carry altogether. */
async function charge(
  budget: { inline: number; path: number },
  { content, encoding }: RunAttachment,
) {
  // For this encoding the content is the path itself, so the size comes from the disk. The budget
  // is changed in place, and a remainder of exactly 0 still passes.
  if (encoding === 'path') budget.path -= (await stat(content)).size
  else budget.inline -= Buffer.byteLength(content)
  if (budget.path < 0) {
    const message =
      'The attached audio and video exceed the 500 MB limit for one message. Remove an item and try again.'
    throw new ProductError('validation-failed', message)
  }
  if (budget.inline < 0) {
    const message =
      'The attached information is too large for one message. Remove an item and try again.'
    throw new ProductError('validation-failed', message)
  }
}
