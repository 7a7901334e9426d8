import { Parser } from 'htmlparser2'

/** The words of a web page. In one pass, for a page may be made to hold up all that runs beside it. */
export function pageText(page: string) {
  const texts: string[] = []
  let hidden = 0
  const isHidden = (tag: string) => tag === 'script' || tag === 'style'
  const parser = new Parser({
    onopentag: (tag) => {
      if (isHidden(tag)) hidden += 1
      texts.push(' ')
    },
    onclosetag: (tag) => {
      if (isHidden(tag)) hidden -= 1
      texts.push(' ')
    },
    ontext: (text) => {
      if (!hidden) texts.push(text)
    },
  })
  parser.end(page)
  return texts.join('').replace(/\s+/g, ' ').trim()
}
