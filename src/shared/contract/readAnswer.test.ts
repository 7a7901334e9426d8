/*
 * Checks that `isAllowed` is a sound shortcut for parsing. One test tries chosen documents; the
 * other makes many values for each record of the contract and for some awkward ones, and has the
 * record itself confirm whatever was allowed. Values come from a small generator with a fixed
 * seed, so a failure can be repeated.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { ChannelContract } from './ChannelContract.ts'
import { isAllowed } from './readAnswer.ts'

const summary = {
  schemaVersion: 1,
  id: 'a',
  kind: 'note',
  title: 'A title',
  path: 'notes/a.md',
  revision: 'a'.repeat(64),
  frontmatter: { tags: ['one'], anything: null },
  links: ['b'],
  createdAt: '2024-03-01T08:00:00Z',
  preview: '',
}

test('a list of documents is allowed as it is, unless its record would refuse or change it', () => {
  const { response } = ChannelContract['memory.list']
  expect(isAllowed(response, [summary, summary])).toBe(true)
  // Each of these spoils one field. An unknown key counts as well, as allowing it would pass on a
  // value that the record refuses or changes.
  const wrong = [{ id: '' }, { links: undefined }, { createdAt: 'yesterday' }, { unknown: true }]
  for (const fields of wrong)
    expect(isAllowed(response, [summary, { ...summary, ...fields }])).toBe(false)
})

// Records of all kinds, also such as the contract doesn't have yet.
const records: z.core.$ZodType[] = [
  z.string().trim(),
  z.string().refine((text) => text !== 'a'),
  z.string().regex(/a/y),
  z.coerce.string(),
  z.string().default('a').optional(),
  z.string().exactOptional(),
  z.string().catch('a').optional(),
  z.unknown().refine((value) => value !== 'a'),
  z.literal([undefined, 'a']),
  z.array(z.string()).refine((list) => list.length !== 1),
  z.object({ a: z.unknown() }),
  z.object({ a: z.unknown() }).refine(() => false),
  z.strictObject({ a: z.unknown().optional() }),
  z.looseObject({ a: z.string() }),
  z.object({ a: z.unknown() }).catchall(z.string()),
  z.object({ a: z.literal(undefined) }),
  z.record(z.string().min(2), z.string().trim()),
  z.record(z.enum(['a', ' a ']), z.unknown()),
  z.partialRecord(z.enum(['a', ' a ']), z.unknown()),
  z.record(z.string().toUpperCase(), z.unknown()),
  ...Object.values(ChannelContract).flatMap((entry): z.core.$ZodType[] => Object.values(entry)),
]

test('whatever is allowed, its record would take and leave as it is', () => {
  const all = new Set(records)
  // A set also visits what is added during the loop, so parts of parts are reached; what it
  // already holds isn't added twice, which lets the loop end.
  for (const record of all) for (const part of partsOf(record)) all.add(part)
  let count = 0
  for (const record of all) {
    for (let round = 0; round < 20; round++) {
      const value = makeValue(record)
      // A refusal proves nothing, since `isAllowed` may refuse what the record would take.
      if (!isAllowed(record as z.ZodType, value)) continue
      count += 1
      // Strict equality also notices a key that holds undefined on one side and is absent on the
      // other.
      expect(z.safeParse(record, value)).toStrictEqual({ success: true, data: value })
    }
  }
  // Without this, a test that refused everything would pass.
  expect(count).toBeGreaterThan(1000)
})

function partsOf(record: z.core.$ZodType): z.core.$ZodType[] {
  const { def } = (record as z.core.$ZodTypes)._zod
  if (def.type === 'object') return Object.values(def.shape)
  if (def.type === 'array') return [def.element]
  if (def.type === 'record') return [def.keyType, def.valueType]
  if (def.type === 'union') return [...def.options]
  // Wrappers such as optional and default hold their record here; other kinds have no parts to
  // add.
  return 'innerType' in def ? [def.innerType] : []
}

/** Mostly what the record asks for, and now and then something else. */
function makeValue(record: z.core.$ZodType): unknown {
  if (random(20) === 0) return pick(oddValues)
  const { def, values } = (record as z.core.$ZodTypes)._zod
  // Records with a fixed set of values are served first, whatever their kind.
  if (values) return pick([...values])
  if (def.type === 'string') return pick(texts)
  if (def.type === 'array') return Array.from({ length: random(3) }, () => makeValue(def.element))
  // A computed key makes `__proto__` an own key here and doesn't set the prototype.
  if (def.type === 'record') return { [pick(texts)]: makeValue(def.valueType) }
  if (def.type === 'object') {
    const entries = Object.entries(def.shape).map(([key, field]) => [key, makeValue(field)])
    // An undefined field is kept about half the time, so that both a missing key and a key holding
    // undefined occur.
    const kept = entries.filter(([, value]) => value !== undefined || random(2))
    // About one object in ten gets one more entry, which may be unknown or may overwrite a field.
    return Object.fromEntries(random(10) ? kept : [...kept, [pick(texts), 'a']])
  }
  if ('innerType' in def) return random(3) ? makeValue(def.innerType) : undefined
  return pick(oddValues)
}

const texts = ['a', ' a ', '', '__proto__', '2024-03-01T08:00:00Z', 'a'.repeat(64), 'b'.repeat(600)]
/**
 * Values that are easily mistaken for plain data: an array with a hole, an object that only
 * inherits its field, and one with an own `__proto__` key.
 */
const oddValues = [
  undefined,
  null,
  0,
  true,
  [],
  Array(1),
  {},
  new Date(0),
  new Map(),
  Object.create({ a: 'a' }),
  JSON.parse('{"__proto__":{"a":"a"}}'),
  ...texts,
]

/**
 * Shared by all calls, so adding a record or a call changes the values made after it.
 */
let seed = 1
function random(end: number) {
  // The first call sets the seed to 48,271, so `random(20)` gives 11. Products stay below 2 to the
  // power of 53 and are therefore exact.
  seed = (seed * 48_271) % 2_147_483_647
  return seed % end
}

function pick<T>(values: T[]) {
  // The list must not be empty: `random(0)` is NaN and would pick undefined.
  return values[random(values.length)]!
}
