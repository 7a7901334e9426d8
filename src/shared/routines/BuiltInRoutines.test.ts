/*
 * Checks that the built-in routines pass through their schema unchanged, and that their IDs are
 * exactly the known ones, without gaps or duplicates.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { routineDefinitionSchema, routineIdSchema } from '../records/routines.ts'
import { BuiltInRoutines } from './BuiltInRoutines.ts'

test('every routine has one definition that other processes accept', () => {
  expect(z.array(routineDefinitionSchema).parse(BuiltInRoutines)).toEqual(BuiltInRoutines)
  const ids = BuiltInRoutines.map(({ id }) => id)
  expect(ids.sort()).toEqual([...routineIdSchema.options].sort())
})
