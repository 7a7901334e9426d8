import { declaresTask } from '../memory/documentRoles.ts'
import type { DescribedDocument } from '../memory/memoryDocument.ts'
import { nowFile } from '../memory/workspaceLayout.ts'
import { isCurrentMemoryRecord } from '../records/maintenanceDecisions.ts'
import { isLeftAlone } from './isLeftAlone.ts'

/** Whether a memory review looks at a document: what the user works with, tasks too, until it is closed. */
export function isReviewable(document: DescribedDocument) {
  const { kind, path, frontmatter } = document
  return (
    kind !== 'instruction' &&
    path !== nowFile &&
    isCurrentMemoryRecord(frontmatter) &&
    (declaresTask(frontmatter) || !isLeftAlone(document))
  )
}
