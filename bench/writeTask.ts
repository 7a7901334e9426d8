/*
 * Writes one made-up task as a Markdown file, whose frontmatter holds the whole record and whose
 * body is rendered from the same object. The file is named after the index, so the same index
 * writes the same file again.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { renderFrontmatterDocument } from '../src/shared/memory/frontmatter.ts'
import type { Obligation } from '../src/shared/records/tasks.ts'
import { renderTaskMarkdown } from '../src/tasks/documents/renderTaskMarkdown.ts'
import { newTask } from '../src/tasks/TaskService.ts'
import { makeNewTask, makeSource } from '../test/support/makeTasks.ts'

/** One of six a day, of which the last 60 are still open. */
export function writeTask(notes: string, index: number, now: Date) {
  const obligationId = `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`
  // Index 6 lies 24 hours before now, and index 59, the last open one, 236 hours.
  const time = new Date(now.getTime() - index * 4 * 3_600_000).toISOString()
  const isOpen = index < 60
  // Later parts win over what newTask and makeNewTask set. A closed task is closed at the moment
  // it was committed.
  const task: Obligation = {
    ...newTask(obligationId, time),
    ...makeNewTask({ text: `Call number ${index} about the ${index % 7} reports` }),
    committedAt: time,
    origin: 'extracted',
    ...(!isOpen && { state: 'done', closedAt: time }),
    sources: [makeSource(`Task ${index}`, { providerItemId: `thread-${index}` })],
  }
  const frontmatter = {
    recordRole: 'obligation',
    artifactRole: 'canonical',
    obligation: task,
    id: obligationId,
    type: 'note',
    schemaVersion: 1,
    createdAt: time,
    updatedAt: time,
  }
  const text = renderFrontmatterDocument(frontmatter, renderTaskMarkdown(task))
  writeFileSync(join(notes, `${obligationId}.md`), text)
}
