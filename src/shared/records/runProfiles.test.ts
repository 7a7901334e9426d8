/*
 * Pins down when two run profiles count as the same, when they are merely compatible, and which
 * bindings the schemas accept. Variants of one bound profile go through both comparisons and then
 * serve as the selection of a binding, which must parse exactly when the pair is compatible.
 * Separate tests cover the message for a substituted model and the owners of an admission.
 */
import { expect, test } from 'vitest'
import {
  compatibleRunProfiles,
  type RunProfile,
  runtimeAdmissionBindingSchema,
  runtimeBindingSchema,
  sameRunProfile,
} from './runProfiles.ts'

const bound = {
  providerId: 'anthropic',
  connectionId: 'anthropic-claude',
  accountScope: 'account-1',
  modelId: 'large',
  reasoningOptionId: null,
}

// The equal profile is a copy, so sameness must rest on values, not object identity. A missing
// `accountScope` still permits a later binding, but a null `modelId` does not match 'large'.
test.each<{ name: string; other: RunProfile | undefined; same: boolean; compatible: boolean }>([
  { name: 'an equal profile', other: { ...bound }, same: true, compatible: true },
  {
    name: 'the profile before it is bound to an account',
    other: { ...bound, accountScope: undefined },
    same: false,
    compatible: true,
  },
  {
    name: 'another account',
    other: { ...bound, accountScope: 'account-2' },
    same: false,
    compatible: false,
  },
  { name: 'another model', other: { ...bound, modelId: null }, same: false, compatible: false },
  { name: 'no profile', other: undefined, same: false, compatible: false },
])('comparing a bound profile with $name', ({ other, same, compatible }) => {
  expect(sameRunProfile(bound, other)).toBe(same)
  // The selection comes first and the bound profile second; the unbound case is tested only in
  // this direction.
  expect(compatibleRunProfiles(other, bound)).toBe(compatible)

  const binding = { selection: other, profile: bound, observedAt: '2030-05-01T08:00:00.000Z' }
  expect(runtimeBindingSchema.safeParse(binding).success).toBe(compatible)
})

test('a binding that substitutes the selected model says so', () => {
  const binding = {
    selection: { ...bound, modelId: 'small' },
    profile: bound,
    observedAt: '2030-05-01T08:00:00.000Z',
  }
  // The empty path places the issue on the binding as a whole. `toMatchObject` also checks the
  // array's length, so a second issue would fail.
  expect(runtimeBindingSchema.safeParse(binding).error?.issues).toMatchObject([
    {
      path: [],
      message: 'Runtime binding cannot substitute the selected provider, account or model.',
    },
  ])
})

test('work is bound once: an admission names each owner only once', () => {
  const admission = (...ids: string[]) => ({
    workspaceId: 'workspace',
    occurrenceId: 'occurrence',
    generation: 0,
    turn: 1,
    executionToken: 'token',
    profile: bound,
    observedAt: '2030-05-01T08:00:00.000Z',
    owners: ids.map((id) => ({ id, generation: 0, revision: 0 })),
  })
  // This success shows that the other fields are valid, so the refusal below can come only from
  // the repeated id.
  expect(runtimeAdmissionBindingSchema.safeParse(admission('a', 'b')).success).toBe(true)
  expect(runtimeAdmissionBindingSchema.safeParse(admission('a', 'a')).success).toBe(false)
})
