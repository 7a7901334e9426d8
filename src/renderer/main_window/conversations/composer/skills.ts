import type { SkillCatalogEntry } from '../../../../shared/records/runtimeStatus.ts'

/** The beginning of a skill's name, when the user has written nothing else. */
export function skillQuery(text: string) {
  return /^\/[^\s/]*$/.test(text) ? text.slice(1).toLocaleLowerCase() : null
}

/** The skills that the user may mean, best first. */
export function matchSkills(skills: readonly SkillCatalogEntry[], text: string, limit = 10) {
  const word = skillQuery(text)
  if (word === null) return []
  return skills
    .map((skill) => ({ skill, rank: matches(skill, word).indexOf(true) }))
    .filter(({ rank }) => rank >= 0)
    .sort((a, b) => a.rank - b.rank)
    .slice(0, limit)
    .map(({ skill }) => skill)
}

/** How the word may fit the skill, the best way first. */
function matches(skill: SkillCatalogEntry, word: string) {
  const id = skill.id.toLowerCase()
  const aliases = skill.aliases.map((alias) => alias.toLowerCase())
  return [
    word === '' || id === word,
    id.startsWith(word),
    aliases.includes(word),
    aliases.some((alias) => alias.startsWith(word)),
    id.includes(word),
    skill.description.toLowerCase().includes(word),
  ]
}

export const applySkill = (text: string, { id }: SkillCatalogEntry) =>
  skillQuery(text) === null ? text : `/${id} `
