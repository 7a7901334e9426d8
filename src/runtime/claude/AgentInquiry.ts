import { randomUUID } from 'node:crypto'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { InquiryTopic, UnavailableReport } from './inquiryTopics.ts'

/** What is asked of the agent process. */
export interface Question {
  type: 'model-catalog' | 'skill-catalog' | 'usage'
  requestId: string
  workspacePath: string
  executablePath: string
}

interface Answer<Report> {
  report: Promise<Report>
  /** Infinite while the agent is still asked. */
  until: number
}

/**
 * Asks Claude's agent one thing about itself. Each question starts the agent's program, so equal ones
 * share one answer, also for a while afterwards. Never fails: the report says what went wrong.
 */
export class AgentInquiry<Report extends { status: string }> {
  #topic: InquiryTopic<Report>
  /** Fails when the agent process does not start. */
  #send: (question: Question) => Promise<void>
  #answers = new Map<string, Answer<Report>>()
  /** By request. */
  #waiting = new Map<string, (report: Report) => void>()

  constructor(topic: InquiryTopic<Report>, send: (question: Question) => Promise<void>) {
    this.#topic = topic
    this.#send = send
  }

  async ask(workspacePath: string, executablePath: string, refresh = false) {
    const key = JSON.stringify([workspacePath, executablePath])
    const known = this.#answers.get(key)
    const holds = known && (refresh ? known.until === Infinity : performance.now() < known.until)
    const { report } = holds ? known : this.#begin(key, workspacePath, executablePath)
    return this.#inTime(report)
  }

  /** What the agent process answered; nothing when it could not. */
  settle(requestId: string, report: Report | null, error: string | null) {
    this.#waiting.get(requestId)?.(report ?? this.unavailable(error ?? this.#topic.failed))
  }

  get isWaiting() {
    return this.#waiting.size > 0
  }

  /** The agent process has ended. What it has answered still holds. */
  end(hasCrashed: boolean) {
    const { crashed, stopped } = this.#topic
    const report = this.unavailable(hasCrashed ? crashed : stopped)
    for (const answer of this.#waiting.values()) answer(report)
  }

  /** The next question is asked anew. */
  forget() {
    this.#answers.clear()
  }

  unavailable(message: string) {
    const common: UnavailableReport = {
      schemaVersion: 1,
      providerId: 'anthropic',
      providerDisplayName: 'Claude',
      status: 'unavailable',
      message,
      generatedAt: new Date().toISOString(),
    }
    return this.#topic.unavailable(common)
  }

  #begin(key: string, workspacePath: string, executablePath: string) {
    const answer = { report: this.#request(workspacePath, executablePath), until: Infinity }
    this.#answers.set(key, answer)
    answer.report.then(({ status }) => {
      answer.until = status === 'ready' ? performance.now() + this.#topic.holdsMs : 0
    })
    return answer
  }

  async #request(workspacePath: string, executablePath: string) {
    const { type, failed, stopped } = this.#topic
    const requestId = randomUUID()
    const answered = new Promise<Report>((resolve) => this.#waiting.set(requestId, resolve))
    try {
      await this.#send({ type, requestId, workspacePath, executablePath })
      return await answered
    } catch (failure) {
      const isStopped = failure instanceof ProductError && failure.code === 'cancelled'
      if (!isStopped) diagnostics.capture('runtime.failed', failure)
      return this.unavailable(isStopped ? stopped : failed)
    } finally {
      this.#waiting.delete(requestId)
    }
  }

  /** A late answer is still there for the next who asks. */
  async #inTime(report: Promise<Report>) {
    const { limitMs, late } = this.#topic
    let timer: NodeJS.Timeout | undefined
    const limit = new Promise<Report>((resolve) => {
      timer = setTimeout(() => resolve(this.unavailable(late)), limitMs)
    })
    try {
      return await Promise.race([report, limit])
    } finally {
      clearTimeout(timer)
    }
  }
}
