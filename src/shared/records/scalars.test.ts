/*
 * Pins down the edges of the scalar schemas by parsing literal strings. The table pairs each
 * accepted value with a near miss, while the later tests cover unusual email addresses and the
 * order of trimming and length checks for agent names.
 */
import { expect, test } from 'vitest'
import {
  agentDisplayNameSchema,
  calendarDateSchema,
  emailAddressSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  utcDateTimeSchema,
} from './scalars.ts'

// Each pair differs in one respect: 2028 is a leap year and 2030 is not, and both digests have 64
// characters but differ in case.
test.each([
  ['time in UTC', utcDateTimeSchema, '2030-05-01T08:00:00.000Z', '2030-05-01T08:00:00+02:00'],
  ['time in UTC, in short', utcDateTimeSchema, '2030-05-01T08:00Z', '2030-05-01T08Z'],
  ['time', offsetDateTimeSchema, '2030-05-01T08:00:00+02:00', '2030-05-01T08:00:00'],
  ['time, in short', offsetDateTimeSchema, '2030-05-01T08:00+02:00', '2030-05-01T08:00'],
  ['date', calendarDateSchema, '2028-02-29', '2030-02-29'],
  ['digest', hexDigestSchema, 'a1'.repeat(32), 'A1'.repeat(32)],
])('%s', (_name, schema, valid, invalid) => {
  expect([schema.safeParse(valid).success, schema.safeParse(invalid).success]).toEqual([
    true,
    false,
  ])
})

test.each([
  'alice_contoso.com#EXT#@fabrikam.onmicrosoft.com',
  'a&b@example.com',
  'info@example.xn--p1ai',
  'björn@müller.example',
])('%s is an address', (address) => {
  expect(emailAddressSchema.parse(address)).toBe(address)
})

test('an agent name is trimmed first', () => {
  // The raw input has 83 characters, so it passes the limit of 80 only because trimming comes
  // first.
  expect(agentDisplayNameSchema.parse(`\t ${'é'.repeat(80)} `)).toBe('é'.repeat(80))
  expect(agentDisplayNameSchema.safeParse('n'.repeat(81)).success).toBe(false)
  expect(agentDisplayNameSchema.safeParse('   ').success).toBe(false)
  expect(() => agentDisplayNameSchema.parse('a\u007fb')).toThrow(
    'Agent name cannot contain control characters',
  )
})
