/*
 * Checks which skills and aliases get into the catalog, and in what order, on names that are
 * padded, doubled or can't be called.
 */
import { expect, test } from 'vitest'
import { catalogEntries } from './readSkillCatalog.ts'

test('skills are listed by name, once each, with only the names by which they can be called', () => {
  const many = Array.from({ length: 25 }, (_, index) => `w${index}`)
  const skill = (name: string, description = '', aliases?: string[]) => ({
    name,
    description,
    argumentHint: '',
    aliases,
  })
  // The later "weekly" replaces the padded one. Its aliases lose the skill's own name, the one
  // with a space and the second "w0"; of the 25 left, the first 20 stay.
  const entries = catalogEntries([
    skill(' weekly ', 'Old'),
    skill('-hidden'),
    skill('two words'),
    skill('pdf:read', '  Reads.  '),
    skill('weekly', 'x'.repeat(501), ['weekly', 'not this', 'w0', ...many]),
  ])
  expect(entries).toEqual([
    {
      id: 'pdf:read',
      displayName: 'pdf:read',
      description: 'Reads.',
      argumentHint: '',
      aliases: [],
    },
    {
      id: 'weekly',
      displayName: 'weekly',
      description: 'x'.repeat(500),
      argumentHint: '',
      aliases: many.slice(0, 20),
    },
  ])
})
