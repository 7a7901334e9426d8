import type { Frontmatter } from './memoryDocument.ts'

/**
 * Reads the front matter that nearly every document has: `key: value` lines, lists and nested maps
 * of plain values. Gives nothing for a text that uses more of YAML than that, which the YAML
 * library then reads. What this function does give equals the library's result, and costs a
 * small part of its time: opening a large memory reads thousands of these blocks.
 */
export function readPlainFrontmatter(block: string): Frontmatter | undefined {
  const lines = block.replaceAll('\r\n', '\n').split('\n')
  const reader = { lines, next: 0 }
  const map = readMap(reader, 0)
  return reader.next === lines.length ? map : undefined
}

interface Reader {
  lines: string[]
  next: number
}

const entryPattern = /^( *)([A-Za-z][A-Za-z0-9_-]{0,100}):(?: (.+))?$/
const itemPattern = /^( *)- (.+)$/

function readMap(reader: Reader, indent: number): Frontmatter | undefined {
  const map: Frontmatter = {}
  while (reader.next < reader.lines.length) {
    const [, spaces, key, text] = entryPattern.exec(reader.lines[reader.next]!) ?? []
    if (spaces === undefined || key === undefined) return
    if (spaces.length < indent) return map
    if (spaces.length > indent || constants.has(key) || Object.hasOwn(map, key)) return
    reader.next += 1
    const value = text === undefined ? readNested(reader, indent) : readValue(text)
    if (value === undefined) return
    map[key] = value
  }
  return map
}

/** Deeper ones are left to the library's reader, which refuses what could exhaust the stack. */
const deepestIndent = 100

/** What stands below a key without a value of its own: a list, a map or, with neither, null. */
function readNested(reader: Reader, indent: number) {
  const line = reader.lines[reader.next]
  if (line === undefined) return null
  const inner = line.search(/[^ ]/)
  if (inner > deepestIndent) return undefined
  if (line.startsWith('- ', inner)) return inner >= indent ? readList(reader, inner) : undefined
  return inner > indent ? readMap(reader, inner) : null
}

function readList(reader: Reader, indent: number) {
  const list: unknown[] = []
  while (reader.next < reader.lines.length) {
    const [, spaces, text] = itemPattern.exec(reader.lines[reader.next]!) ?? []
    if (spaces === undefined || text === undefined) return list
    if (spaces.length !== indent) return
    const value = readValue(text)
    if (value === undefined) return
    list.push(value)
    reader.next += 1
  }
  return list
}

function readValue(text: string) {
  if (!text.startsWith('[')) return readScalar(text)
  if (text === '[]') return []
  const inner = text.slice(1, -1)
  if (!text.endsWith(']') || /[[\]{}]|,(?! )/.test(inner)) return undefined
  const values = inner.split(', ').map(readScalar)
  return values.includes(undefined) ? undefined : values
}

const letter = 'A-Za-z\\u00c0-\\u1679\\u3040-\\ud7a3'
const wordPattern = new RegExp(
  `^[${letter}0-9][${letter}0-9 :._/+()[\\]{}'"@&=;,!?*$%~\\u2010-\\u2027-]*$`,
)
// Within the pattern above, this choice would exhaust the stack at a line of megabytes.
const separatingColon = new RegExp(`:(?![${letter}0-9/])`)
const numberPattern = /^(?:0|[1-9]\d{0,14})$/
// Times and identifiers begin with a digit too. This hyphen tells them from every form of number.
const hyphenatedPattern = /^[^-]*[^-eE]-/
const quotedPattern = /^(?:"[^"\\\u0000-\u001f\u007f-\u009f]*"|'[^'\u0000-\u001f\u007f-\u009f]*')$/

const constants = new Map<string, boolean | null>([
  ...['null', 'Null', 'NULL'].map((text) => [text, null] as const),
  ...['true', 'True', 'TRUE'].map((text) => [text, true] as const),
  ...['false', 'False', 'FALSE'].map((text) => [text, false] as const),
])

function readScalar(text: string) {
  const constant = constants.get(text)
  if (constant !== undefined) return constant
  if (numberPattern.test(text)) return Number(text)
  if (quotedPattern.test(text)) return text.slice(1, -1)
  const isText = !/^\d/.test(text) || hyphenatedPattern.test(text)
  const isWords = wordPattern.test(text) && !separatingColon.test(text)
  return isText && isWords && !text.endsWith(' ') ? text : undefined
}
