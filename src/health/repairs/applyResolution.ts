/*
 * Carries out a choice by giving documents new ids, leading links elsewhere or combining several
 * documents into one. applyResolution first matches the action with the finding's rule. The two
 * actions for unresolved links then go their own way, while the others look up their target among
 * the subjects. The helpers here check that the documents still fit the choice before they change
 * anything. Edits in place go through repairTexts with the revision that was read, and combining
 * goes through consolidateCopies with the limit from the tools.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { linkKey } from '../../shared/health/textKeys.ts'
import {
  replaceFrontmatterTexts,
  setFrontmatterFields,
} from '../../shared/memory/editFrontmatter.ts'
import { linkPath } from '../../shared/memory/linkPath.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { replaceLinks } from '../../shared/memory/replaceLinks.ts'
import type { HealthFinding, HealthResolutionChoice } from '../../shared/records/memoryHealth.ts'
import { calendarDateSchema } from '../../shared/records/scalars.ts'
import type { RepairTools } from './applyFix.ts'
import { assertWithinLimit, consolidateCopies } from './consolidateCopies.ts'
import { preserveReference } from './preserveReference.ts'
import { referringDocuments } from './referringDocuments.ts'

/** What the user, or the AI, chose for a finding that no rule can settle. */
export type Resolution =
  | Pick<HealthResolutionChoice, 'action' | 'targetPath'>
  | { action: 'merge-related'; targetPath: string }
  | { action: 'retarget-missing'; targetPath: string; targetRevision: string }
  | { action: 'preserve-reference' }

/** The rule to whose findings each choice belongs. */
export const resolvableRules: Record<Resolution['action'], string> = {
  'resolve-identity': 'memory.id.duplicate',
  'choose-link-target': 'memory.link.ambiguous',
  'combine-copies': 'memory.content.exact-duplicate',
  'merge-related': 'memory.content.likely-duplicate',
  'retarget-missing': 'memory.link.unresolved',
  'preserve-reference': 'memory.link.unresolved',
}

/** Fails when the choice is none for this finding, before anything is changed. */
export async function applyResolution(
  tools: RepairTools,
  finding: HealthFinding,
  subjects: MemoryDocument[],
  resolution: Resolution,
) {
  // For example, "combine-copies" sent for a "memory.link.ambiguous" finding stops here, because
  // the table ties it to "memory.content.exact-duplicate".
  if (resolvableRules[resolution.action] !== finding.ruleId)
    throw new ProductError('validation-failed', 'This resolution does not match the finding.')
  // Both actions for unresolved links must leave before the lookup below: one has no targetPath,
  // and the other reads its target from memory instead of the subjects.
  if (resolution.action === 'preserve-reference') return preserveReference(tools.memory, finding)
  if (resolution.action === 'retarget-missing') return retarget(tools, finding, resolution)

  // For a link choice the subjects include the referring memory, too, so chooseLinkTarget has to
  // refuse that one itself.
  const target = subjects.find(({ path }) => path === resolution.targetPath)
  if (!target) throw new ProductError('validation-failed', 'Choose one of the displayed memories.')
  switch (resolution.action) {
    case 'resolve-identity':
      return giveOwnIds(tools, subjects, target)
    case 'choose-link-target':
      return chooseLinkTarget(tools, finding, subjects, target)
    case 'combine-copies':
      return combineCopies(tools, subjects, target)
    case 'merge-related':
      return mergeRelated(tools, subjects, target)
  }
}

async function giveOwnIds(
  { memory }: RepairTools,
  subjects: MemoryDocument[],
  keeper: MemoryDocument,
) {
  // All must still share one id. A document that has got its own in the meantime would otherwise
  // lose it for nothing.
  if (subjects.some(({ id }) => id !== keeper.id))
    throw new ProductError('conflict', 'The identity conflict has changed.')
  // Compared as objects, since the ids are all the same here. This works because the keeper was
  // found in this very array.
  const others = subjects.filter((document) => document !== keeper)
  await memory.repairTexts(
    others.map(({ path, revision, id: oldId }) => ({
      path,
      expectedRevision: revision,
      renew(text) {
        // Made for each text: of three documents with one id, the keeper retains it and the other
        // two get a new one each.
        const id = randomUUID()
        // A task is known by the id in its record, too.
        const inRecord = replaceFrontmatterTexts(text, (value, field) =>
          field === 'obligation' && value === oldId ? id : value,
        )
        // Applied to the text whose obligation is already renewed, so that both fields carry the
        // same new id.
        return setFrontmatterFields(inRecord, { id })
      },
    })),
  )
}

