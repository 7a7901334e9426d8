import { ProductError } from '../../shared/errors/ProductError.ts'
import { setFrontmatterFields } from '../../shared/memory/editFrontmatter.ts'
import { readFrontmatter } from '../../shared/memory/frontmatter.ts'
import type { DescribedDocument, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { memoryLinkText } from '../../shared/memory/memoryLinkText.ts'
import type { AdjudicationOperation } from '../../shared/records/healthAdjudication.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import type { RepairTools } from '../repairs/applyFix.ts'
import { applyResolution } from '../repairs/applyResolution.ts'
import { changedFields, checkRepairOperationPolicy } from './checkRepairOperationPolicy.ts'
import { mergeRetainedStatusContext } from './mergeRetainedStatusContext.ts'

type Change = (text: string) => string

/**
 * Makes the one change that the AI has judged right. Only the places that it concerns are written: all
 * else in the files stays as the user wrote it.
 */
export async function applyOperation(
  tools: RepairTools,
  finding: HealthFinding,
  subjects: MemoryDocument[],
  operation: AdjudicationOperation,
  /** The revision of the document to which a link leads, as the AI saw it. */
  targetRevision?: string,
) {
  const { memory } = tools
  if (operation.type === 'resolve') {
    const target = await memory.readByPath(operation.targetPath)
    if (target.revision !== operation.targetRevision) throw targetChangedError()
    return applyResolution(tools, finding, subjects, operation)
  }
  const documentId = operation.type === 'link' ? operation.sourceId : operation.documentId
  const document = subjects.find(({ id }) => id === documentId)
  if (document?.revision !== operation.expectedRevision) {
    const message = 'Adjudication evidence is stale for the proposed mutation'
    throw new ProductError('conflict', message)
  }
  const target = operation.type === 'link' ? await memory.read(operation.targetId) : undefined
  if (target && target.revision !== targetRevision) throw targetChangedError()
  checkRepairOperationPolicy(finding, document, operation, target)

  const renew: Change = (text) => {
    if (target) return withRelation(text, document, target)
    if (operation.type !== 'patch') return text
    const { markdown } = document
    const body = mergeRetainedStatusContext(finding.ruleId, markdown, operation.markdown)
    const fields = changedFields(document, operation)
    const renewed = body === markdown ? text : withBody(text, body)
    return Object.keys(fields).length ? setFrontmatterFields(renewed, fields) : renewed
  }
  await memory.repairTexts([{ path: document.path, expectedRevision: document.revision, renew }])
}

function targetChangedError() {
  return new ProductError('conflict', 'The selected target changed during review.')
}

/** The line ends and the blank lines at the beginning stay as they are in the file. */
function withBody(text: string, body: string) {
  const { bodyOffset } = readFrontmatter(text)
  const [blankLines] = /^(?:[ \t]*\r?\n)*/.exec(text.slice(bodyOffset))!
  const lines = body.replace(/^(?:[ \t]*\r?\n)+/, '').split(/\r?\n/)
  return text.slice(0, bodyOffset) + blankLines + lines.join(lineEndOf(text))
}

/** A meeting is a record of what was said: what is added names its day. */
export function withRelation(
  text: string,
  { kind, frontmatter }: DescribedDocument,
  target: DescribedDocument,
) {
  const isMeeting = kind === 'meeting'
  const section = [
    ...(isMeeting ? [`## Addendum — ${new Date().toISOString()}`, ''] : []),
    '## Related',
    '',
    `- ${memoryLinkText(target)}`,
    '',
  ]
  const lineEnd = lineEndOf(text)
  const added = text + lineEnd.repeat(/\n$/.test(text) ? 1 : 2) + section.join(lineEnd)
  const { projects } = frontmatter
  const joinsProject = isMeeting && (projects == null || Array.isArray(projects))
  if (!joinsProject) return added
  return setFrontmatterFields(added, { projects: [...new Set([...(projects ?? []), target.id])] })
}

export function lineEndOf(text: string) {
  return text.includes('\r\n') ? '\r\n' : '\n'
}
