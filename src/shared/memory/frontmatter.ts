import { type Document, isScalar, parseDocument, stringify, visit } from 'yaml'
import type { Frontmatter, FrontmatterDiagnostic } from './memoryDocument.ts'
import { readPlainFrontmatter } from './plainFrontmatter.ts'

export interface FrontmatterReading {
  frontmatter: Frontmatter
  /** Where the text after the front matter begins. */
  bodyOffset: number
  diagnostics: FrontmatterDiagnostic[]
  /** False when writing the front matter anew would lose some of what the user wrote there. */
  complete: boolean
}

/** Two adjacent lines of hyphens enclose nothing: they belong to the text. */
const blockPattern = /^---\r?\n(?!---\r?(?:\n|$))([\s\S]*?)\r?\n---(?:\r?\n|$)/

/** Reads the front matter of a memory text. Never fails: problems stand in the diagnostics. */
export function readFrontmatter(text: string): FrontmatterReading {
  const match = text.startsWith('---') ? blockPattern.exec(text) : null
  if (!match) return { frontmatter: {}, bodyOffset: 0, diagnostics: [], complete: true }
  const bodyOffset = match[0].length
  const block = match[1]!
  const plain = readPlainFrontmatter(block)
  if (plain) return { frontmatter: plain, bodyOffset, diagnostics: [], complete: true }
  return { bodyOffset, ...readYaml(block) }
}

/** The whole text of a memory file. */
export function renderFrontmatterDocument(frontmatter: Frontmatter, body: string) {
  const yaml = stringify(frontmatter, { lineWidth: 0, aliasDuplicateObjects: false }).trimEnd()
  // Blank lines go; the indentation of a first line of code stays, because it is what makes it code.
  const text = body.replace(/^(?:\s*\n)?(?: {1,3}(?=\S))?/, '')
  return `---\n${yaml}\n---\n\n${text}`
}

function readYaml(block: string): Omit<FrontmatterReading, 'bodyOffset'> {
  const diagnostics: FrontmatterDiagnostic[] = []
  let value: unknown
  try {
    const document = parseDocument(block, {
      version: '1.2',
      schema: 'core',
      logLevel: 'error',
      // A tag such as !!binary would give values that no channel and no JSON file can carry.
      resolveKnownTags: false,
    })
    for (const { message, linePos } of document.errors.slice(0, 100))
      diagnostics.push(diagnostic(message, linePos?.[0].line))
    value = toPlainValue(document, block)
  } catch (error) {
    if (!diagnostics.length) diagnostics.push(diagnostic(error instanceof Error && error.message))
  }
  const isMap = typeof value === 'object' && value !== null && !Array.isArray(value)
  return {
    frontmatter: isMap ? (value as Frontmatter) : {},
    diagnostics,
    complete: !diagnostics.length && (isMap || value === null),
  }
}

function toPlainValue(document: Document, block: string) {
  if (/\d{16}/.test(block)) keepLongNumbers(document)
  const value: unknown = document.toJS()
  // An alias inside its own anchor gives a value that contains itself.
  if (block.includes('*') && block.includes('&')) JSON.stringify(value)
  return value
}

/** A number too long to be exact stays text: a phone or account number must keep its last digits. */
function keepLongNumbers(document: Document) {
  visit(document, {
    Scalar(_, node) {
      const isInexact = Number.isInteger(node.value) && !Number.isSafeInteger(node.value)
      if (isScalar(node) && isInexact && /^[-+]?\d+$/.test(node.source ?? ''))
        node.value = node.source
    },
  })
}

function diagnostic(message: string | false, line?: number): FrontmatterDiagnostic {
  return {
    code: 'invalid-frontmatter',
    message: (message || 'Frontmatter could not be parsed.').slice(0, 500),
    line: line ?? null,
  }
}
