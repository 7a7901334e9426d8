/*
 * Checks which skills a typed slash word finds and in what order, and when choosing one replaces
 * the text.
 */
import { expect, test } from 'vitest'
import { applySkill, matchSkills } from './skills.ts'

const makeSkill = (id: string, description = '', aliases: string[] = []) => ({
  id,
  displayName: id,
  description,
  aliases,
  argumentHint: '',
})
/**
 * Each skill fits "plan" in a different way, and they are listed out of order so that the ranking
 * shows.
 */
const skills = [
  makeSkill('summary', 'Says what a plan means'),
  makeSkill('write', '', ['planner']),
  makeSkill('floorplan'),
  makeSkill('Plans'),
  makeSkill('outline', '', ['plan']),
  makeSkill('plan'),
]

test.each([
  ['/', ['summary', 'write', 'floorplan', 'Plans', 'outline', 'plan']],
  ['/Plan', ['plan', 'Plans', 'outline', 'write', 'floorplan', 'summary']],
  ['/none', []],
  [' /plan', []],
  ['/plan ', []],
  ['/home/plan', []],
])('"%s" may mean %j', (text, ids) => {
  // A bare slash fits all equally and keeps their order. White space or a second slash ends the
  // search.
  expect(matchSkills(skills, text).map(({ id }) => id)).toEqual(ids)
})

test('a chosen skill takes the place of its beginning, and of no other text', () => {
  expect(applySkill('/pl', skills[5]!)).toBe('/plan ')
  expect(applySkill('a plan', skills[5]!)).toBe('a plan')
})
