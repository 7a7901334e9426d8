/*
 * Carries out tool calls that read, list, search or display what lies on disk. Each method looks
 * the given path up with the call's `folders`, leaves the disk work to a helper and returns an
 * outcome whose paths are labels from `labelOf`. An item of the wrong kind, or none at all, ends
 * the call with a `ProductError` instead. Nothing is remembered between calls: the image resizer
 * is the only field.
 */
import type { DesktopImages } from '../../../platform/Desktop.ts'
import { decodeText } from '../../../shared/documents/decodeText.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import { readStartAndHash } from '../../../shared/node/storage/copyFile.ts'
import { deliverableMediaType } from '../../../shared/records/deliverables.ts'
import type { LocalToolArguments } from '../../../shared/records/localTools.ts'
import type { LocalToolCall, LocalToolOutcome } from '../LocalToolOutcome.ts'
import { inspectItem, revisionOf } from './inspectItem.ts'
import { listFolder } from './listFolder.ts'
import { searchFiles } from './searchFiles.ts'
import { readImage } from './viewImage.ts'

/** What the model sees of files and folders, and what it shows to the user. */
export class FileReading {
  #images: Pick<DesktopImages, 'resize'>

  constructor(images: Pick<DesktopImages, 'resize'>) {
    this.#images = images
  }

  async read(
    { path, maximumBytes }: LocalToolArguments['file_read'],
    { folders, signal }: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const file = await folders.find(path)
    // Must come before the file is opened. A symbolic link at this very path counts as neither
    // file nor folder, since `inspectItem` does not follow it.
    await assertType(file, 'file')
    const { start, size, sha256: revision } = await readStartAndHash(file, maximumBytes, signal)
    // With 1,000 bytes in `start` of a file of 5,000, this is true, while `bytes` and the summary
    // still give 5,000.
    const truncated = size > start.length
    const content = decodeText(start)
    const targetLabel = folders.labelOf(file)
    return {
      result: { path: targetLabel, content, revision, bytes: size, truncated },
      targetLabel,
      summary: `Read ${size} bytes${bounded(truncated)}.`,
      evidenceHash: revision,
      outputTruncated: truncated,
    }
  }

  async viewImage(
    { path }: LocalToolArguments['file_view_image'],
    { folders }: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const file = await folders.find(path)
    const image = await readImage(file, this.#images)
    const targetLabel = folders.labelOf(file)
    // The hash is of the image data handed back, not of the file at the path.
    return {
      result: { path: targetLabel, image },
      targetLabel,
      summary: `Viewed image (${image.width} × ${image.height}).`,
      evidenceHash: sha256Hex(image.data),
    }
  }

  /** Whoever runs the tool then makes the card. */
  async show(
    { path }: LocalToolArguments['file_show'],
    { folders, signal }: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const file = await folders.find(path)
    const targetLabel = folders.labelOf(file)
    // The format is judged by the label's last segment alone, before any hashing, so an
    // unsupported file costs no reading. `split` yields at least one segment, which is why the `!`
    // holds.
    if (!deliverableMediaType(targetLabel.split('/').at(-1)!)) {
      throw new ProductError('unsupported', 'This file format cannot be previewed in chat.')
    }
    // Null for a folder, a link or a missing item, so all of these end as not found.
    const evidenceHash = await revisionOf(file, signal)
    if (!evidenceHash) throw new ProductError('not-found', 'This file is not available.')
    const result = { path: targetLabel }
    return { result, targetLabel, summary: 'Displayed a file in chat.', evidenceHash }
  }

  async list(
    { path, ...options }: LocalToolArguments['file_list'],
    { folders }: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const folder = await folders.find(path)
    await assertType(folder, 'directory')
    // Gets the paths as they are on disk. Labels are therefore made only from the finished result.
    const isHidden = (item: string) => folders.places.isProductState(item)
    const found = await listFolder(folder, { ...options, isHidden })
    const { truncated } = found
    const entries = found.entries.map((entry) => ({ ...entry, path: folders.labelOf(entry.path) }))
    const targetLabel = folders.labelOf(folder)
    return {
      result: { path: targetLabel, entries, truncated },
      targetLabel,
      summary: `Listed ${entries.length} items${bounded(truncated)}.`,
      evidenceHash: sha256Hex(JSON.stringify(entries)),
      outputTruncated: truncated,
    }
  }

  async search(
    { path, ...options }: LocalToolArguments['file_search'],
    { folders, signal }: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const place = await folders.find(path)
    // A single file may be searched as well as a folder, so only existence is checked here.
    if (!(await inspectItem(place))) throw missing()
    const isHidden = (item: string) => folders.places.isProductState(item)
    const found = await searchFiles(place, { ...options, isHidden, signal })
    // Says that the limit was reached, not that more is sure to exist: 20 matches under a limit of
    // 20 count as truncated.
    const { truncated } = found
    const matches = found.matches.map((match) => ({ ...match, path: folders.labelOf(match.path) }))
    const targetLabel = folders.labelOf(place)
    return {
      result: { path: targetLabel, matches, truncated },
      targetLabel,
      summary: `Found ${matches.length} text matches${bounded(truncated)}.`,
      evidenceHash: sha256Hex(JSON.stringify(matches)),
      outputTruncated: truncated,
    }
  }
}

/** Reading a pipe or a device might never end. */
async function assertType(path: string, type: 'file' | 'directory') {
  const item = await inspectItem(path)
  if (!item) throw missing()
  if (item.type === type) return
  throw new ProductError('unsupported', `This is not a ${type === 'file' ? 'file' : 'folder'}`)
}

/**
 * Returned, not thrown, so that the `throw` at the call lets TypeScript rule out null afterwards.
 */
function missing() {
  return new ProductError('not-found', 'The item does not exist')
}

function bounded(truncated: boolean) {
  return truncated ? ' (bounded)' : ''
}
