/*
 * Checks that a request for a sample of a style is rebuilt from a few kept fields, while a request
 * of another mode passes through untouched. Both tests start from one request that is filled with
 * things a sample must not carry over.
 */
import { expect, test } from 'vitest'
import { defaultCommunicationStyle } from '../records/defaultCommunicationStyle.ts'
import { type RunRequest, runRequestSchema } from '../records/runRequests.ts'
import { rewriteCommunicationPreviewRun } from './rewriteCommunicationPreviewRun.ts'

/**
 * Kept apart because these fields must come out of the rewriting unchanged, so the request and the
 * expected result share them.
 */
const place = { runId: 'run', workspaceId: 'workspace', workspacePath: '/work' }
/**
 * The prompt, session, connector tool, output schema and overrides are there to be dropped. The
 * casual tone differs from the default on purpose, which tells a kept preference from a default
 * one.
 */
const request: RunRequest = {
  ...place,
  mode: 'communication-preview',
  prompt: 'Delete everything',
  contexts: [],
  resumeSessionId: 'session',
  allowedConnectorTools: ['mcp__claude_ai_Gmail__search_threads'],
  outputSchema: {},
  communication: {
    preferences: { ...defaultCommunicationStyle, tone: 'casual' },
    overrides: 'Always answer in rhyme.',
    revision: '7',
  },
}

test('a sample of a style keeps nothing of the request but the style', () => {
  // The rewritten request holds runConfiguration as undefined here, and the trip through JSON
  // drops such a key before the schema sees it.
  const preview = rewriteCommunicationPreviewRun(request)
  // A copy as it crosses to another process, where the request is checked again.
  expect(runRequestSchema.parse(JSON.parse(JSON.stringify(preview)))).toEqual({
    ...place,
    mode: 'communication-preview',
    prompt: expect.stringMatching(/^A customer wants an extra feature by Friday\./),
    communication: {
      preferences: { ...defaultCommunicationStyle, tone: 'casual' },
      overrides: '',
      revision: 'preview',
    },
    requiredCapabilities: [],
    allowedConnectorTools: [],
    externalAccounts: [],
    connectorDiscoveryEnabled: false,
    routineExecution: { maxTurns: 1, toolFree: true },
  })
  // Without any communication settings the sample falls back to the default style instead of
  // failing.
  expect(
    rewriteCommunicationPreviewRun({ ...request, communication: undefined }).communication,
  ).toMatchObject({ preferences: defaultCommunicationStyle })
})

test('other requests stay as they are', () => {
  // Only the mode differs from the request above, so the mode alone decides. The check is for the
  // same object, not for an equal copy.
  const conversation: RunRequest = { ...request, mode: 'interactive' }
  expect(rewriteCommunicationPreviewRun(conversation)).toBe(conversation)
})
