/*
 * Writes, patches, moves and deletes items for the model, and takes such changes back by their
 * token. A change has its paths judged by the call's folders and its revision compared with the
 * expected one, then saves an undo record and does the work in the workspace's turn. A delete is a
 * move into the trash. Undo reads the record, judges its paths again and drops it once nothing is
 * left over. Moves in both directions go through moveItem, which may have to leave the source
 * behind and then makes the outcome partial.
 */
import { randomUUID } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import { writeFileAtomically } from '../../../shared/node/storage/writeFileAtomically.ts'
import type { LocalToolArguments, LocalUndoRecord } from '../../../shared/records/localTools.ts'
import type { WorkspaceWriteCoordinator } from '../../../workspace/coordination/WorkspaceWriteCoordinator.ts'
import type { LocalToolCall, LocalToolOutcome } from '../LocalToolOutcome.ts'
import type { CopyStages } from './CopyStages.ts'
import { inspectItem, revisionOf } from './inspectItem.ts'
import { hashFileTree, moveItem } from './moveItem.ts'
import { UndoRecords } from './UndoRecords.ts'

type UndoOf<Operation> = Extract<LocalUndoRecord, { operation: Operation }>

interface Needs {
  /** Its real path. */
  workspace: string
  writes: WorkspaceWriteCoordinator
  stages: CopyStages
}

/**
 * In bytes, and a file of exactly this size still passes. The undo record holds the whole previous
 * file as Base64, where 8,000,000 bytes become 10,666,668 characters.
 */
const largestText = 8_000_000

/**
 * What the model changes in files and folders. The way back is saved before each change, so that a
 * crash leaves none without it.
 */
export class FileChanges {
  #workspace: string
  #writes: WorkspaceWriteCoordinator
  #stages: CopyStages
  #records: UndoRecords

  constructor({ workspace, writes, stages }: Needs) {
    this.#workspace = workspace
    this.#writes = writes
    this.#stages = stages
    this.#records = new UndoRecords(workspace)
  }