async function chooseLinkTarget(
  { memory }: RepairTools,
  { linkTarget }: HealthFinding,
  [referring]: MemoryDocument[],
  target: MemoryDocument,
) {
  // The first subject is the memory that holds the link; the rest compete to be its target.
  if (!referring || target === referring) {
    const message = 'Choose a competing target, not the referring memory.'
    throw new ProductError('validation-failed', message)
  }
  if (!linkTarget) {
    const message = 'The full link is unavailable. Open the referring memory to edit it.'
    throw new ProductError('unsupported', message)
  }
  const { path, revision } = referring
  // "Plan" and "plan" are one finding.
  const key = linkKey(linkTarget, path)
  // Both keys are made with the path of the referring memory, so they are comparable. Links with
  // another key are returned unchanged.
  const newTarget = (link: string) => (linkKey(link, path) === key ? linkPath(target.path) : link)
  const renew = (text: string) => replaceLinks(text, newTarget)
  await memory.repairTexts([{ path, expectedRevision: revision, renew }])
}

async function combineCopies(
  { memory, most }: RepairTools,
  documents: MemoryDocument[],
  { path: retainedPath }: MemoryDocument,
) {
  // Line endings and trailing whitespace do not count as a difference: "Plan\r\n" and "Plan\n"
  // both become "Plan".
  const bodies = documents.map(({ markdown }) => markdown.replaceAll('\r\n', '\n').trimEnd())
  const ids = documents.map(({ id }) => id)
  // Ids a, b, a make a set of 2 for 3 documents, so they are refused. Shared ids are a conflict of
  // their own, which "resolve-identity" settles.
  if (new Set(bodies).size > 1 || new Set(ids).size < ids.length) {
    const message = 'Only copies with identical bodies and distinct IDs can be combined.'
    throw new ProductError('conflict', message)
  }
  await consolidateCopies(memory, { documents, retainedPath, most })
}

async function mergeRelated(
  { memory, most }: RepairTools,
  documents: MemoryDocument[],
  target: MemoryDocument,
) {
  const { kind } = target
  const isSupported = ['person', 'project', 'note', 'journal'].includes(kind)
  // One document of another kind is enough to refuse the whole merge.
  if (!isSupported || documents.some((document) => document.kind !== kind)) {
    const message = 'Related consolidation requires supported records of the same kind.'
    throw new ProductError('unsupported', message)
  }
  // For journal entries the chosen target may give way to the entry that already lies at the path
  // of its day.
  const retained = kind === 'journal' ? journalOfTheDay(memory.manifest, documents, target) : target
  const others = documents.filter((document) => document !== retained)
  // The retained text comes first, then each other text under a heading with its old path, so that
  // its origin can still be seen after the merge.
  const retainedBody = [
    retained.markdown,
    ...others.map(({ path, markdown }) => `## Preserved content from ${path}\n\n${markdown}`),
  ].join('\n\n')
  await consolidateCopies(memory, { documents, retainedPath: retained.path, retainedBody, most })
}

/** The one among the entries of a day that lies where the entry of this day belongs. */
function journalOfTheDay(
  { folders }: RepairTools['memory']['manifest'],
  entries: MemoryDocument[],
  target: MemoryDocument,
) {
  // An entry without a date adds undefined to the set. Beside a dated entry that makes two values,
  // and if none has a date, parsing fails; both are refused.
  const dates = new Set(entries.map(({ frontmatter }) => frontmatter.date))
  const date = calendarDateSchema.safeParse([...dates][0]).data
  if (dates.size > 1 || !date) {
    const message = 'Journal consolidation requires the same valid calendar date.'
    throw new ProductError('unsupported', message)
  }
  const [year, month] = date.split('-')
  // For "2024-05-07" this is 2024/05/2024-05-07.md in the journal folder. If no entry lies there,
  // the chosen target is retained.
  const canonicalPath = `${folders.journal}/${year}/${month}/${date}.md`
  return entries.find(({ path }) => path === canonicalPath) ?? target
}

/** Leads the links to a missing target to a document that has another name. */
async function retarget(
  { memory, most }: RepairTools,
  finding: HealthFinding,
  { targetPath, targetRevision }: { targetPath: string; targetRevision: string },
) {
  const target = await memory.readByPath(targetPath)
  // The choice was made for one revision of the target, so after an edit it no longer counts.
  if (target.revision !== targetRevision)
    throw new ProductError('conflict', 'The selected target changed during review.')
  const { documents, belongs } = referringDocuments(memory, finding)
  // Checked before the first text is changed. The limit is 10,000 documents for a repair the user
  // chose and 50 for any other.
  assertWithinLimit(documents.length, most)
  await memory.repairTexts(
    documents.map((document) => ({
      path: document.path,
      expectedRevision: document.revision,
      // The test takes the document along with the link, and links that do not belong to the
      // finding stay as they are.
      renew: (text) =>
        replaceLinks(text, (link) => (belongs(link, document) ? linkPath(targetPath) : link)),
    })),
  )
}
