/*
 * Builds a value from a JSON Schema by walking down it recursively. Special forms such as
 * references, constants and defaults are settled first, and only what remains is decided by its
 * type. The root schema travels along unchanged, because references are resolved against it at any
 * depth.
 */
import { isAnyValue, isMap, isOptionalField, resolve } from '../codex/strictForm.ts'

type Schema = Record<string, unknown>

/** The smallest value that a JSON Schema allows: no list entries, no optional fields. */
export function sampleOf(schema: Schema, root = schema): unknown {
  const { $ref, type, enum: allowed, properties, required = [], minItems, items } = schema
  if (typeof $ref === 'string') return sampleOf(resolve($ref, root), root)
  if (isOptionalField(schema)) return undefined
  if (isAnyValue(schema)) return null
  if (isMap(schema)) return {}
  if ('const' in schema) return schema.const
  if ('default' in schema) return schema.default
  if (Array.isArray(allowed)) return allowed[0]
  // Only the first branch is followed, also for allOf, whose other branches add nothing to the
  // sample.
  const [branch] = ((schema.anyOf ?? schema.oneOf ?? schema.allOf) as Schema[] | undefined) ?? []
  if (branch) return sampleOf(branch, root)
  switch (Array.isArray(type) ? type[0] : type) {
    case 'string':
      return sampleText(schema)
    case 'integer':
    case 'number':
      return schema.minimum ?? 0
    case 'boolean':
      return false
    case 'array':
      // A minItems of 2 gives two samples of the same item schema; without it the list is empty.
      return Array.from({ length: Number(minItems ?? 0) }, () => sampleOf(items as Schema, root))
    case 'object': {
      // A required name that properties doesn't describe is left out.
      const names = Object.keys((properties ?? {}) as object).filter((name) =>
        (required as string[]).includes(name),
      )
      const fields = properties as Record<string, Schema>
      return Object.fromEntries(names.map((name) => [name, sampleOf(fields[name]!, root)]))
    }
    default:
      return null
  }
}

function sampleText({ format, minLength }: Schema) {
  if (format === 'date-time') return '2030-05-01T08:00:00Z'
  if (format === 'date') return '2030-05-01'
  if (format === 'email') return 'someone@birkholm.example'
  if (format === 'uri') return 'https://birkholm.example/'
  if (format === 'uuid') return '00000000-0000-4000-8000-000000000000'
  // A minLength of 3 gives "xxx", and none gives an empty text. The formats above ignore
  // minLength.
  return 'x'.repeat(Number(minLength ?? 0))
}
