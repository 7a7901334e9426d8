import { replaceFrontmatterTexts } from './editFrontmatter.ts'
import { readFrontmatter } from './frontmatter.ts'
import { rewriteWikiLinks } from './wikiLinks.ts'

/** Fields whose texts are links without brackets. */
const linkFields = new Set(['relationships', 'people', 'projects'])

/**
 * Gives the links of a memory text new targets. All else stays, character for character, and so does
 * what the reader sees: a link that showed its old target goes on showing it.
 */
export function replaceLinks(text: string, newTarget: (target: string) => string) {
  const { bodyOffset } = readFrontmatter(text)
  const head = replaceFrontmatterTexts(text.slice(0, bodyOffset), (value, field) =>
    linkFields.has(field) && !value.includes('[[')
      ? newTarget(value)
      : rewriteWikiLinks(value, newTarget),
  )
  const body = rewriteWikiLinks(text.slice(bodyOffset), (target, bar) => {
    const replacement = newTarget(target)
    return replacement === target || !bar ? replacement : `${replacement}${bar}${target}`
  })
  return head + body
}
