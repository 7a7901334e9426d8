import * as z from 'zod'
import { recordDigest } from '../shared/node/supervision/recordDigest.ts'
import { parseJson } from '../shared/parseJson.ts'
import type { WorkingPicture } from '../shared/records/workingPicture.ts'
import type { CompletionCheck } from '../supervision/completion/CompletionVerifier.ts'
import { isUsers } from './priorityTexts.ts'
import type { WorkingPictureService } from './WorkingPictureService.ts'

const capturedSchema = z.array(z.tuple([z.string(), z.string()]))

/** Under this name the user's own priorities are noted before the work, and in its receipt. */
export const preserved = 'preservedPriorities'

/** They are prepared when the note still holds what was saved, with all that the user had stated. */
export function prioritiesCheck(picture: Pick<WorkingPictureService, 'read'>): CompletionCheck {
  return {
    async capture() {
      const { priorities = [] } = (await picture.read()) ?? {}
      const own = priorities.filter(isUsers).map((each) => [each.id, recordDigest(each)])
      return { [preserved]: JSON.stringify(own) }
    },
    async verify({ work, receipt }) {
      const { stepId, outputReferences } = receipt
      const [noteId, revision, localDate] = outputReferences ?? []
      const saved = await picture.read()
      if (!saved || saved.noteId !== noteId) return unproven('needs-recovery', stepId)
      if (saved.revision !== revision) return unproven('superseded', stepId)
      if (saved.stale || saved.localDate !== localDate) return unproven('needs-recovery', stepId)
      // The user may have changed them since, while the AI was still at work.
      const isAsBefore = receipt.outputRevisions?.[preserved] === digestOfOwn(saved)
      if (!isAsBefore && !holdsAll(saved, work.expectedRevisions[preserved]))
        return unproven('uncertain-effects', 'protected-priorities-changed')
      const evidence = [saved.revision, saved.inputRevision]
      return { status: 'verified', evidence, targets: receipt.completedTargetIds }
    },
  }
}

/** Of the user's own priorities, as they stood just before a preparation saved its result. */
export function digestOfOwn({ priorities }: Pick<WorkingPicture, 'priorities'>) {
  return recordDigest(priorities.filter(isUsers))
}

function holdsAll({ priorities }: WorkingPicture, captured = '[]') {
  const digests = new Map(priorities.map((each) => [each.id, recordDigest(each)]))
  return capturedSchema
    .parse(parseJson(captured))
    .every(([id, digest]) => digests.get(id) === digest)
}

function unproven(status: 'needs-recovery' | 'superseded' | 'uncertain-effects', evidence: string) {
  return { status, evidence, targets: [] }
}
