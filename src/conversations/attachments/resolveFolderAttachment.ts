/*
 * Turns a folder into one text that a message can carry. A walk through the tree first gathers the
 * paths of readable text files, then their contents are joined, each under a header with its path,
 * until the byte budget is spent. What either half leaves out for a limit or a failed read ends in
 * the same truncated flag, which also adds a note to the opening sentence.
 */
import { readdir, stat } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { decodeText, isBinary } from '../../shared/documents/decodeText.ts'
import { readStart } from '../../shared/node/storage/readStart.ts'
import { type AttachmentContent, isTextFile, plainText } from './fileAttachments.ts'

const mostFiles = 50
const mostEntries = 1000
const mostBytes = 500_000
const skippedFolders = new Set(['.git', 'node_modules'])

/** The texts of a folder, one after another, as far as a message bears them. */
export async function resolveFolderAttachment(
  folder: string,
  label: string,
): Promise<AttachmentContent> {
  const { files, isWhole } = await collectTexts(folder)
  const texts: string[] = []
  let room = mostBytes
  let truncated = !isWhole
  for (const file of files) {
    const header = `\n\n--- ${relative(folder, file).split(sep).join('/')} ---\n`
    // The header is paid for before the file is read, so the file gets what is left. With 30 bytes
    // of room and a header of 40, room falls to -10 and the loop ends without a header that has no
    // text.
    room -= Buffer.byteLength(header)
    if (room <= 0) {
      truncated = true
      break
    }
    const text = await readText(file, room)
    texts.push(header, text.content)
    room -= Buffer.byteLength(text.content)
    if (text.truncated) {
      truncated = true
      break
    }
  }
  const omitted = truncated ? '; additional content was omitted' : ''
  const start = `Files from folder: ${label}. Included ${files.length} readable files${omitted}.`
  return { content: start + texts.join(''), truncated, ...plainText }
}

async function readText(file: string, room: number) {
  const bytes = await readStart(file, room)
  // A file larger than what was read counts as cut: 700 bytes on disk with 500 read gives
  // truncated.
  const { size } = await stat(file)
  return { content: decodeText(bytes), truncated: size > bytes.length }
}

async function collectTexts(root: string) {
  const files: string[] = []
  let visited = 0
  let isWhole = true
  /** For a limit, and for what nobody may read: one closed folder must not keep the others back. */
  const leaveOut = () => {
    isWhole = false
  }

  const walk = async (folder: string) => {
    const entries = await readdir(folder, { withFileTypes: true })
    for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
      // Both counts are shared by the whole recursion, so a limit met deep down also stops the
      // outer folders at their next entry. They grow by one at a time, so equality is enough.
      if (files.length === mostFiles || visited === mostEntries) return leaveOut()
      visited++
      const path = join(folder, entry.name)
      // Symbolic links are neither directory nor file here, so the walk can't be led in circles.
      // Skipped folders don't count as left out.
      if (entry.isDirectory() && !skippedFolders.has(entry.name)) await walk(path).catch(leaveOut)
      else if (entry.isFile() && isTextFile(entry.name)) {
        // A failed read yields undefined from leaveOut, which the next check passes over.
        const start = await readStart(path, 8192).catch(leaveOut)
        // Programs mostly have no extension, and neither have many notes.
        if (start && !isBinary(start)) files.push(path)
      }
    }
  }
  // A root that can't be read is not caught here and rejects the whole call.
  await walk(root)
  return { files, isWhole }
}
