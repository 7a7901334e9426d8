import { createReadStream, createWriteStream } from 'node:fs'
import { chmod, constants, copyFile, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { RunAttachment } from '../../shared/records/runRequests.ts'

export interface StagedAttachments {
  /** Private to the run, which removes it at its end. */
  directory: string
  /** Not by id, which two attachments may share. */
  paths: ReadonlyMap<RunAttachment, string>
  /** All that the model may read there. */
  allowedPaths: ReadonlySet<string>
}

/** Copies the attached files to where the model reads them; null when there are none. */
export async function stageAttachments(
  attachments: readonly RunAttachment[] = [],
  signal?: AbortSignal,
): Promise<StagedAttachments | null> {
  const files = attachments.filter(({ encoding }) => encoding === 'path')
  if (files.length === 0) return null
  // Only the owner may enter a folder made this way.
  const directory = await mkdtemp(join(tmpdir(), 'tav-agent-media-'))
  try {
    const paths = new Map<RunAttachment, string>()
    for (const [index, file] of files.entries()) {
      const path = join(directory, stagedAttachmentName(file.label, file.mediaType, index))
      await copy(file.content, path, signal)
      await chmod(path, 0o400)
      paths.set(file, path)
    }
    return { directory, paths, allowedPaths: new Set(paths.values()) }
  } catch (failure) {
    await rm(directory, { recursive: true, force: true })
    throw failure
  }
}

/** Where the file system can, the copy of a large recording costs nothing; elsewhere it can be stopped. */
async function copy(from: string, to: string, signal?: AbortSignal) {
  try {
    await copyFile(from, to, constants.COPYFILE_FICLONE_FORCE)
  } catch {
    const pieces = { highWaterMark: 1024 * 1024 }
    await pipeline(createReadStream(from, pieces), createWriteStream(to, pieces), { signal })
  }
}

/** A file name that any platform takes and that still shows the model what the file is. */
export function stagedAttachmentName(label: string, mediaType: string, index: number) {
  const name = basename(label)
  const ownExtension = extname(name)
  // In "Notes v1. final draft" the full stop begins no extension.
  const extension = /^\.[a-z\d]+$/i.test(ownExtension) ? ownExtension : ''
  const stem = name
    .slice(0, name.length - extension.length)
    .replace(/[^\w.-]+/g, '-')
    .replace(/^[.-]+|[.-]+$/g, '')
    .slice(0, 80)
  const number = String(index + 1).padStart(2, '0')
  return `${number}-${stem || 'attachment'}${(extension || mediaTypeExtension(mediaType)).toLowerCase()}`
}

const extensions: Record<string, string> = {
  'image/tiff': '.tiff',
  'image/bmp': '.bmp',
  'audio/mpeg': '.mp3',
  'audio/mp4': '.m4a',
  'audio/wav': '.wav',
  'audio/aac': '.aac',
  'audio/flac': '.flac',
  'audio/ogg': '.ogg',
  'audio/webm': '.weba',
  'video/mp4': '.mp4',
  'video/quicktime': '.mov',
  'video/x-m4v': '.m4v',
  'video/webm': '.webm',
  'video/mpeg': '.mpeg',
  'video/x-msvideo': '.avi',
}

function mediaTypeExtension(mediaType: string) {
  return extensions[mediaType] ?? '.bin'
}
