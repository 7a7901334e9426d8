import type * as z from 'zod'

type Test = (value: unknown) => boolean

/**
 * Whether a record surely allows a value as it is. Reading 10,000 documents by their record takes a
 * page 100 ms, this a fifth. Whatever is refused here may still be right: only the record itself knows.
 */
export function isAllowed(record: z.ZodType, value: unknown) {
  return testOf(record)(value)
}

const refuse: Test = () => false

function testOf(record: z.core.$ZodType): Test {
  const { def, values } = (record as z.core.$ZodTypes)._zod
  const rules = def.checks?.map(ruleOf) ?? []
  const withRules =
    (isRight: Test): Test =>
    (value) => {
      if (!isRight(value)) return false
      // Not `every`: in a page that has just started, it takes three times as long.
      for (const rule of rules) if (!rule(value as string)) return false
      return true
    }
  // A format that is a type of its own, such as a date, isn't among the rules.
  if ('check' in def || 'coerce' in def) return refuse

  switch (def.type) {
    case 'string':
      return withRules((value) => typeof value === 'string')
    case 'enum':
    case 'literal':
      return rules.length === 0 && values ? (value) => values.has(value as string) : refuse
    case 'optional': {
      const test = testOf(def.innerType)
      return rules.length === 0 ? (value) => value === undefined || test(value) : refuse
    }
    case 'array': {
      const test = testOf(def.element)
      return withRules((value) => Array.isArray(value) && value.every((item) => test(item)))
    }
    case 'object': {
      if (def.catchall || rules.length > 0) return refuse
      const tests = Object.entries(def.shape).map(([key, field]) => [key, testOf(field)] as const)
      const known = new Set(Object.keys(def.shape))
      return (value) => {
        if (!isObject(value)) return false
        for (const [key, test] of tests) if (!test(value[key])) return false
        return Object.keys(value).every((key) => known.has(key))
      }
    }
    case 'record': {
      const { type, checks } = (def.keyType as z.core.$ZodTypes)._zod.def
      const isPlain = type === 'string' && !checks && !('check' in def.keyType._zod.def)
      const isOpen = (def.valueType as z.core.$ZodTypes)._zod.def.type === 'unknown'
      if (!isPlain || !isOpen || rules.length > 0) return refuse
      return (value) => isObject(value) && !Object.hasOwn(value, '__proto__')
    }
    default:
      return refuse
  }
}

function ruleOf(check: z.core.$ZodCheck<never>): (value: string) => boolean {
  const { def } = (check as unknown as z.core.$ZodChecks)._zod
  if (def.check === 'min_length') return ({ length }) => length >= def.minimum
  if (def.check === 'max_length') return ({ length }) => length <= def.maximum
  const pattern = def.check === 'string_format' && def.format === 'regex' && def.pattern
  return pattern && !pattern.global && !pattern.sticky ? (value) => pattern.test(value) : refuse
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
