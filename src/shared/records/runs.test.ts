/*
 * Checks the run request and run event schemas side by side, because both carry message text with
 * attachments and apply the same rule against empty messages. The `run` and `envelope` fixtures
 * hold the required surrounding fields, so each case adds just what it examines. The last test
 * sends one sample of each result shape through the artifact union.
 */
import { expect, test } from 'vitest'
import { runRequestSchema } from './runRequests.ts'
import { artifactReferenceSchema, runEventSchema } from './runs.ts'

const attachment = { id: 'a-1', kind: 'file', label: 'Plan.pdf', detail: 'Plans/Plan.pdf' }
const run = { runId: 'run', workspaceId: 'workspace', workspacePath: '/home/ada/Tavrin' }
const envelope = {
  schemaVersion: 1,
  runId: 'run',
  mode: 'interactive',
  sequence: 0,
  occurredAt: '2030-05-01T08:00:00.000Z',
  parentRunId: null,
}

test('a message needs text or an attachment', () => {
  // Both helpers return the issues of a failed parse and undefined after a successful one, so
  // `toBeUndefined` below means the input was accepted.
  const request = (prompt: string, contexts?: object[]) =>
    runRequestSchema.safeParse({ ...run, prompt, contexts }).error?.issues
  const event = (text: string, contexts?: object[]) =>
    runEventSchema.safeParse({ ...envelope, type: 'user', text, contexts }).error?.issues

  expect(request(' \n')).toMatchObject([
    { path: ['prompt'], message: 'Enter a message or add an attachment.' },
  ])
  expect(event(' ', [])).toMatchObject([
    { path: ['text'], message: 'A user message needs text or an attachment.' },
  ])
  // The rule counts attachments and does not look inside them: one with empty content is enough,
  // even beside blank text.
  expect(request(' ', [{ ...attachment, content: '' }])).toBeUndefined()
  expect(event('', [attachment])).toBeUndefined()
})

test('an attachment reads as whole plain text unless it says otherwise', () => {
  const { contexts } = runRequestSchema.parse({
    ...run,
    prompt: '',
    contexts: [{ ...attachment, content: 'Notes' }],
  })
  expect(contexts).toEqual([
    {
      ...attachment,
      content: 'Notes',
      mediaType: 'text/plain',
      encoding: 'utf8',
      truncated: false,
    },
  ])
})

test('each kind of result keeps its own fields', () => {
  const revision = 'a'.repeat(64)
  const file = {
    artifactKind: 'file',
    artifactId: revision,
    revision,
    displayName: 'Plan.pdf',
    relativePath: 'Plans/Plan.pdf',
    mediaType: 'application/pdf',
    operation: 'created',
  }
  const library = {
    itemId: 'item',
    revision,
    displayName: 'Plan.pdf',
    relativePath: 'Plan.pdf',
    mediaType: 'application/pdf',
    contentKind: 'document',
    locator: { kind: 'page', page: 3 },
  }
  const memory = {
    artifactKind: 'memory',
    documentId: 'document',
    revision,
    title: 'Plan',
    displayName: 'plan.md',
    relativePath: 'projects/plan.md',
    operation: 'shown',
  }
  for (const artifact of [file, library, memory]) {
    // Zod objects drop unknown keys by default, so a union member that wrongly accepted another
    // kind could return it with fields missing. Comparing with the whole input exposes that.
    expect(artifactReferenceSchema.parse(artifact)).toEqual(artifact)
  }
})
