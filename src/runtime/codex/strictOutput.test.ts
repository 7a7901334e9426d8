/*
 * Checks that schemas survive the trip through the strict form and back. Each case turns a Zod
 * schema into JSON Schema and then into its strict form, tests a sample answer against that form,
 * and decodes the answer into the value the original schema accepts. Further tests cover joined
 * schemas, answers that must be refused, and which patterns are kept. `expectStrict` checks the
 * converted schema itself at every depth.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { asMap } from '../../shared/asMap.ts'
import { decodeStrictOutput } from './decodeStrictOutput.ts'
import { toStrictOutputSchema } from './toStrictOutputSchema.ts'

/**
 * The envelope of a property that was left out. It differs from `given(null)`, which says the
 * property is there and holds null.
 */
const omitted = { present: false, value: null }
const given = (value: unknown) => ({ present: true, value })

const task = z.object({
  title: z.string(),
  // A getter, because `task` has no value yet while its own object is being built; a plain
  // property would throw on loading.
  get parts() {
    return z.array(task).optional()
  },
})
/**
 * `answer` is written in the strict form and `value` is what decoding must make of it. In the
 * first case `b` vanishes from the result while `c` stays as null. In the union told apart by an
 * inner value, both members have `v`, but the strict form of the first wants a list of entries for
 * `a`, so the number 3 fits only the second.
 */
const cases: { name: string; schema: z.ZodType; answer: unknown; value: unknown }[] = [
  {
    name: 'optional properties',
    schema: z.object({ a: z.string(), b: z.number().optional(), c: z.string().nullish() }),
    answer: { a: 'x', b: omitted, c: given(null) },
    value: { a: 'x', c: null },
  },
  {
    name: 'dictionaries',
    schema: z.object({ counts: z.record(z.string(), z.number()).nullable() }),
    answer: { counts: [{ key: 'x', value: 1 }] },
    value: { counts: { x: 1 } },
  },
  {
    name: 'values of any kind',
    schema: z.object({ raw: z.unknown().describe('What the tool said.'), more: z.json() }),
    answer: { raw: '[1, "two"]', more: [{ key: 'a', value: ['b'] }] },
    value: { raw: [1, 'two'], more: { a: ['b'] } },
  },
  {
    name: 'a record that holds itself',
    schema: task,
    answer: { title: 'Move', parts: given([{ title: 'Pack', parts: omitted }]) },
    value: { title: 'Move', parts: [{ title: 'Pack' }] },
  },
  {
    name: 'a self-holding record inside another',
    schema: z.object({ first: task, note: z.union([z.string(), z.number(), z.null()]) }),
    answer: { first: { title: 'Move', parts: omitted }, note: null },
    value: { first: { title: 'Move' }, note: null },
  },
  {
    name: 'unions of plain objects',
    schema: z.array(
      z.union([z.object({ a: z.string() }), z.object({ a: z.string(), b: z.number().optional() })]),
    ),
    answer: [{ a: 'x' }, { a: 'y', b: given(2) }, { a: 'z', b: omitted }],
    value: [{ a: 'x' }, { a: 'y', b: 2 }, { a: 'z' }],
  },
  {
    name: 'unions that only a value inside tells apart',
    schema: z.union([
      z.object({ v: z.object({ a: z.record(z.string(), z.number()) }) }),
      z.object({ v: z.object({ a: z.number() }) }),
    ]),
    answer: { v: { a: 3 } },
    value: { v: { a: 3 } },
  },
  {
    name: 'unions with a mark',
    schema: z.discriminatedUnion('kind', [
      z.object({ kind: z.literal(['a', 'b']), id: z.string().optional() }),
      z.object({ kind: z.literal('c'), id: z.string() }),
    ]),
    answer: { kind: 'b', id: given('1') },
    value: { kind: 'b', id: '1' },
  },
  {
    name: 'lists with fixed places',
    schema: z.tuple([z.string(), z.object({ a: z.string().optional() })], z.unknown()),
    answer: ['x', { a: given('y') }, '{}'],
    value: ['x', { a: 'y' }, {}],
  },
]

test.each(cases)('an answer with $name is read back', ({ schema, answer, value }) => {
  const wanted = z.toJSONSchema(schema)
  const strict = toStrictOutputSchema(wanted)
  expectStrict(strict)
  // Proves that the sample is a legal strict answer, so that a case can't pass with an answer the
  // strict schema would forbid.
  expect(z.fromJSONSchema(strict as z.core.JSONSchema.JSONSchema).parse(answer)).toEqual(answer)
  // Decoding takes the schema from before the conversion, since that one still tells which
  // properties are optional and which objects are dictionaries.
  expect(decodeStrictOutput(answer, wanted)).toEqual(value)
  expect(schema.safeParse(value).success).toBe(true)
})

// Neither part lists required properties, so both `a` and `b` arrive in envelopes. The omitted `b`
// leaves no key behind.
test('the parts of a joined schema are read one after the other', () => {
  const part = (name: string) => ({ type: 'object', properties: { [name]: { type: 'string' } } })
  const answer = { a: given('x'), b: omitted }
  expect(decodeStrictOutput(answer, { allOf: [part('a'), part('b')] })).toEqual({ a: 'x' })
})

// Each row breaks one rule: an omitted field with a value, a bare number in place of an envelope,
// an entry without a value, a key used twice, and a number where JSON text belongs. `toThrow`
// looks for the text within the message, so a part of it is enough.
test.each([
  [{ a: 'x', b: { present: false, value: 0 } }, 'An omitted field must have a null value'],
  [{ a: 'x', b: 3 }, 'Invalid optional field envelope'],
  [{ a: 'x', c: [{ key: 'k' }] }, 'Invalid or duplicate dictionary key'],
  [{ a: 'x', c: [1, 2].map((value) => ({ key: 'k', value })) }, 'Invalid or duplicate'],
  [{ a: 'x', d: 5 }, 'Expected a JSON-encoded value'],
])('the answer %j is refused', (answer, message) => {
  const schema = z.object({
    a: z.string(),
    b: z.number().optional(),
    c: z.record(z.string(), z.number()),
    d: z.unknown(),
  })
  expect(() => decodeStrictOutput(answer, z.toJSONSchema(schema))).toThrow(message)
})

// Real lookahead and lookbehind lose the pattern. An escaped parenthesis, a bracket list holding
// `(?=`, and named or non-capturing groups only resemble them and must keep it.
test.each([
  ['^(?=.*a).+$', false],
  ['(?<!x)a', false],
  [String.raw`\(?=a`, true],
  ['[(?=]a', true],
  ['(?<year>a)(?:b)', true],
])('the pattern %s is kept: %s', (pattern, kept) => {
  expect('pattern' in toStrictOutputSchema({ type: 'string', pattern })).toBe(kept)
})

/** What the provider asks of every object. */
function expectStrict(node: unknown) {
  // Goes through every value, not just known keywords, so objects under definitions, lists and
  // unions are reached too. Plain values have nothing to walk and end the recursion.
  for (const inner of Object.values(asMap(node) ?? (Array.isArray(node) ? node : []))) {
    expectStrict(inner)
  }
  const { type, properties, required, additionalProperties } = asMap(node) ?? {}
  if (type !== 'object') return
  // The comparison includes order: `required` must name every property in the order in which
  // `properties` holds them.
  expect([required, additionalProperties]).toEqual([Object.keys(asMap(properties)!), false])
}
