/*
 * Walks an answer and its schema side by side and undoes what the strict form changed. There, a
 * free value is JSON text, a dictionary is a list of key and value entries, and an optional
 * property is an envelope with `present` and `value`. `decode` resolves references, picks the case
 * for the node and calls itself for the parts. What doesn't have the expected form throws, and
 * `decodeBranch` relies on this to try the next branch.
 */
import { asMap } from '../../shared/asMap.ts'
import {
  allowsAnyValue,
  dictionaryValues,
  isRequiredProperty,
  type SchemaNode,
} from './schemaNode.ts'

/** Turns an answer in the strict form back into a value of the schema that was asked for. */
export function decodeStrictOutput(answer: unknown, schema: SchemaNode): unknown {
  return decode(answer, schema)

  function decode(value: unknown, given: unknown): unknown {
    // `true` and `false` stand in the strict form as they were.
    if (!asMap(given)) return value
    const node = resolve(given)
    // The order of the cases matters: each of the first three returns, so `allOf`, items and
    // properties are reached only by nodes that are none of them.
    if (allowsAnyValue(node)) return parseJsonText(value)
    const branches = node.oneOf ?? node.anyOf
    if (Array.isArray(branches)) return decodeBranch(value, branches)
    const values = dictionaryValues(node)
    if (values) return decodeEntries(value, values)

    const parts = Array.isArray(node.allOf) ? node.allOf : []
    // Each part of `allOf` works on what the one before it has decoded; the node's own items or
    // properties come last.
    const decoded = parts.reduce(decode, value)
    if (Array.isArray(decoded)) return decodeItems(decoded, node)
    const map = asMap(decoded)
    return map ? decodeProperties(map, node) : decoded
  }

  function resolve(given: unknown): SchemaNode {
    const node = asMap(given) ?? {}
    if (typeof node.$ref !== 'string') return node
    // `#/$defs/item` gives the start `#` and the path `$defs`, `item`; a bare `#` gives an empty
    // path and thus the whole schema. `~1` must be replaced before `~0`: `~01` means `~1`, and the
    // other order would make it `/`.
    const [start, ...path] = node.$ref.split('/')
    const target = path
      .map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'))
      .reduce<unknown>((place, name) => asMap(place)?.[name], schema)
    if (start !== '#' || !asMap(target)) throw new Error('Unresolved output schema reference')
    // The target may itself be a reference.
    return resolve(target)
  }

  /** Branches may look alike from outside: the first that the whole value fits is the right one. */
  function decodeBranch(value: unknown, branches: unknown[]) {
    for (const branch of branches) {
      // A quick look from outside. A fault deeper down shows only in decoding, and its error is
      // dropped in favour of the next branch.
      if (!matchesSchemaBranch(value, resolve(branch))) continue
      try {
        return decode(value, branch)
      } catch {}
    }
    throw new Error('Output did not match a schema branch')
  }

  function decodeEntries(value: unknown, values: SchemaNode) {
    if (!Array.isArray(value)) throw new Error('Expected dictionary entries')
    const entries = new Map<string, unknown>()
    for (const item of value) {
      const entry = asMap(item)
      // A repeated key is refused, since the later value would silently replace the earlier one.
      if (typeof entry?.key !== 'string' || entries.has(entry.key) || !('value' in entry)) {
        throw new Error('Invalid or duplicate dictionary key')
      }
      entries.set(entry.key, decode(entry.value, values))
    }
    return Object.fromEntries(entries)
  }

  function decodeItems(list: unknown[], { prefixItems, items }: SchemaNode) {
    const first = Array.isArray(prefixItems) ? prefixItems : []
    return list.map((item, index) => {
      // With `prefixItems` A and B and `items` C, the places 0 and 1 follow A and B, and the rest
      // follow C. An item without a schema stays as it is.
      const node = first[index] ?? items
      return node === undefined ? item : decode(item, node)
    })
  }

  function decodeProperties(map: Record<string, unknown>, node: SchemaNode) {
    const properties = asMap(node.properties) ?? {}
    const decoded = { ...map }
    // Properties that the schema doesn't name, or that the answer lacks, are left untouched here.
    for (const name of Object.keys(properties).filter((name) => Object.hasOwn(map, name))) {
      if (isRequiredProperty(node, name)) decoded[name] = decode(map[name], properties[name])
      else {
        // `{ present: true, value: null }` leaves a property that is null; `{ present: false,
        // value: null }` removes the property.
        const { present, value } = readEnvelope(map[name])
        if (present) decoded[name] = decode(value, properties[name])
        else delete decoded[name]
      }
    }
    return decoded
  }
}

function parseJsonText(value: unknown) {
  if (typeof value !== 'string') throw new Error('Expected a JSON-encoded value')
  return JSON.parse(value)
}

function readEnvelope(field: unknown) {
  const { present, value } = asMap(field) ?? {}
  if (typeof present !== 'boolean' || value === undefined) {
    throw new Error('Invalid optional field envelope')
  }
  if (!present && value !== null) throw new Error('An omitted field must have a null value')
  return { present, value }
}

function matchesSchemaBranch(value: unknown, branch: SchemaNode) {
  if ('const' in branch) return value === branch.const
  if (Array.isArray(branch.enum)) return branch.enum.includes(value)
  // Before the type check, because a dictionary is a list here, whatever type its schema declares.
  if (dictionaryValues(branch)) return Array.isArray(value)
  const { type } = branch
  if (type === undefined) return true
  const types = Array.isArray(type) ? type : [type]
  if (!types.some((name) => hasType(value, name))) return false
  const map = asMap(value)
  const properties = asMap(branch.properties)
  if (!map || !properties) return true
  // In the strict form an object has all properties of its schema, and no others.
  const names = Object.keys(properties)
  // Fixed values are compared only for required properties, as an optional one still sits in its
  // envelope.
  return (
    Object.keys(map).length === names.length &&
    names.every(
      (name) =>
        Object.hasOwn(map, name) &&
        (!isRequiredProperty(branch, name) || fitsFixedValue(map[name], properties[name])),
    )
  )
}

/**
 * Tells apart branches with the same property names, such as a `kind` that is `a` in one and `b`
 * in the other. `const` goes before `enum`; with neither, any value fits.
 */
function fitsFixedValue(value: unknown, property: unknown) {
  const { const: fixed, enum: allowed } = asMap(property) ?? {}
  if (fixed !== undefined) return value === fixed
  return !Array.isArray(allowed) || allowed.includes(value)
}

function hasType(value: unknown, type: unknown) {
  if (type === 'null') return value === null
  if (type === 'array') return Array.isArray(value)
  if (type === 'object') return asMap(value) !== undefined
  // The other type names, such as `string`, `number` and `boolean`, are the same in `typeof`.
  return type === 'integer' ? Number.isInteger(value) : typeof value === type
}
