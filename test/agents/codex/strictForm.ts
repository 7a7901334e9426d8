/**
 * Rewrites a plain value into the shape that a strict JSON schema wants, walking both together.
 * Fixed openings of a schema's description mark JSON text, optional fields and entry lists, and
 * fits picks the branch of an anyOf. The root travels along unchanged, since each reference is
 * looked up from there.
 */
type Schema = Record<string, unknown>

/**
 * Tavrin asks this agent for answers in a stricter form: each optional field says whether it is
 * there, a map is a list of entries, and a value of any kind is its JSON text. Rules give plain
 * values.
 */
export function toStrictForm(value: unknown, schema: Schema, root = schema): unknown {
  if (typeof schema.$ref === 'string') return toStrictForm(value, resolve(schema.$ref, root), root)
  if (isAnyValue(schema)) return JSON.stringify(value)
  // The markers are checked before the ordinary properties, because marked schemas have properties
  // too. Only undefined counts as absent; null goes on as a present value.
  if (isOptionalField(schema)) {
    if (value === undefined) return { present: false, value: null }
    return { present: true, value: toStrictForm(value, fieldsOf(schema).value!, root) }
  }
  // The first branch that fits wins. If none does, the value falls through to the checks below.
  const branch = (schema.anyOf as Schema[] | undefined)?.find((each) => fits(value, each, root))
  if (branch) return toStrictForm(value, branch, root)
  // With plain numbers as values, { a: 1 } becomes [{ key: 'a', value: 1 }].
  if (isMap(schema)) {
    const entry = fieldsOf(schema.items as Schema).value!
    return Object.entries(value as object).map(([key, each]) => ({
      key,
      value: toStrictForm(each, entry, root),
    }))
  }
  if (Array.isArray(value) && schema.items) {
    return value.map((each) => toStrictForm(each, schema.items as Schema, root))
  }
  if (!schema.properties || typeof value !== 'object' || value === null) return value
  // Goes by the schema's fields, not the value's, so that an optional field missing from the value
  // still gets its { present: false } record.
  const fields = Object.entries(fieldsOf(schema)).map(([name, field]) => [
    name,
    toStrictForm((value as Schema)[name], field, root),
  ])
  return { ...value, ...Object.fromEntries(fields) }
}

const says = (schema: Schema, words: string) => String(schema.description ?? '').startsWith(words)
export const isAnyValue = (schema: Schema) => says(schema, 'A JSON-encoded value.')
export const isOptionalField = (schema: Schema) => says(schema, 'An optional field.')
export const isMap = (schema: Schema) => says(schema, 'An object represented as entries.')

export function resolve(reference: string, root: Schema) {
  // "#/$defs/Item" gives the steps $defs and Item, and "#" gives none, which leaves the root
  // itself.
  const path = reference.replace(/^#\/?/, '').split('/').filter(Boolean)
  return path.reduce<Schema>((node, name) => node[name] as Schema, root)
}

function fieldsOf(schema: Schema) {
  return (schema.properties ?? {}) as Record<string, Schema>
}

function fits(value: unknown, schema: Schema, root: Schema): boolean {
  if (typeof schema.$ref === 'string') return fits(value, resolve(schema.$ref, root), root)
  if (isAnyValue(schema)) return true
  if ('const' in schema) return value === schema.const
  if (Array.isArray(schema.enum)) return schema.enum.includes(value)
  if (Array.isArray(schema.anyOf)) return schema.anyOf.some((each) => fits(value, each, root))
  if (isMap(schema)) return typeof value === 'object' && value !== null && !Array.isArray(value)
  if (schema.type === 'null') return value === null
  if (schema.type === 'array') return Array.isArray(value)
  if (schema.type === 'integer') return Number.isInteger(value)
  if (schema.type !== 'object') return schema.type === undefined || typeof value === schema.type
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  // Of several records the one counts that has all the fields, and the same constants.
  const fields = fieldsOf(schema)
  // Missing fields do not rule a record out; an unknown name or a differing constant does. So {
  // kind: 'a' } fits where kind is the constant 'a', even if the schema lists more fields.
  return (
    Object.keys(value).every((name) => name in fields) &&
    Object.entries(fields).every(
      ([name, field]) => !('const' in field) || (value as Schema)[name] === field.const,
    )
  )
}
