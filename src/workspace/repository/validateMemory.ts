/*
 * Goes through the indexed documents once and returns one flat list of issues, in the order of the
 * index. Only the map of ids to paths carries anything from one document to the next; the rest is
 * judged from the document itself and from whether the index resolves its links. The helpers
 * return bare problems, and the exported function fills in the fields they leave out.
 */
import type { IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import type { MemoryValidationIssue } from '../../shared/records/memoryRepository.ts'
import { obligationSchema } from '../../shared/records/tasks.ts'
import type { MemoryIndex } from './MemoryIndex.ts'

type Problem = Pick<MemoryValidationIssue, 'id' | 'code' | 'message'> &
  Partial<MemoryValidationIssue>

/** What is certainly or possibly wrong with the documents as they are indexed. */
export function validateMemory(index: MemoryIndex): MemoryValidationIssue[] {
  const pathsById = new Map<string, string>()
  return index.documents.all().flatMap((document) => {
    const { id, path, links } = document
    const otherPath = pathsById.get(id)
    // The first document with an id keeps its entry. Of three with the same id, the second and
    // third both name the path of the first, which gets no issue itself.
    if (!otherPath) pathsById.set(id, path)
    const unresolved = links.filter((link) => !index.links.resolve(link, document))
    const problems: Problem[] = [
      ...(otherPath ? [duplicateId(id, path, otherPath)] : []),
      ...unresolved.map((link) => brokenLink(id, link)),
      ...documentProblems(document),
    ]
    // The problem is spread last, so its own values win over these defaults: an orphan note ends
    // as a candidate, and a wrong journal path as fixable.
    return problems.map((problem) => ({
      severity: 'certain' as const,
      documentId: id,
      path,
      fixable: false,
      ...problem,
    }))
  })
}

function duplicateId(id: string, path: string, otherPath: string): Problem {
  const message = `Duplicate ID also used by ${otherPath}`
  return { id: `duplicate:${id}:${path}`, code: 'duplicate-id', message }
}

function brokenLink(id: string, link: string): Problem {
  const message = `Unresolved wikilink: ${link}`
  return { id: `broken:${id}:${link}`, code: 'broken-link', message }
}

function documentProblems({ id, path, kind, frontmatter, links }: IndexedDocument): Problem[] {
  const { date, recordRole, obligation } = frontmatter
  const isTask = recordRole === 'obligation'
  const problems: Problem[] = []
  // The date may stand anywhere in the path, in a folder or in the file name. A date that is not a
  // string is passed over.
  if (kind === 'journal' && typeof date === 'string' && !path.includes(date))
    problems.push({
      id: `journal-path:${id}`,
      code: 'wrong-journal-path',
      message: 'Journal date does not match its path.',
      fixable: true,
    })
  if (isTask && !obligationSchema.safeParse(obligation).success)
    problems.push({
      id: `malformed-obligation:${id}`,
      code: 'malformed-obligation',
      message: 'This task remains readable, but its structured task record is malformed.',
    })
  // Links count here whether they resolve or not, so a note whose only link is broken gets that
  // issue and not this one.
  if (kind === 'note' && !links.length && !isTask)
    problems.push({
      id: `orphan:${id}`,
      code: 'orphan-note',
      message: 'This note has no explicit relationships.',
      severity: 'candidate',
    })
  return problems
}
