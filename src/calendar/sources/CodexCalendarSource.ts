import { ProductError } from '../../shared/errors/ProductError.ts'
import type { CalendarAccount } from '../../shared/records/calendar.ts'
import type { CalendarScanRequest, CalendarScanResult, CalendarSource } from './CalendarSource.ts'
import { CodexCalendarScan, type ToolCall } from './CodexCalendarScan.ts'

interface Needs {
  /** What ChatGPT may read now. */
  access(): Promise<{ accounts: CalendarAccount[] }>
  call(call: ToolCall, signal: AbortSignal): Promise<unknown>
}

/** Reads the calendars that are connected in ChatGPT, page by page and without any model. */
export class CodexCalendarSource implements CalendarSource {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async accounts() {
    return (await this.#needs.access()).accounts
  }

  async scan(request: CalendarScanRequest): Promise<CalendarScanResult> {
    const { account, runProfile } = request
    if (runProfile.providerId !== 'openai') {
      const message = 'This calendar connection requires ChatGPT to be selected for this work.'
      throw new ProductError('policy-blocked', message)
    }
    const accounts = await this.accounts()
    if (!accounts.some(({ identityKey }) => identityKey === account.identityKey)) {
      throw new ProductError('policy-blocked', 'Calendar account access changed.')
    }
    return new CodexCalendarScan(request, (call, signal) => this.#needs.call(call, signal)).run()
  }
}
