import { lstat, realpath } from 'node:fs/promises'
import { basename, isAbsolute, join, relative, sep } from 'node:path'
import * as z from 'zod'
import type { DesktopImages } from '../../../platform/Desktop.ts'
import { decodeText } from '../../../shared/documents/decodeText.ts'
import { deliverableMissingError, ProductError } from '../../../shared/errors/ProductError.ts'
import { productFolder } from '../../../shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import { readStartAndHash } from '../../../shared/node/storage/copyFile.ts'
import { isPathInside } from '../../../shared/node/storage/isPathInside.ts'
import { readRecordFile } from '../../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../../shared/node/storage/writeFileAtomically.ts'
import {
  deliverableMediaType,
  type FileDeliverableReference,
  fileDeliverableReferenceSchema,
} from '../../../shared/records/deliverables.ts'
import { hexDigestSchema } from '../../../shared/records/scalars.ts'
import { revisionOf } from '../files/inspectItem.ts'
import type { ProtectedPlaces } from '../files/ProtectedPlaces.ts'
import { readImage } from '../files/viewImage.ts'

type Preview = { text: string; truncated: boolean }

interface Needs {
  /** Its real path. */
  workspace: string
  places: ProtectedPlaces
  images: Pick<DesktopImages, 'resize'>
  /** Gives the text of an Office document, and nothing for any other file. */
  officeText(path: string, maximumCharacters: number): Promise<Preview> | undefined
}

const recordSchema = z.object({
  reference: fileDeliverableReferenceSchema,
  /** Relative to the workspace when the file lies in it. */
  source: z.string().min(1),
  internal: z.boolean(),
})

const longestPreview = 200_000

/** Remembers which files a conversation has made or shown, each as it was at that moment. */
export class DeliverableRegistry {
  #needs: Needs
  /** The page of a document asks for one piece after another, and each time it must be the same file. */
  #known = new Map<string, { stamp: string; revision: string | null }>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Nothing for what is no document, or is no longer as it was. */
  async register(
    path: string,
    expectedRevision: string,
    operation: FileDeliverableReference['operation'],
  ): Promise<FileDeliverableReference | null> {
    const { workspace, images } = this.#needs
    const displayName = basename(path)
    const mediaType = deliverableMediaType(displayName)
    if (!mediaType) return null
    const file = await realpath(path)
    if ((await this.#revisionOf(file)) !== expectedRevision) return null
    if (mediaType.startsWith('image/')) await readImage(file, images)

    const internal = isPathInside(workspace, file)
    const source = internal ? relative(workspace, file) : file
    const reference = fileDeliverableReferenceSchema.parse({
      artifactKind: 'file',
      artifactId: sha256Hex(source),
      revision: expectedRevision,
      displayName,
      relativePath: internal ? source.split(sep).join('/') : displayName,
      mediaType,
      operation,
    })
    const record = { reference, source, internal }
    await writeJsonAtomically(this.#recordPath(reference.artifactId, expectedRevision), record)
    return reference
  }

  /** The file of a reference, as long as it is the same one. */
  async resolve(artifactId: string, revision: string) {
    const { workspace, places } = this.#needs
    const isId = (text: string) => hexDigestSchema.safeParse(text).success
    if (!isId(artifactId) || !isId(revision)) throw deliverableMissingError()
    const record = await readRecordFile(this.#recordPath(artifactId, revision), recordSchema)
    if (!record) throw deliverableMissingError()
    const { reference, source, internal } = record
    const path = internal ? join(workspace, source) : source
    // A record may come from elsewhere. A program must never open under the name of a document.
    const isSound =
      reference.artifactId === artifactId &&
      reference.revision === revision &&
      sha256Hex(source) === artifactId &&
      isAbsolute(source) !== internal &&
      deliverableMediaType(basename(path)) === reference.mediaType &&
      !places.isProductState(path)
    const isInPlace = (await realpath(path).catch(() => null)) === path
    const current = isSound && isInPlace ? await this.#revisionOf(path) : null
    if (!current) throw deliverableMissingError()
    if (current === revision) return { reference, path }
    const message =
      'This file changed since it was attached. Ask Tavrin to show the current version.'
    throw new ProductError('conflict', message)
  }

  async preview(artifactId: string, revision: string): Promise<Preview> {
    const { reference, path } = await this.resolve(artifactId, revision)
    // The window shows these as they are.
    if (/^(?:image\/|application\/pdf$)/.test(reference.mediaType)) {
      return { text: '', truncated: false }
    }
    const office = await this.#needs.officeText(path, longestPreview)
    if (office) return { text: office.text, truncated: office.truncated }
    const { start, size } = await readStartAndHash(path, longestPreview)
    return { text: decodeText(start), truncated: size > start.length }
  }

  async #revisionOf(path: string) {
    const { ino, size, mtimeMs, ctimeMs } = await lstat(path)
    const stamp = [ino, size, mtimeMs, ctimeMs].join()
    const known = this.#known.get(path)
    if (known?.stamp === stamp) return known.revision
    const revision = await revisionOf(path)
    this.#known.set(path, { stamp, revision })
    return revision
  }

  #recordPath(artifactId: string, revision: string) {
    const name = `${artifactId}-${revision}.json`
    return join(this.#needs.workspace, productFolder, 'conversation-deliverables', name)
  }
}