  write(
    { path, content, expectedRevision }: LocalToolArguments['file_write'],
    call: LocalToolCall,
  ) {
    // Reading, comparing and replacing share one turn, so that the revision which is compared
    // belongs to the same bytes that go into the undo record.
    return this.#inTurn(call, async () => {
      const target = await call.folders.findToChange(path)
      const previous = await readText(target, 'edit')
      // Without a file this compares null: a call that expects a revision fails when the file is
      // gone, while one that expects none may create it.
      assertRevision(previous && sha256Hex(previous.bytes), expectedRevision)
      const summary = previous ? 'Updated a text file.' : 'Created a text file.'
      return this.#replace(target, previous, content, summary, call)
    })
  }

  patch(given: LocalToolArguments['file_patch'], call: LocalToolCall) {
    return this.#inTurn(call, async () => {
      const target = await call.folders.findToChange(given.path)
      const previous = await readText(target, 'patch')
      if (!previous) throw new ProductError('not-found', 'The item does not exist')
      assertRevision(sha256Hex(previous.bytes), given.expectedRevision)
      const { text, count } = replaceText(decodeExactly(previous.bytes), given)
      const summary = `Applied ${count} text replacement${count === 1 ? '' : 's'}.`
      return this.#replace(target, previous, text, summary, call)
    })
  }

  /**
   * Must be called within a turn, as write and patch do, since it takes none itself.
   */
  async #replace(
    target: string,
    previous: Awaited<ReturnType<typeof readText>>,
    text: string,
    summary: string,
    { folders }: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const undoToken = randomUUID()
    // Known before the text is written, so that the record can hold it. Undo later compares it
    // with the file to see whether anything else was written since.
    const revision = sha256Hex(text)
    const record: LocalUndoRecord = {
      operation: 'write',
      undoToken,
      target,
      existed: previous !== null,
      previousContentBase64: previous?.bytes.toString('base64') ?? null,
      previousMode: previous?.permissions ?? null,
      expectedCurrentRevision: revision,
      createdAt: new Date().toISOString(),
    }
    await this.#recorded(record, () =>
      writeFileAtomically(target, text, undefined, previous?.permissions),
    )
    const targetLabel = folders.labelOf(target)
    const result = { path: targetLabel, revision, undoToken }
    return { result, targetLabel, summary, evidenceHash: revision, undoToken }
  }

  async move(
    { source, destination, expectedRevision }: LocalToolArguments['file_move'],
    call: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const { folders, signal } = call
    const from = await folders.findToChange(source)
    const to = await folders.findToChange(destination)
    await assertPresent(from, 'The source does not exist')
    const revision = await revisionOf(from, signal)
    assertRevision(revision, expectedRevision)
    await folders.places.assertMayMove(from)
    await folders.places.assertMayMove(from, to)

    const undoToken = randomUUID()
    const isPartial = await this.#move(from, to, call, {
      operation: 'move',
      undoToken,
      source: from,
      destination: to,
      sourceRetained: false,
      expectedCurrentRevision: revision,
      createdAt: new Date().toISOString(),
    })
    const labels = { source: folders.labelOf(from), destination: folders.labelOf(to) }
    return {
      result: { ...labels, undoToken, partial: isPartial },
      targetLabel: labels.destination,
      summary: isPartial
        ? 'Copied the item to its destination, but the source could not be removed. Both copies were retained for reconciliation.'
        : 'Moved a local item.',
      evidenceHash: revision,
      undoToken,
      isPartial,
    }
  }

  async delete(
    { path, expectedRevision }: LocalToolArguments['file_delete'],
    call: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const { folders, signal } = call
    const target = await folders.findToChange(path)
    await assertPresent(target, 'The item does not exist')
    const revision = await revisionOf(target, signal)
    assertRevision(revision, expectedRevision)
    await folders.places.assertMayMove(target)

    const undoToken = randomUUID()
    const trashedPath = await this.#records.trashPath(undoToken, target)
    const isPartial = await this.#move(target, trashedPath, call, {
      operation: 'delete',
      undoToken,
      target,
      trashedPath,
      sourceRetained: false,
      createdAt: new Date().toISOString(),
    })
    const targetLabel = folders.labelOf(target)
    return {
      result: { path: targetLabel, undoToken, partial: isPartial },
      targetLabel,
      summary: isPartial
        ? 'Copied the item to recoverable trash, but the original could not be removed. Both copies were retained for reconciliation.'
        : 'Moved a local item to recoverable trash.',
      evidenceHash: revision,
      undoToken,
      isPartial,
    }
  }

  /** Answers whether the source could not be removed. */
  async #move(
    from: string,
    to: string,
    call: LocalToolCall,
    record: UndoOf<'move'> | UndoOf<'delete'>,
  ) {
    const { sourceRetained } = await moveItem(from, to, {
      stages: this.#stages,
      // Lets moveItem choose which part of its work needs the turn. The record is saved within
      // that turn, just before the part runs, and removed again if it fails.
      inTurn: (work) => this.#inTurn(call, () => this.#recorded(record, work)),
    })
    // Saved again under the same token, since undo must then remove the copy and not move it back
    // to where the source still lies.
    if (sourceRetained) await this.#records.save({ ...record, sourceRetained })
    return sourceRetained
  }

  async undo(
    { undoToken }: LocalToolArguments['file_undo'],
    call: LocalToolCall,
  ): Promise<LocalToolOutcome> {
    const record = await this.#records.read(undoToken)
    const isPartial = await this.#takeBack(record, call)
    // Comes last: when taking back is refused or fails, the record stays and the token can be
    // tried again. It also stays while a second copy is left.
    if (!isPartial) await this.#records.remove(undoToken)
    return {
      result: { undoToken, restored: true, partial: isPartial },
      targetLabel: 'Local file change',
      summary: isPartial
        ? 'Restored the local item, but a second copy was retained for reconciliation.'
        : 'Undid a local file change.',
      evidenceHash: sha256Hex(JSON.stringify({ undoToken })),
      isPartial,
    }
  }

  /** Records may have been written by others, so that the paths in them are judged like the model's. */
  async #takeBack(record: LocalUndoRecord, call: LocalToolCall) {
    // Each way answers whether a second copy was left behind, which can't happen for a write.
    switch (record.operation) {
      case 'write':
        return this.#takeBackWrite(record, call)
      case 'move':
        return this.#takeBackMove(record, call)
      case 'delete':
        return this.#takeBackDelete(record, call)
    }
  }

  #takeBackWrite(record: UndoOf<'write'>, call: LocalToolCall) {
    return this.#inTurn(call, async () => {
      const target = await call.folders.findToChange(record.target)
      // A later edit gives another hash, and putting the old bytes back would destroy it. The
      // check shares its turn with the write for the same reason.
      if ((await revisionOf(target)) !== record.expectedCurrentRevision) {
        refuse('The file changed after this action and cannot be undone safely')
      }
      // A file that the change itself created has no earlier content to get back, so it is
      // removed.
      if (record.existed) {
        const bytes = Buffer.from(record.previousContentBase64 ?? '', 'base64')
        // Only the nine permission bits are taken from a record: 0o4755 becomes 0o755. Without a
        // recorded mode, only the owner may read and write.
        const permissions = (record.previousMode ?? 0o600) & 0o777
        await writeFileAtomically(target, bytes, undefined, permissions)
      } else await rm(target)
      return false
    })
  }

  async #takeBackMove(record: UndoOf<'move'>, call: LocalToolCall) {
    const { folders, signal } = call
    const source = await folders.findToChange(record.source)
    const destination = await folders.findToChange(record.destination)
    // The recorded revision may be null, and a null now would match it, so the item's presence is
    // asked for on its own.
    const isThere = (await inspectItem(destination)) !== null
    const revision = await revisionOf(destination, signal)
    if (!isThere || revision !== record.expectedCurrentRevision) {
      refuse('The moved item changed and cannot be restored safely')
    }
    await folders.places.assertMayMove(destination)
    // The source never went away here, so there is nothing to move back and only the copy at the
    // destination has to go.
    if (record.sourceRetained) {
      return this.#removeCopy(destination, source, call, 'The retained source')
    }
    await folders.places.assertMayMove(destination, source)
    return this.#putBack(destination, source, call)
  }

  async #takeBackDelete(record: UndoOf<'delete'>, call: LocalToolCall) {
    const target = await call.folders.findToChange(record.target)
    // Worked out again from the token and the judged target. The trashedPath in the record isn't
    // used, so a changed record can't point undo at some other item.
    const trashed = await this.#records.trashPath(record.undoToken, target)
    await assertPresent(trashed, 'The recoverable item is no longer available')
    if (record.sourceRetained) {
      return this.#removeCopy(trashed, target, call, 'The retained original')
    }
    await call.folders.places.assertMayMove(trashed, target)
    return this.#putBack(trashed, target, call)
  }

  async #putBack(item: string, place: string, call: LocalToolCall) {
    // Something new may have been made there since, such as a file of the same name, and undo must
    // not replace it.
    if (await inspectItem(place)) refuse('The original location is no longer empty')
    const { sourceRetained } = await moveItem(item, place, {
      stages: this.#stages,
      // Saves no record of its own, because the old one stays until undo is through.
      inTurn: (work) => this.#inTurn(call, work),
    })
    return sourceRetained
  }

  /** The original may have lost some of its files before removing it failed. */
  async #removeCopy(copy: string, original: string, call: LocalToolCall, name: string) {
    // The copy may go only when the original is still complete. If a folder of three files lost
    // one before its removal failed, the two hashes differ, undo is refused and the copy stays as
    // the only whole one.
    const isWhole =
      (await inspectItem(original)) !== null &&
      (await hashFileTree(original)) === (await hashFileTree(copy))
    if (!isWhole) refuse(`${name} is no longer available`)
    // Without the force option, a copy that has vanished in the meantime makes undo fail instead
    // of passing unnoticed.
    await this.#inTurn(call, () => rm(copy, { recursive: true }))
    return false
  }

  /**
   * When saving fails, the change never starts. When the change fails, its record goes again, so
   * that no token is left for something that wasn't done.
   */
  async #recorded<T>(record: LocalUndoRecord, change: () => Promise<T>) {
    await this.#records.save(record)
    try {
      return await change()
    } catch (failure) {
      await this.#records.remove(record.undoToken)
      throw failure
    }
  }

  /**
   * The key is the workspace and not the single path, so writes, moves and undos are coordinated
   * with each other even when they touch different files.
   */
  #inTurn<T>({ signal }: LocalToolCall, work: () => Promise<T>) {
    return this.#writes.run(this.#workspace, work, { signal })
  }
}

