import { SaxesParser } from 'saxes'
import { tooLarge } from './readOfficeParts.ts'

/** Names come without their prefix, which every program chooses for itself. */
interface XmlListener {
  opened?(name: string, attribute: (name: string) => string | undefined, parent?: string): void
  closed?(name: string): void
  text?(text: string): void
  /** Whoever has enough spares itself the rest. */
  isFull?(): boolean
}

const deepestNesting = 1000
const sliceLength = 65_536

/** Tells the elements of a document in order, without those that `skipped` names. */
export function readXml(xml: string, skipped: RegExp | null, listener: XmlListener) {
  const parser = new SaxesParser()
  const open: string[] = []
  /** How many elements were open when a skipped one began. */
  let skippedFrom = Number.POSITIVE_INFINITY

  // A mistake in the file is no reason to withhold the rest.
  parser.on('error', () => {})
  parser.on('opentag', ({ name: fullName, attributes }) => {
    const name = localName(fullName)
    if (skipped?.test(name)) skippedFrom = Math.min(skippedFrom, open.length)
    const attribute = (wanted: string) => {
      for (const key in attributes) if (localName(key) === wanted) return attributes[key]
    }
    if (open.length < skippedFrom) listener.opened?.(name, attribute, open.at(-1))
    if (open.push(name) > deepestNesting) throw tooLarge()
  })
  parser.on('closetag', () => {
    const name = open.pop()!
    if (open.length < skippedFrom) listener.closed?.(name)
    if (open.length === skippedFrom) skippedFrom = Number.POSITIVE_INFINITY
  })
  parser.on('text', (text) => {
    if (open.length <= skippedFrom) listener.text?.(text)
  })
  for (let start = 0; start < xml.length && !listener.isFull?.(); start += sliceLength) {
    parser.write(xml.slice(start, start + sliceLength))
  }
}

function localName(name: string) {
  return name.slice(name.indexOf(':') + 1)
}
