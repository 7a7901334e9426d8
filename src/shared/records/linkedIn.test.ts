/*
 * Runs sample addresses through the LinkedIn URL schemas and scheduling links through the
 * preferences schema, looking only at whether parsing succeeds. Each table row names by `kind` the
 * schema that its address goes to.
 */
import { expect, test } from 'vitest'
import {
  linkedInConversationUrlSchema,
  linkedInMessagesPreferencesSchema,
  linkedInPostUrlSchema,
  linkedInProfileUrlSchema,
} from './linkedIn.ts'

const site = 'https://www.linkedin.com'

test.each([
  { kind: 'profile', url: `${site}/in/ann-lee/?locale=en#about`, accepted: true },
  { kind: 'profile', url: `${site}/in/ann-lee`, accepted: true },
  { kind: 'profile', url: `${site}/in/ann-lee/details/`, accepted: false },
  { kind: 'profile', url: 'https://www.linkedin.com.evil.test/in/ann-lee/', accepted: false },
  { kind: 'profile', url: 'http://www.linkedin.com/in/ann-lee/', accepted: false },
  { kind: 'profile', url: 'https://ann@www.linkedin.com/in/ann-lee/', accepted: false },
  { kind: 'profile', url: 'ann-lee', accepted: false },
  { kind: 'conversation', url: `${site}/messaging/thread/2-abc=/`, accepted: true },
  { kind: 'conversation', url: `${site}/messaging/`, accepted: false },
  { kind: 'post', url: `${site}/feed/update/urn:li:activity:123/`, accepted: true },
  { kind: 'post', url: `${site}/posts/ann-lee_budget-123`, accepted: true },
  { kind: 'post', url: `${site}/feed/update/123`, accepted: false },
] as const)('$url is a $kind: $accepted', ({ kind, url, accepted }) => {
  const schemas = {
    profile: linkedInProfileUrlSchema,
    conversation: linkedInConversationUrlSchema,
    post: linkedInPostUrlSchema,
  }
  expect(schemas[kind].safeParse(url).success).toBe(accepted)
})

test('the user may offer a secure scheduling link, or none', () => {
  // The other preferences have defaults, so the link alone decides the result.
  const accepts = (schedulingUrl: string) =>
    linkedInMessagesPreferencesSchema.safeParse({ schedulingUrl }).success
  expect(accepts('')).toBe(true)
  expect(accepts('https://meet.example.com/ann')).toBe(true)
  expect(accepts('http://meet.example.com/ann')).toBe(false)
})