/** What a file holds that is small enough to be changed; null when there is none. */
async function readText(path: string, purpose: 'edit' | 'patch') {
  const item = await inspectItem(path)
  if (!item) return null
  if (item.type !== 'file') throw new ProductError('unsupported', 'Only text files can be written')
  // The size is compared before reading, so a file above the limit is never loaded into memory.
  if (item.size <= largestText) return { ...item, bytes: await readFile(path) }
  const subject = purpose === 'edit' ? 'The existing text file' : 'The text file'
  throw new ProductError('unsupported', `${subject} is too large to ${purpose} safely`)
}

/** Fails for bytes that are no UTF-8: written back, they would be lost for good. */
function decodeExactly(bytes: Buffer) {
  try {
    // With fatal, bad bytes throw instead of turning into replacement characters. With ignoreBOM,
    // a leading byte order mark stays in the text and is written back with it.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch (cause) {
    const message = 'This file is not UTF-8 text, and a patch would damage it'
    throw new ProductError('unsupported', message, {}, { cause })
  }
}

function replaceText(
  text: string,
  { oldText, newText, replaceAll }: LocalToolArguments['file_patch'],
) {
  // Matches are counted without overlap: 'a-b-c' split at '-' gives three parts and so two
  // matches, while 'aaa' split at 'aa' gives two parts and one match.
  const parts = text.split(oldText)
  const count = parts.length - 1
  if (count === 0) refuse('The text to replace is no longer present')
  if (count > 1 && !replaceAll) {
    refuse('The text occurs more than once; provide a more specific patch or replace all')
  }
  // Joining puts newText in exactly as given, whereas String.replace would give a meaning to signs
  // such as $& in it.
  return { text: parts.join(newText), count }
}

async function assertPresent(path: string, message: string) {
  if (!(await inspectItem(path))) throw new ProductError('not-found', message)
}

function assertRevision(current: string | null, expected: string | undefined) {
  // A call that names no revision goes without this check. A missing item counts as null, which
  // matches no named revision.
  if (expected === undefined || expected === current) return
  refuse('The file changed; read it again before editing')
}

function refuse(message: string): never {
  throw new ProductError('conflict', message)
}
