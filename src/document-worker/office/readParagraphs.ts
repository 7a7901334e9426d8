import { readXml } from './readXml.ts'

/** Text boxes stand there again for older programs, and moved words also where they were before. */
const repeated = /^(?:Fallback|moveFrom)$/

const characters: Record<string, string> = { br: '\n', cr: '\n', noBreakHyphen: '-' }

/** The paragraphs of a part, each in its line. */
export function readParagraphs(xml = '') {
  const paragraphs: string[] = []
  /** By number. A text box lies inside the paragraph that holds it. */
  const open: number[] = []
  let isText = false
  const add = (text: string) => {
    const paragraph = open.at(-1)
    if (paragraph !== undefined) paragraphs[paragraph] += text
  }
  readXml(xml, repeated, {
    opened(name, _attribute, parent) {
      if (name === 'p') open.push(paragraphs.push('') - 1)
      isText = name === 't'
      // Elsewhere it sets where the tabs stop.
      if (name === 'tab' && parent === 'r') add('\t')
      add(characters[name] ?? '')
    },
    closed(name) {
      if (name === 'p') open.pop()
      isText = false
    },
    text(text) {
      if (isText) add(text)
    },
  })
  return paragraphs
    .map((paragraph) => paragraph.trim())
    .filter((paragraph) => paragraph !== '')
    .join('\n')
}
