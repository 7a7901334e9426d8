/*
 * Pairs a provider, a display name and ids with the name that should be shown.
 */
import { expect, test } from 'vitest'
import { formatModelDisplayName } from './formatModelDisplayName.ts'

// The rows cover a missing version, an outdated one ('Opus 4' becomes 'Opus 4.1'), an alias
// explained by its resolved id, and a name that shares no word with its model and so gets the
// model appended. ' Default ' and 'o3' have ids that no pattern matches, so they are merely
// trimmed.
test.each([
  ['anthropic', 'Sonnet', 'claude-sonnet-4-5-20250929', undefined, 'Sonnet 4.5'],
  ['anthropic', 'Opus 4', 'claude-opus-4-1', undefined, 'Opus 4.1'],
  [
    'anthropic',
    'Default (recommended)',
    'default',
    'claude-opus-4-1-20250805',
    'Default (recommended) · Opus 4.1',
  ],
  ['anthropic', 'Sonnet (1M context)', 'claude-sonnet-4-5[1m]', null, 'Sonnet 4.5 (1M context)'],
  ['anthropic', 'sonnet 1M', 'sonnet[1m]', 'claude-sonnet-4-20250514[1m]', 'sonnet 4 1M'],
  ['anthropic', 'Claude Haiku', 'claude-3-5-haiku-latest', undefined, 'Claude Haiku 3.5'],
  ['anthropic', ' Default ', 'default', undefined, 'Default'],
  ['openai', 'gpt-5.1-codex-mini', 'gpt-5.1-codex-mini', undefined, 'GPT-5.1 Codex Mini'],
  ['openai', 'Codex', 'gpt-5-codex', undefined, 'GPT-5 Codex'],
  ['openai', 'Fast model', 'gpt-4o-mini-2024-07-18', undefined, 'Fast model · GPT-4o Mini'],
  ['openai', 'o3', 'o3', undefined, 'o3'],
])('%s: %s (%s, %s) is shown as %s', (provider, displayName, modelId, resolvedId, shown) => {
  expect(formatModelDisplayName(provider, displayName, modelId, resolvedId)).toBe(shown)
})
