import { randomUUID } from 'node:crypto'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { supportChangedError } from './readSubjects.ts'
import { referringDocuments } from './referringDocuments.ts'

const mostSources = 12
const mostLines = 4
const longestLine = 1200

/**
 * Gives a link without a target a note that tells where it was used. The note has the missing name as
 * an alias, so that the links lead there as they are, and to a page of that name as soon as there is
 * one.
 */
export async function preserveReference(memory: MemoryRepository, finding: HealthFinding) {
  const { linkTarget } = finding
  const { documents } = referringDocuments(memory, finding)
  if (!linkTarget || !documents.length) throw new Error('Reference evidence missing')
  const quoted = documents.slice(0, mostSources)
  const sources = await memory.readWhole(quoted)
  if (quoted.some(({ revision }, index) => sources[index]?.revision !== revision))
    throw supportChangedError()
  const folder = `${memory.manifest.folders.notes}/_references`
  const usual = `${folder}/${sha256Hex(linkTarget).slice(0, 24)}.md`
  const isTaken = memory.snapshot().some(({ path }) => path === usual)
  const path = isTaken ? usual.replace(/\.md$/, `-${randomUUID()}.md`) : usual
  const title = withoutLinks(linkTarget.slice(linkTarget.lastIndexOf('/') + 1))
  await memory.create({
    kind: 'note',
    title,
    path,
    frontmatter: {
      generated: true,
      aliases: [linkTarget],
      recoveredReference: linkTarget,
      referenceSources: documents.map(({ path, revision }) => ({ path, revision })),
    },
    markdown: [
      `# ${title}`,
      `Reference recovered from existing memory: \`${withoutLinks(linkTarget)}\`. The original target is unavailable; this record preserves its source context, not verified facts about a new entity.`,
      ...sources.map((document) => sourceSection(document, linkTarget)),
    ].join('\n\n'),
  })
}

function sourceSection({ path, markdown }: MemoryDocument, linkTarget: string) {
  const lines = markdown
    .split('\n')
    .filter((line) => line.includes(linkTarget))
    .slice(0, mostLines)
    .map((line) => `> ${withoutLinks(line).slice(0, longestLine)}`)
  return `## Source\n\n[[${path.replace(/\.md$/i, '')}]]\n\n${lines.join('\n')}`
}

/** A quoted link would be missing its target here, too. */
function withoutLinks(text: string) {
  return text.replaceAll('[[', '[').replaceAll(']]', ']').replaceAll('`', "'")
}
