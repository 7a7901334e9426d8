/*
 * Takes a fresh tracker through the events of a run and checks the reason it gives for having read
 * nothing. "incomplete-coverage" stands for runs that could have read, "connector-unavailable" for
 * those that found no way to.
 */
import { expect, test } from 'vitest'
import { ConnectorDiscoveryTracker } from './ConnectorDiscoveryTracker.ts'

const mail = 'mcp__claude_ai_Gmail__search_threads'
type Steps = (tracker: ConnectorDiscoveryTracker) => void

test.each<{ name: string; allowed?: string[]; steps: Steps; failure: string | null }>([
  {
    name: 'could search and never did',
    // The other tool matches nothing that is allowed, so the unused ToolSearch alone decides.
    steps: (tracker) => tracker.initialized(['ToolSearch', 'mcp__other__tool']),
    failure: 'incomplete-coverage',
  },
  {
    name: 'saw a tool by its wildcard and left it alone',
    allowed: ['mcp__claude_ai_Gmail__*'],
    steps: (tracker) => tracker.discovered([mail]),
    failure: 'incomplete-coverage',
  },
  {
    name: 'failed to search',
    // One failed search is enough, even though no ToolSearch was announced.
    steps: (tracker) => {
      tracker.searching()
      tracker.searchFailed()
    },
    failure: 'incomplete-coverage',
  },
  { name: 'had no way to search', steps: () => {}, failure: 'connector-unavailable' },
  {
    name: 'searched in vain',
    // The found name only begins like the allowed one. Without a wildcard that is no match.
    steps: (tracker) => {
      tracker.initialized(['ToolSearch'])
      tracker.searching()
      tracker.discovered([`${mail}_later`])
    },
    failure: 'connector-unavailable',
  },
  { name: 'tried to read', steps: (tracker) => tracker.attempted(), failure: null },
  { name: 'had nothing to read', allowed: [], steps: () => {}, failure: null },
])('a run that $name: $failure', ({ allowed = [mail], steps, failure }) => {
  const tracker = new ConnectorDiscoveryTracker(allowed)
  steps(tracker)
  expect(tracker.readFailure).toBe(failure)
})
