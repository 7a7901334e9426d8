/*
 * Feeds one workspace with every kind of source to the function and checks the resulting provider
 * list, including its order.
 */
import { expect, test } from 'vitest'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { providersInUse } from './providersInUse.ts'

test('a workspace works with the providers of all that is not put away', () => {
  const conversation = (providerId: string, trashedAt: string | null = null) => ({
    runProfile: defaultRunProfile(providerId),
    archivedAt: null,
    trashedAt,
  })
  // "c" is left out because its conversation is trashed, the null routine adds nothing, and the
  // second "a" merges with the default.
  const used = providersInUse({
    profiles: {
      defaultProfile: defaultRunProfile('a'),
      conversationOverride: null,
      backgroundOverride: defaultRunProfile('b'),
    },
    routines: [{ runProfile: null }],
    conversations: [conversation('c', '2030-05-01T08:00:00Z'), conversation('a')],
    active: [defaultRunProfile('d')],
  })
  expect(used).toEqual(['a', 'b', 'd'])
})
