import type * as z from 'zod'

type Test = (value: unknown) => boolean

/** Reads an answer by its record, on its way out of the main process and again in the window. */
export function readAnswer(record: z.ZodType, answer: unknown) {
  // A short answer is sooner read than the test of a long one is made.
  const isLong = Array.isArray(answer) && answer.length > 100
  return isLong && isAllowed(record, answer) ? answer : record.parse(answer)
}

/**
 * Whether a record surely allows plain data and leaves it as it is, but for the order of keys. For
 * 10,000 documents this takes a fifth of the time of reading them. Whatever is refused here may still
 * be right: only the record itself knows.
 */
export function isAllowed(record: z.ZodType, value: unknown) {
  return testOf(record)(value)
}

function testOf(record: z.core.$ZodType): Test {
  const isRight = typeTest(record)
  const rules = record._zod.def.checks?.map(ruleOf)
  if (!rules) return isRight
  return (value) => {
    if (!isRight(value)) return false
    // Not `every`: in a page that has just started, it takes three times as long.
    for (const rule of rules) if (!rule(value as string)) return false
    return true
  }
}

/** Only what may be absent allows `undefined`: an object must have all its other fields. */
function typeTest(record: z.core.$ZodType): Test {
  const { def, values } = (record as z.core.$ZodTypes)._zod
  // A format that is a type of its own, such as a date, isn't among the rules.
  if ('check' in def) return refuse

  switch (def.type) {
    case 'string':
      return (value) => typeof value === 'string'
    case 'unknown':
      return (value) => value !== undefined
    case 'enum':
    case 'literal':
      return (value) => value !== undefined && values!.has(value as string)
    case 'optional': {
      const test = testOf(def.innerType)
      // There may be a default.
      const absent = (record as z.ZodType).safeParse(undefined)
      const canBeAbsent = absent.success && absent.data === undefined
      return (value) => (value === undefined ? canBeAbsent : test(value))
    }
    case 'array': {
      const test = testOf(def.element)
      return (value) => {
        if (!Array.isArray(value)) return false
        for (const item of value) if (!test(item)) return false
        return true
      }
    }
    case 'object': {
      const tests = Object.entries(def.shape).map(([key, field]) => [key, testOf(field)] as const)
      const known = new Set(Object.keys(def.shape))
      return (value) => {
        if (!isPlainObject(value)) return false
        for (const [key, test] of tests) if (!test(value[key])) return false
        for (const key in value) if (!known.has(key)) return false
        return true
      }
    }
    case 'record': {
      // Keys that are listed must all be there.
      if (def.keyType._zod.values) return refuse
      const isKey = testOf(def.keyType)
      const test = testOf(def.valueType)
      return (value) => {
        if (!isPlainObject(value)) return false
        for (const key in value) if (!isKey(key) || !test(value[key])) return false
        return true
      }
    }
    default:
      return refuse
  }
}

const refuse: Test = () => false

function ruleOf(check: z.core.$ZodCheck<never>): (value: string) => boolean {
  const { def } = (check as unknown as z.core.$ZodChecks)._zod
  if (def.check === 'min_length') return ({ length }) => length >= def.minimum
  if (def.check === 'max_length') return ({ length }) => length <= def.maximum
  const pattern = def.check === 'string_format' && def.format === 'regex' && def.pattern
  return pattern && !pattern.sticky ? (value) => pattern.test(value) : refuse
}

/** Records copy what an object inherits, and drop a key of this name. */
function isPlainObject(value: unknown): value is Record<string, unknown> {
  return (
    typeof value === 'object' &&
    value !== null &&
    Object.getPrototypeOf(value) === Object.prototype &&
    !Object.hasOwn(value, '__proto__')
  )
}
