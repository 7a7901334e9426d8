import { Parser } from 'htmlparser2'

/** No page has it. */
const tagMark = '\0'

/**
 * The words of a web page, with a space in place of each tag and without: a bold word may have a comma
 * behind it, while columns have nothing between them. In one pass, for a page may be made to hold up all
 * that runs beside it.
 */
export function pageTexts(page: string) {
  const parts: string[] = []
  let hidden = 0
  const isHidden = (tag: string) => tag === 'script' || tag === 'style'
  const parser = new Parser({
    onopentag(tag) {
      parts.push(tagMark)
      if (isHidden(tag)) hidden += 1
    },
    onclosetag(tag) {
      parts.push(tagMark)
      if (isHidden(tag)) hidden -= 1
    },
    ontext(text) {
      if (!hidden) parts.push(text)
    },
  })
  parser.end(page)
  const text = parts.join('')
  return [' ', ''].map((space) => text.replaceAll(tagMark, space).replace(/\s+/g, ' ').trim())
}
