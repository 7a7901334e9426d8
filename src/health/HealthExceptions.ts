/*
 * Lists, adds and removes the user's exceptions through the worker. A change follows a fixed
 * order: read the list, announce the choice if it concerns a single finding, write the list, note
 * the activity, scan again. The scan comes last because only then can it see the new list.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../shared/errors/ProductError.ts'
import { type HealthException, healthExceptionSchema } from '../shared/records/memoryHealth.ts'
import type { HealthPorts } from './HealthPorts.ts'
import { noteActivity } from './noteActivity.ts'
import type { HealthScans } from './scans/HealthScans.ts'
import type { MemoryHealthWorkerClient } from './worker/MemoryHealthWorkerClient.ts'

interface Needs {
  workspaceId: string
  worker: MemoryHealthWorkerClient
  scans: HealthScans
  ports: HealthPorts
}

/**
 * The optional fields become null when they are not given.
 */
type NewException = Pick<HealthException, 'ruleId' | 'subjectPath' | 'reason'> &
  Partial<Pick<HealthException, 'findingFingerprint' | 'target' | 'expiresAt'>>

/** What the user wants no rule to find. Each change counts at once, by a scan. */
export class HealthExceptions {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  list() {
    return this.#needs.worker.listExceptions()
  }

  async create(request: NewException) {
    const { worker } = this.#needs
    const exceptions = await worker.listExceptions()
    // The order of the spread matters: the request may replace the nulls above it, but not the id,
    // the creator or the time below it.
    const exception = healthExceptionSchema.parse({
      findingFingerprint: null,
      target: null,
      expiresAt: null,
      ...request,
      schemaVersion: 1,
      exceptionId: randomUUID(),
      createdBy: 'user',
      createdAt: new Date().toISOString(),
    })
    // Comes before anything is announced or written, so a refused exception changes nothing.
    await this.#assertBelongs(exception)
    await this.#makeWay(exception)
    await worker.writeExceptions([...exceptions, exception])
    await this.#note(
      exception,
      'Exact Memory Health exception created',
      `${exception.ruleId}: ${exception.reason}`,
    )
    // By now the exception is stored, so it stays even if this scan fails.
    await this.#needs.scans.checkAgain({ trigger: 'manual' })
    return exception
  }

  /** Whether there was one with this id. */
  async remove(exceptionId: string) {
    const { worker, scans } = this.#needs
    const exceptions = await worker.listExceptions()
    const exception = exceptions.find((one) => one.exceptionId === exceptionId)
    // An unknown id ends here, with no write, no activity and no scan.
    if (!exception) return false
    await this.#makeWay(exception)
    // Comparing by identity works because the exception was taken from this same array.
    await worker.writeExceptions(exceptions.filter((one) => one !== exception))
    const detail = `Removed the exception for ${exception.ruleId}.`
    await this.#note(exception, 'Memory Health exception removed', detail)
    await scans.checkAgain({ trigger: 'manual' })
    return true
  }

  async #assertBelongs({ ruleId, findingFingerprint, subjectPath }: HealthException) {
    // An exception without a fingerprint is tied to no single finding, so there is nothing to
    // compare it with.
    if (!findingFingerprint) return
    const finding = await this.#needs.worker.finding(findingFingerprint)
    const isSubject = finding.subjects.some(({ path }) => path === subjectPath)
    if (finding.ruleId === ruleId && isSubject) return
    const message = 'Choose an exception belonging to this finding.'
    throw new ProductError('validation-failed', message)
  }

  /**
   * Awaited before the list is written, so that whoever listens on the port can finish first.
   * Without a fingerprint or a choices port it does nothing.
   */
  async #makeWay({ findingFingerprint }: HealthException) {
    const { workspaceId, ports } = this.#needs
    if (findingFingerprint)
      await ports.choices?.beforeChoice({ workspaceId, targetId: findingFingerprint })
  }

  /**
   * The constant type keeps 'exception' and 'recorded' as literals instead of widening them to
   * strings.
   */
  #note({ findingFingerprint }: HealthException, title: string, detail: string) {
    const event = { type: 'exception', outcome: 'recorded', title, detail } as const
    return noteActivity(this.#needs.worker, { ...event, findingFingerprint })
  }
}
