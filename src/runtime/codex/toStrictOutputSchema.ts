/*
 * Rewrites a JSON Schema node by node, with `toStrictOutputSchema` handling one node and
 * `toStrict` carrying it into lists and nested values. Nodes for any value become JSON text,
 * dictionaries become lists of entries, and optional properties are wrapped in an envelope. The
 * result is built from new objects, so the given schema stays as it was and can still serve for
 * decoding.
 */
import { asMap } from '../../shared/asMap.ts'
import {
  allowsAnyValue,
  dictionaryValues,
  isRequiredProperty,
  type SchemaNode,
} from './schemaNode.ts'

/**
 * The form of a schema that ChatGPT keeps to exactly. It knows neither optional properties nor
 * dictionaries nor values of any kind, so these get forms of their own, which `decodeStrictOutput`
 * turns back.
 */
export function toStrictOutputSchema(schema: SchemaNode): SchemaNode {
  if (allowsAnyValue(schema)) return jsonText(schema)
  const values = dictionaryValues(schema)
  if (values) return entryList(schema, toStrictOutputSchema(values))

  // These three are taken out of the copy because they return only in changed form, or not at all
  // in the case of a lookaround pattern.
  const { oneOf, pattern, properties, ...strict } = schema
  if (oneOf) strict.anyOf = oneOf
  if (typeof pattern === 'string' && !hasLookaroundGroup(pattern)) strict.pattern = pattern
  // These hold schemas by name and are not schemas themselves, so each entry is converted rather
  // than the map as a whole.
  for (const keyword of ['$defs', 'definitions']) {
    const definitions = asMap(strict[keyword])
    if (definitions) strict[keyword] = mapEntries(definitions, toStrict)
  }
  // Runs after `oneOf` has moved to `anyOf`, so its members are converted as well.
  for (const keyword of ['items', 'prefixItems', 'anyOf', 'allOf']) {
    if (strict[keyword] !== undefined) strict[keyword] = toStrict(strict[keyword])
  }

  const named = asMap(properties)
  if (!named) return strict
  // Every name goes into `required`, and optional ones get an envelope instead. With `b` optional,
  // `a` and `b` are both required, but `b` becomes `{ present, value }`.
  return {
    ...strict,
    properties: mapEntries(named, (property, name) =>
      isRequiredProperty(schema, name) ? toStrict(property) : optionalEnvelope(toStrict(property)),
    ),
    required: Object.keys(named),
    additionalProperties: false,
  }
}

function toStrict(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(toStrict)
  const node = asMap(value)
  return node ? toStrictOutputSchema(node) : value
}

function jsonText(schema: SchemaNode) {
  const form =
    'A JSON-encoded value. Include JSON quotes for strings; preserve arrays, objects, booleans, numbers and null.'
  return { type: 'string', description: describe(schema, form) }
}

/**
 * `{ x: 1 }` is written as `[{ key: 'x', value: 1 }]`. Limits from `propertyNames` pass to `key`;
 * `value` comes in already converted.
 */
function entryList(schema: SchemaNode, value: SchemaNode) {
  const form =
    'An object represented as entries. Each key must occur once. Use an empty array for an empty object.'
  return {
    type: 'array',
    description: describe(schema, form),
    items: record({ key: { type: 'string', ...asMap(schema.propertyNames) }, value }),
  }
}

/**
 * `present` is needed because null alone would be unclear for a nullable field: it could mean an
 * omitted field or a real null.
 */
function optionalEnvelope(value: unknown) {
  return {
    description:
      'An optional field. Set present to false and value to null to omit it and leave existing data unchanged. When present is true, value is the field value.',
    ...record({ present: { type: 'boolean' }, value: { anyOf: [value, { type: 'null' }] } }),
  }
}

function record(properties: SchemaNode) {
  const required = Object.keys(properties)
  return { type: 'object', properties, required, additionalProperties: false }
}

function describe({ description }: SchemaNode, form: string) {
  return typeof description === 'string' ? `${form} ${description}` : form
}

function mapEntries(map: SchemaNode, change: (value: unknown, name: string) => unknown) {
  return Object.fromEntries(Object.entries(map).map(([name, value]) => [name, change(value, name)]))
}

/** The provider's patterns have none. Escaped characters and brackets can't open a group. */
function hasLookaroundGroup(pattern: string) {
  // Matches run from left to right, so an escape or a whole bracket list is consumed before its
  // content can look like a group. In `\(?=a` the first match is `\(`, and the remaining `?=a`
  // matches nothing.
  const parts = pattern.match(/\\.|\[(?:\\.|[^\]\\])*\]|\(\?<?[=!]/gs) ?? []
  return parts.some((part) => part.startsWith('(?'))
}
