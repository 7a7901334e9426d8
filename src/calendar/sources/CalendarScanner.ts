import type { ConnectorRead, ReadWatcher } from '../../runtime/policy/connectorPorts.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { CalendarScanRequest, CalendarScanResult, CalendarSource } from './CalendarSource.ts'
import { ClaudeCalendarScan } from './ClaudeCalendarScan.ts'
import { type SliceNeeds, SliceRuns } from './SliceRuns.ts'

/** Has Claude read a calendar, part by part: only its agent reaches the calendars connected there. */
export class CalendarScanner implements CalendarSource, ReadWatcher {
  #needs: SliceNeeds
  #runs: SliceRuns

  constructor(needs: SliceNeeds) {
    this.#needs = needs
    this.#runs = new SliceRuns(needs)
  }

  async accounts() {
    return (await this.#needs.access()).accounts
  }

  /** The events come from what the tools have answered, never from the model's words. */
  readSucceeded(read: ConnectorRead, output: unknown) {
    this.#runs.observe(read, output)
  }

  readFailed(read: ConnectorRead, failure: SourceFailure) {
    this.#runs.observeFailure(read, failure)
  }

  async scan(request: CalendarScanRequest): Promise<CalendarScanResult> {
    const { account, runProfile } = request
    const accounts = await this.accounts()
    const isListed = accounts.some(({ identityKey }) => identityKey === account.identityKey)
    if (runProfile.providerId !== 'anthropic' || !isListed) {
      throw new ProductError('policy-blocked', 'Calendar account access changed.')
    }
    return new ClaudeCalendarScan(request, this.#runs).run()
  }
}
