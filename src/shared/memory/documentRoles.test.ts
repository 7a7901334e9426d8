/*
 * Checks how a document's role, lifecycle and state in words follow from its path, front matter
 * and body, with rows where two clues compete or a near miss must not count.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import {
  classifyArtifactRole,
  memoryLifecycle,
  memoryRecordRole,
  narrativeStatus,
} from './documentRoles.ts'

// An unknown `recordRole` still hides `memoryRole`, so that row falls through to its path. An
// empty `due` counts because the key's presence is enough, while "Indecision" fails for want of a
// slash before "decision".
test.each([
  ['Notes/Decisions.md', '', 'decision'],
  ['Notes/Indecision.md', '', undefined],
  ['Decision/Lease.md', '---\nrecordRole: obligation\n---\n', 'obligation'],
  ['Decision/Lease.md', '---\nrecordRole: other\nmemoryRole: planning\n---\n', 'decision'],
  ['Notes/Call.md', '---\ndue:\n---\n', 'commitment'],
  ['Notes/Call.md', 'Talk\n\n## Follow-ups with Ada\n', 'commitment'],
  ['Notes/Sources/Report.md', '', 'reference'],
  ['Notes/Week.md', '---\ntype: Weekly\n---\n', 'planning'],
])('record role of %s with %j', (path, text, role) => {
  expect(memoryRecordRole(memoryDocument(path, text))).toBe(role)
})

// A declared lifecycle outranks a closed status, and `archived` has to be the boolean, not the
// text "true".
test.each([
  ['status: Closed', 'archived'],
  ['status: closed\nlifecycle: generated', 'generated'],
  ['archived: true', 'archived'],
  ['archived: "true"', 'active'],
])('lifecycle with %j', (frontmatter, lifecycle) => {
  const document = memoryDocument('Notes/A.md', `---\n${frontmatter}\n---\n`)
  expect(memoryLifecycle(document)).toBe(lifecycle)
})

test('the state in words is the first field that says something', () => {
  const text = '---\nnarrativeStatus: " "\ncurrentState: Waiting for Ada\n---\n'
  expect(narrativeStatus(memoryDocument('Notes/A.md', text))).toBe('Waiting for Ada')
})

// A declared role beats the file name. "Resources" is no source folder, since "sources" must begin
// a path segment.
test.each([
  ['Notes/Now.md', { artifactRole: 'canonical' }, 'canonical'],
  ['Notes/Board.base', {}, 'view-definition'],
  ['CLAUDE.md', {}, 'instruction'],
  ['Instructions/System-Prompt.md', {}, 'instruction'],
  ['Notes/Meeting Template.md', {}, 'template'],
  ['Projects\\README.md', {}, 'navigation'],
  ['Now.md', {}, 'summary'],
  ['sources/Report.pdf.source.md', {}, 'source'],
  ['Notes/Resources/Report.md', {}, 'canonical'],
])('artifact role of %s with %j', (path, frontmatter, role) => {
  expect(classifyArtifactRole(path, frontmatter)).toBe(role)
})
