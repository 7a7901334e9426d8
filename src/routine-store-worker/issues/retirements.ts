/*
 * Reads and writes the retirements of issues, kept as JSON payloads next to the key columns that a
 * conflict is decided by.
 */
import { parseJson } from '../../shared/parseJson.ts'
import { type IssueRetirement, issueRetirementSchema } from '../../shared/records/routineStorage.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** A garbled retirement is passed over: a notice that returns does less harm than runs unsaved. */
export function readRetirements(database: RoutineDatabase, workspaceId: string): IssueRetirement[] {
  const texts = database.sql
    .prepare('SELECT payload FROM issue_retirements WHERE workspace = ?')
    .pluck()
    .all(workspaceId) as string[]
  return texts.flatMap((text) => issueRetirementSchema.safeParse(parseJson(text)).data ?? [])
}

export function saveRetirements(database: RoutineDatabase, retirements: IssueRetirement[]) {
  // A stored retirement gives way only to a later one: with 2000 stored, 1500 or another 2000
  // changes nothing, so the order of saving does not matter.
  const save = database.sql.prepare(
    `INSERT INTO issue_retirements VALUES (@workspaceId, @routineId, @scope, @stepId, @targetKey,
        @time, @payload)
      ON CONFLICT (workspace, routine, scope, step, target_key) DO UPDATE
        SET through_time = @time, payload = @payload WHERE @time > through_time`,
  )
  // As JSON, a null target would become the text null, which can conflict; SQLite treats NULLs in
  // a unique key as distinct.
  for (const retirement of retirements) {
    save.run({
      ...retirement,
      targetKey: JSON.stringify(retirement.targetId),
      time: Date.parse(retirement.through),
      payload: JSON.stringify(retirement),
    })
  }
}
