/*
 * Runs the health rule and referringDocuments on the same small workspace and checks that both
 * choose the same documents. A difference in their filters would change the group revision and
 * make referringDocuments throw.
 */
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { evaluateMemoryHealth } from '../../health-worker/rules/evaluateMemoryHealth.ts'
import { createLinkResolver } from '../../shared/memory/LinkResolver.ts'
import { gatherWorkspaceFacts } from '../scans/gatherWorkspaceFacts.ts'
import { referringDocuments } from './referringDocuments.ts'

test('a missing target is repaired for the documents that the rule has found', async () => {
  const { memory, root } = await openMemory({
    'Notes/One.md': '[[Acme Corp]]',
    'Notes/Deep/Two.md': '[[./acme corp]] [[Acme Corp|the client]]',
    'Notes/Old.md': '---\narchived: true\n---\n[[Acme Corp]]',
    'Notes/Planned.md': '---\nprospectiveLinks: true\n---\n[[Acme Corp]]',
    'Tasks/Call.md': '---\nrecordRole: obligation\n---\n[[Acme Corp]]',
    'Templates/Client.md': '[[Acme Corp]]',
  })
  const documents = await memory.readWhole(memory.snapshot())
  const facts = await gatherWorkspaceFacts(root, memory, memory.snapshot())
  const links = createLinkResolver(documents)
  const missing = evaluateMemoryHealth({ documents, links }, facts, new Date()).filter(
    ({ ruleId }) => ruleId === 'memory.link.unresolved',
  )
  const referring = missing.map((finding) =>
    referringDocuments(memory, finding).documents.map(({ path }) => path),
  )
  // Two.md is in two groups, because its relative link counts as another target than the plain
  // name. Old.md has a group of its own although its link text is the same. The planned, task and
  // template documents appear in none. Both sorts make the order of findings irrelevant.
  expect(referring.map((paths) => paths.sort()).sort()).toEqual([
    ['Notes/Deep/Two.md'],
    ['Notes/Deep/Two.md', 'Notes/One.md'],
    ['Notes/Old.md'],
  ])
})
