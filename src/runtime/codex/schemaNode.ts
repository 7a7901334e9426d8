import { asMap } from '../../shared/asMap.ts'

/** What both sides of the strict form must read alike in a JSON Schema. */
export type SchemaNode = Record<string, unknown>

/** They say something of a value, but allow any. */
const annotations = new Set(['$schema', 'title', 'description', 'default', 'examples'])

export function allowsAnyValue(node: SchemaNode) {
  return Object.keys(node).every((keyword) => annotations.has(keyword))
}

/** The schema of the values of an object that is used as a dictionary; nothing for other nodes. */
export function dictionaryValues({ type, properties, additionalProperties = false }: SchemaNode) {
  if (type !== 'object' || properties || additionalProperties === false) return undefined
  return asMap(additionalProperties) ?? {}
}

export function isRequiredProperty({ required }: SchemaNode, name: string) {
  return Array.isArray(required) && required.includes(name)
}
