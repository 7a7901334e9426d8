/*
 * Sends three runs of one routine through a scripted handler, on a clock that the test moves
 * itself. The listener is attached before the scheduler starts, so it hears the progress of the
 * first run too.
 */
import { expect, test } from 'vitest'
import { openExecutor } from '../../../../test/support/openExecutor.ts'
import { fail, hangUntilStopped, yieldTurns } from '../../../../test/support/ScriptedHandler.ts'
import type { RecordedEvent } from '../../maker/AccountServiceController.ts'
import { reportOutcomes } from './reportOutcomes.ts'

test('each run that has ended by itself is counted once, however many turns it took', async () => {
  const { scheduler, clock, store, handler } = await openExecutor()
  const events: RecordedEvent[] = []
  reportOutcomes({ recordUsageEvent: (event) => void events.push(event) }, scheduler, store)
  scheduler.start()
  const run = async (script: typeof handler.script) => {
    handler.script = script
    const { occurrenceId } = await scheduler.runNow('email-triage')
    await clock.advance(1000)
    return occurrenceId
  }
  await run(yieldTurns(2))
  await run(fail(new Error('It broke.')))
  await scheduler.cancel(await run(hangUntilStopped))
  await clock.advance(1000)
  // For an array, `toMatchObject` compares the length as well, so a second event from the yielded
  // turns, the error or the cancelled run would fail here.
  expect(events).toMatchObject([
    { name: 'feature.outcome', feature: 'email.triage', mode: 'interactive', outcome: 'completed' },
  ])
})
