/*
 * Changes front matter by splicing new source into the original text instead of writing the whole
 * block again, which would lose comments and quoting. The YAML parser serves to find ranges: both
 * exported functions turn them into a list of edits, and `apply` cuts these into the text. On
 * front matter with mistakes, setting fields throws, while replacing texts returns the input
 * unchanged.
 */
import { isMap, isScalar, type ParsedNode, Scalar, stringify, visit } from 'yaml'
import { ProductError } from '../errors/ProductError.ts'
import { frontmatterBlock } from './frontmatter.ts'
import type { Frontmatter } from './memoryDocument.ts'
import { parseYaml } from './parseYaml.ts'

/**
 * Offsets count from the start of the YAML block, not of the text, and `end` is exclusive.
 */
interface Edit {
  start: number
  end: number
  text: string
}

/** Sets fields of a memory text where they stand. All around them stays, character for character. */
export function setFrontmatterFields(text: string, fields: Frontmatter) {
  const found = frontmatterBlock(text)
  if (!found) {
    // A byte order mark has to stay the first character, so the new block goes in after it.
    const start = text.startsWith('\ufeff') ? 1 : 0
    return `${text.slice(0, start)}---\n${yamlOf(fields)}\n---\n\n${text.slice(start)}`
  }
  const { block, start } = found
  const document = parseYaml(block)
  const { contents } = document
  // An empty block can take fields. A map in braces cannot, as the fields are written as lines of
  // their own.
  const isEditable = contents === null || (isMap(contents) && !contents.flow)
  if (document.errors.length || !isEditable) {
    const message =
      'The front matter of this memory has mistakes. Correct it before changing this memory here.'
    throw new ProductError('validation-failed', message)
  }
  const edits: Edit[] = []
  const added: Frontmatter = {}
  for (const [key, value] of Object.entries(fields)) {
    const pair = contents?.items.find((item) => isScalar(item.key) && item.key.value === key)
    const keyRange = (pair?.key as ParsedNode | undefined)?.range
    if (!pair || !keyRange) {
      added[key] = value
      continue
    }
    // Without a value node the edit covers the key and its colon: for `id:` at 0, the key ends at
    // 2 and the edit at 3.
    const end = (pair.value as ParsedNode | null)?.range[1] ?? keyRange[1] + 1
    // A value's range can include the line break after it, which must stay to separate the next
    // field.
    const length = block.slice(keyRange[0], end).trimEnd().length
    edits.push({ start: keyRange[0], end: keyRange[0] + length, text: yamlOf({ [key]: value }) })
  }
  if (Object.keys(added).length) {
    const text = block.trim() ? `\n${yamlOf(added)}` : yamlOf(added)
    edits.push({ start: block.length, end: block.length, text })
  }
  // The line break just before the block tells which kind the file uses; the YAML writer's own are
  // always `\n`.
  const lineEnd = text.startsWith('\r\n', start - 2) ? '\r\n' : '\n'
  return apply(text, start, edits, (added) => added.replaceAll('\n', lineEnd))
}

/**
 * Gives the texts in front matter new values where they stand. Front matter with mistakes stays as
 * it is: nobody knows what is a text there.
 */
export function replaceFrontmatterTexts(
  text: string,
  newText: (value: string, field: string) => string,
) {
  const found = frontmatterBlock(text)
  if (!found) return text
  const document = parseYaml(found.block)
  const { contents, errors } = document
  if (errors.length || !isMap(contents)) return text
  const edits: Edit[] = []
  for (const { key, value } of contents.items) {
    // Texts nested deeper are reported under this top-level field too.
    const field = isScalar(key) ? String(key.value) : ''
    const replace = (node: Scalar) => {
      // Block texts depend on a header and indentation, so a quoted replacement would not fit
      // their place; they are left alone.
      const isBlock = node.type === Scalar.BLOCK_LITERAL || node.type === Scalar.BLOCK_FOLDED
      if (typeof node.value !== 'string' || !node.range || isBlock) return
      const replaced = newText(node.value, field)
      if (replaced === node.value) return
      const [start, end] = node.range
      edits.push({ start, end, text: scalarSource(replaced, node.type) })
    }
    if (isScalar(value)) replace(value)
    else if (value)
      visit(value, {
        Scalar(position, node) {
          if (position !== 'key') replace(node)
        },
      })
  }
  return apply(text, found.start, edits)
}

/**
 * Works from the last edit to the first, so that a change in length does not shift the offsets
 * still to be used. The ranges must not overlap.
 */
function apply(text: string, offset: number, edits: Edit[], adapt = (added: string) => added) {
  return edits
    .sort((a, b) => b.start - a.start)
    .reduce(
      (result, { start, end, text }) =>
        result.slice(0, offset + start) + adapt(text) + result.slice(offset + end),
      text,
    )
}

function yamlOf(fields: Frontmatter) {
  // No folding of long lines, and objects used twice are written out twice instead of as anchor
  // and alias.
  return stringify(fields, { lineWidth: 0, aliasDuplicateObjects: false }).trimEnd()
}

/** In the quotes that stood there. Text that needs none may still need them within brackets. */
function scalarSource(value: string, type: Scalar['type']) {
  const isPlain = type === Scalar.PLAIN && /^[\p{L}\d][\p{L}\d ./_-]*$/u.test(value)
  // The writer would quote `true` or `0123` to keep them texts, so those fail this comparison and
  // end up in double quotes.
  if (isPlain && yamlOf({ value }) === `value: ${value}`) return value
  // A line break within single quotes would be folded on reading, so such a text takes the JSON
  // form, which escapes it.
  if (type === Scalar.QUOTE_SINGLE && !value.includes('\n'))
    return `'${value.replaceAll("'", "''")}'`
  return JSON.stringify(value)
}
