/*
 * Turns a tool's name and its unchecked input into a short label. The name decides which input
 * field is the target; that value then has its white space collapsed and is cut to length. `Read`
 * and `command_execute` build their text directly, and a name outside the known families ends as
 * null.
 */
import { basename } from 'node:path'
import { asMap } from '../asMap.ts'
import { cutText } from '../memory/cutText.ts'

type Input = Record<string, unknown>

/** By memory tool, the input that names its target; every other one names a document. */
const memoryTargets = new Map([
  ['memory_search', 'text'],
  ['memory_create', 'title'],
  ['memory_move', 'destination'],
  ['memory_link', 'sourceId'],
])

/** A few words on what a tool call is about, in at most 120 characters; null when none are due. */
export function toolTargetLabel(toolName: string, toolInput: unknown) {
  const input = asMap(toolInput) ?? {}
  if (toolName === 'Read') {
    return typeof input.file_path === 'string' ? shortened(basename(input.file_path)) : null
  }
  const productTool = /^mcp__tav__(.*)$/.exec(toolName)?.[1]
  if (productTool === undefined) return null
  if (productTool === 'command_execute') {
    // Names the folder at most: the command itself is left out of the label.
    return shortened(typeof input.cwd === 'string' ? `Command in ${input.cwd}` : 'Command')
  }
  return label(targetOf(productTool, input))
}

function targetOf(productTool: string, input: Input) {
  // Only null or undefined falls through to the next field; a `path` of another type is kept, and
  // `label` then gives null.
  if (productTool.startsWith('file_')) return input.path ?? input.destination ?? input.source
  if (productTool.startsWith('memory_')) {
    return input[memoryTargets.get(productTool) ?? 'documentId']
  }
  if (!productTool.startsWith('obligation_')) return undefined
  // The order is the precedence: the first string wins, and values of other types are skipped.
  return [
    input.selector,
    input.text,
    input.sourceScope,
    asMap(firstOf(input.items))?.sourceSelector,
    firstOf(input.selectors),
  ].find((value) => typeof value === 'string')
}

function firstOf(value: unknown): unknown {
  return Array.isArray(value) ? value[0] : undefined
}

function label(target: unknown) {
  return typeof target === 'string' ? shortened(target.replace(/\s+/g, ' ').trim()) : null
}

function shortened(text: string) {
  if (text.length > 120) return `${cutText(text, 117)}…`
  // An empty text, as from a target of spaces only, becomes null.
  return text || null
}
