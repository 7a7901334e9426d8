/*
 * Clears a finding by the repair registered for its fixId, with no choice asked of the user.
 * applyFix looks the fix up in one table and hands it the tools, the finding and the documents
 * read for it. Changes to memory documents go through the repository, where the journal set up by
 * HealthRepairs notes each one for undo. Fixes that change something else call beforeChange
 * themselves. A fix that finds its documents no longer as expected throws, and the caller then
 * takes back whatever was noted.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { localDateContext } from '../../shared/localDateContext.ts'
import { duplicateCombineBlocker } from '../../shared/memory/duplicateCombineBlocker.ts'
import { isInsideFolder } from '../../shared/memory/folderPaths.ts'
import { readFrontmatter } from '../../shared/memory/frontmatter.ts'
import { keepAddedLines } from '../../shared/memory/keepAddedLines.ts'
import { meetingDay } from '../../shared/memory/meetingDay.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { nowFile, protocolVersion } from '../../shared/memory/workspaceLayout.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { WorkspaceManager } from '../../workspace/WorkspaceManager.ts'
import { expectedNow } from '../scans/gatherWorkspaceFacts.ts'
import { consolidateCopies } from './consolidateCopies.ts'
import type { ManagedFiles } from './ManagedFiles.ts'

/** With what a repair works. */
export interface RepairTools {
  workspace: string
  memory: MemoryRepository
  manager: Pick<WorkspaceManager, 'repairManagedInstructions'>
  managedFiles: ManagedFiles
  /** To be called before a change that is none of a memory document, with what undoes it. */
  beforeChange(undoToken?: string): Promise<void>
  /** How many documents the repair may change. */
  most: number
}

/**
 * A fix answers nothing: it makes its changes or throws.
 */
type Fix = (tools: RepairTools, finding: HealthFinding, subjects: MemoryDocument[]) => Promise<void>

/** Makes the repair that a rule has for its finding. */
export function applyFix(
  tools: RepairTools,
  finding: HealthFinding,
  subjects: MemoryDocument[],
): Promise<void> {
  // A fixId that the table does not list ends in the error below, before anything is changed.
  const fix = fixes[finding.fixId ?? '']
  if (fix) return fix(tools, finding, subjects)
  throw new ProductError('unsupported', 'This repair requires user adjudication')
}

/**
 * Keys are the fixId values of findings. The journal and meeting fixes look only at the first
 * subject.
 */
const fixes: Record<string, Fix> = {
  async 'rebuild-derived-index'({ memory, beforeChange }) {
    // Without a token this only asks whether the repair is still wanted; nothing is noted for
    // undo.
    await beforeChange()
    await memory.rebuildDerivedState()
  },

  async 'restore-managed-protocol'({ workspace, memory, manager, managedFiles, beforeChange }) {
    // Read before the repair, because the comparison below needs the version from before it.
    const { protocolVersion: before, folders } = memory.manifest
    // The earlier texts are saved and their token is noted before the manager writes, so a crash
    // in between can still be undone.
    await managedFiles.change(folders.instructions, beforeChange, () =>
      manager.repairManagedInstructions(workspace),
    )
    // The repair has written the new version into the manifest.
    if (before !== protocolVersion) await memory.open(workspace)
  },

  async 'regenerate-now'({ memory }) {
    const { revision } = await memory.readByPath(nowFile)
    const body = expectedNow(memory.snapshot())
    const renew = (text: string) => {
      // Only the part from bodyOffset on is renewed; the frontmatter stays as it is.
      const { bodyOffset } = readFrontmatter(text)
      return text.slice(0, bodyOffset) + keepAddedLines(body, text.slice(bodyOffset))
    }
    await memory.repairTexts([{ path: nowFile, expectedRevision: revision, renew }])
  },

  async 'repair-journal-route'({ memory, most }, _, [entry]) {
    if (!entry) throw new ProductError('conflict', 'The Journal revision is unavailable')
    const { date } = entry.frontmatter
    // A date of "2024-05-07" gives year "2024" and month "05", so the entry belongs at
    // 2024/05/2024-05-07.md in the journal folder. A date that is no string leaves both undefined
    // and fails.
    const [year, month] = typeof date === 'string' ? date.split('-') : []
    if (!year || !month) throw new ProductError('validation-failed', 'Journal date is invalid')
    const destination = `${memory.manifest.folders.journal}/${year}/${month}/${date}.md`
    // With the destination free, moving is enough. Otherwise the two entries have to become one.
    if (!memory.snapshot().some(({ path }) => path === destination)) {
      await memory.move(entry.id, destination, entry.revision)
      return
    }
    const occupant = await memory.readByPath(destination)
    // Merging needs another journal entry of the same date. If the occupant were the entry itself,
    // it would be combined with its own text.
    const isSameDay = occupant.kind === 'journal' && occupant.frontmatter.date === date
    if (!isSameDay || occupant.id === entry.id) {
      const message = 'The journal destination does not match this day.'
      throw new ProductError('conflict', message)
    }
    const retainedBody = `${occupant.markdown}\n\n## Preserved journal entry\n\n${entry.markdown}`
    const documents = [occupant, entry]
    await consolidateCopies(memory, { documents, retainedPath: destination, retainedBody, most })
  },

  async 'repair-meeting-breadcrumb'({ memory }, _, [meeting]) {
    if (!meeting) throw new ProductError('conflict', 'The Meeting ID is unavailable')
    // The meeting's day and today are both worked out in this timezone, so that they can be
    // compared.
    const timezone = memory.timezone()
    // The check may have been made before midnight.
    if (meetingDay(meeting, timezone) !== localDateContext(new Date(), timezone).localDate)
      throw new ProductError('conflict', 'Only a meeting of today is noted automatically.')
    await memory.repairMeetingBreadcrumb(meeting.id)
  },

  async 'consolidate-exact-duplicates'({ memory, most }, _, documents) {
    // Checked again on the documents as they are now, since they may have changed after the scan.
    const blocker = duplicateCombineBlocker(documents)
    if (blocker) {
      const message = 'Exact duplicates changed or now contain distinct references'
      throw new ProductError('conflict', message, { blocker })
    }
    const { journal } = memory.manifest.folders
    // Lowest penalty wins. An "(imported " in the path weighs 2 and a journal entry outside its
    // folder 1, so a misplaced original still beats an imported copy. On a tie the shorter path
    // stays: "notes/Plan.md" (13 characters) before "notes/Plan copy.md" (18). Alphabetical order
    // settles the rest, whatever order the documents come in.
    const penalty = ({ path, kind }: MemoryDocument) =>
      (/\(imported /i.test(path) ? 2 : 0) +
      (kind === 'journal' && !isInsideFolder(journal, path) ? 1 : 0)
    // What programs add to the name of a copy makes it longer than the original's.
    const [retained] = documents.toSorted(
      (a, b) =>
        penalty(a) - penalty(b) || a.path.length - b.path.length || a.path.localeCompare(b.path),
    )
    await consolidateCopies(memory, { documents, retainedPath: retained!.path, most })
  },
}
