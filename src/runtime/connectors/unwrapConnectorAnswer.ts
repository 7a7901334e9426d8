import { asMap } from '../../shared/asMap.ts'
import { parseJson } from '../../shared/parseJson.ts'

/**
 * What a connector has answered, as its value. Short answers lie in a packing of parts, long ones
 * come as the plain text of the same. Several parts give a list, and what is no JSON stays a text.
 */
export function unwrapConnectorAnswer(answer: unknown): unknown {
  if (typeof answer === 'string') {
    const value = parseJson(answer)
    // Only a map or list is an answer: what looks like a text in a text may be a stranger's.
    return typeof value === 'object' && value !== null ? unwrapConnectorAnswer(value) : answer
  }
  if (isPacking(answer)) {
    const values = answer.map(({ text }) => unwrapConnectorAnswer(text))
    return values.length === 1 ? values[0] : values
  }
  const { structuredContent, content } = asMap(answer) ?? {}
  if (structuredContent) return unwrapConnectorAnswer(structuredContent)
  return isPacking(content) ? unwrapConnectorAnswer(content) : answer
}

function isPacking(value: unknown): value is { text: string }[] {
  if (!Array.isArray(value) || value.length === 0) return false
  return value.map(asMap).every((part) => part?.type === 'text' && typeof part.text === 'string')
}
