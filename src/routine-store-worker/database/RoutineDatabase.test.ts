/*
 * Damages saved rows with plain SQL, past the store's own methods, and checks what reading them
 * then gives. Each test starts from a fresh store with one run and one piece of supervised work,
 * saved in a single change, so the revision stands at 1. One intact side must restore the other;
 * with none left, the record is fenced and lists go on without it. The last tests cover failed
 * changes and a second connection that writes during a read.
 */
import { expect, test, vi } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import { StatementCache } from '../../shared/node/storage/StatementCache.ts'
import { columnsOf } from './recordRows.ts'

const run = makeOccurrence({ message: 'Half done' })
const work = makeWork()

async function openWithRecords() {
  const { path, database } = await openRoutineStore()
  // The run is inserted by plain SQL, but inside a transaction, so that `commitChanges` gives it
  // the copy and version the tests rely on.
  database.transaction(() => {
    database.bindWorkspace(run.workspaceId)
    const { id, workspace, state, scheduled, result_time, routine, message } = columnsOf(run)
    database.sql
      .prepare('INSERT INTO runs VALUES (?, ?, ?, ?, ?, NULL, ?, ?, 0, 0, 1, ?)')
      .run(id, workspace, state, scheduled, result_time, routine, message, JSON.stringify(run))
    database.supervision.save('work', work)
  })
  const count = (table: string) =>
    database.sql.prepare(`SELECT count(*) FROM ${table}`).pluck().get()
  return { path, database, count }
}

// The first three cases leave the copy whole, so it replaces the live row; the last three are
// mended from the live row. With `hot` changed, text and digest still agree, and the damage shows
// only when the indexed columns are compared with the record.
test.each([
  ['a column of the live row', `UPDATE runs SET state = 'completed'`],
  ['the live record', `UPDATE runs SET payload = 'garbled'`],
  ['a live row that is lost', 'DELETE FROM runs'],
  ['the text of the copy', `UPDATE routine_record_committed SET record = '{' WHERE kind = 'run'`],
  ['the digest', `UPDATE routine_record_committed SET digest = 'x' WHERE kind = 'run'`],
  ['a column of the copy', `UPDATE routine_record_committed SET hot = 0 WHERE kind = 'run'`],
])('%s is mended from the other side', async (_, damage) => {
  const { path, database, count } = await openWithRecords()
  database.sql.exec(damage)
  expect(database.records.readRun(run.occurrenceId)?.run).toEqual(run)
  expect(count('quarantine')).toBe(0)
  expect(count('routine_record_faults')).toBe(1)

  const mended = (await openRoutineStore(path)).database
  mended.records.repairDamaged()
  expect(mended.records.readRun(run.occurrenceId)?.run).toEqual(run)
  // Still counted over the first connection. A second fault would mean that the first mending
  // never reached the file.
  expect(count('routine_record_faults')).toBe(1)
})

test('a record that is damaged on both sides is fenced, and left out of lists', async () => {
  const { database } = await openWithRecords()
  // The second statement has no `WHERE`, so it overwrites the copies of the configuration values
  // too.
  database.sql.exec(
    `UPDATE runs SET payload = 'x'; UPDATE routine_record_committed SET record = ''`,
  )
  expect(() => database.records.readRun(run.occurrenceId)).toThrow(
    'Saved routine records need integrity recovery.',
  )
  expect(database.readRuns([run.occurrenceId])).toEqual([])
  expect(database.sql.prepare('SELECT kind, id FROM quarantine').all()).toContainEqual({
    kind: 'run',
    id: run.occurrenceId,
  })
})

test('a count that was raised behind the back of the store is not believed', async () => {
  const { database } = await openWithRecords()
  // The copy says 1. A live count of 7 is ahead of it, so the copy may be the outdated side, and
  // neither is believed.
  database.sql.exec(`UPDATE config SET payload = '7' WHERE key = 'revision'`)
  expect(() => database.config('revision')).toThrow(
    expect.objectContaining({ detail: { routineStorageScope: 'configuration' } }),
  )
  // 0 is not ahead of 1, so this passes for ordinary damage: the copy wins and the live row is set
  // back to 1.
  database.sql.exec(`UPDATE config SET payload = '0' WHERE key = 'revision'`)
  expect(database.config('revision')).toBe(1)
})

test.each([
  ['a lost row', 'DELETE FROM supervision'],
  ['a changed row', `UPDATE supervision SET payload = 'garbled'`],
  ['a changed digest', `UPDATE supervision_committed SET digest = 'x'`],
  ['a changed copy', `UPDATE supervision_committed SET payload = 'garbled'`],
])('supervised work survives %s, and readers are told', async (_, damage) => {
  const { database, count } = await openWithRecords()
  database.sql.exec(damage)
  expect(database.supervision.readMany('work', [work.id])).toEqual([work])
  // Saving the records left 1, so the step to 2 comes from the mending.
  expect(database.config('revision')).toBe(2)
  expect(count('quarantine')).toBe(0)
})

test('supervised work of another revision than its copy is fenced, and others are read', async () => {
  const { database } = await openWithRecords()
  const other = { ...work, id: 'work-2' }
  database.transaction(() => database.supervision.save('work', other))
  database.sql.exec(`UPDATE supervision SET revision = 9 WHERE id = '${work.id}'`)
  // The list leaves the fenced work out, whereas asking for it alone throws.
  expect(database.supervision.readMany('work', [work.id, other.id])).toEqual([other])
  expect(() => database.supervision.read('work', work.id)).toThrow('needs integrity recovery')
})

test('a change that fails leaves nothing, and one that answers false is not shown', async () => {
  const { database } = await openWithRecords()
  const save = (value: number, answer: unknown) =>
    database.transaction(() => {
      database.put(`cursor:${run.workspaceId}:any`, value)
      if (answer instanceof Error) throw answer
      return answer
    })
  expect(() => save(1, new Error('stop'))).toThrow('stop')
  // Here the body succeeds. The value is refused only when `commitChanges` parses the changed
  // rows, and the rollback takes the raised revision back as well.
  expect(() => save(0.5, true)).toThrow('Saved routine records need integrity recovery.')
  expect(database.config(`cursor:${run.workspaceId}:any`)).toBe(null)
  // Answering false doesn't undo anything: the 2 is committed, and just the revision stays at 1.
  save(2, false)
  expect(database.config(`cursor:${run.workspaceId}:any`)).toBe(2)
  expect(database.config('revision')).toBe(1)
  expect(() => database.transaction(() => database.bindWorkspace('another'))).toThrow(
    'Routine storage belongs to another workspace.',
  )
})

test('what another process saves during a read is not taken for damage', async () => {
  const { path, database, count } = await openWithRecords()
  const other = (await openRoutineStore(path)).database
  const { prepare } = StatementCache.prototype
  const spy = vi.spyOn(StatementCache.prototype, 'prepare').mockImplementation(function (
    this: StatementCache,
    sql,
  ) {
    // By now the live row has been read and the copy has not. Without a common snapshot the read
    // would pair a live 1 with a copied 2 and note damage. The spy is removed first, or the other
    // store's own reads would come through here again.
    if (sql.includes('FROM routine_record_committed')) {
      spy.mockRestore()
      other.transaction(() => true)
    }
    return prepare.call(this, sql)
  })
  // The first read keeps to the state it began with; the next one sees the other store's change.
  expect(database.config('revision')).toBe(1)
  expect(database.config('revision')).toBe(2)
  expect([count('quarantine'), count('routine_record_faults')]).toEqual([0, 0])
})
