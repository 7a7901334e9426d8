import { DiagnosticLimits, type DiagnosticRecord } from '../../records/diagnostics.ts'

/** The records that wait to be written. Of too many, the details go first, then the oldest. */
export class RecordQueue {
  #entries: { record: DiagnosticRecord; bytes: number }[] = []
  #bytes = 0

  get length() {
    return this.#entries.length
  }

  /** Answers the records for which there was no room, perhaps the new one itself. */
  add(record: DiagnosticRecord): DiagnosticRecord[] {
    const bytes = Buffer.byteLength(JSON.stringify(record)) + 1
    if (bytes > DiagnosticLimits.recordBytes) return [record]
    const lost: DiagnosticRecord[] = []
    while (!this.#hasRoomFor(bytes)) {
      const oldestDetail = this.#entries.findIndex((entry) => entry.record.level === 'debug')
      if (oldestDetail < 0 && record.level === 'debug') return [...lost, record]
      const [evicted] = this.#entries.splice(Math.max(0, oldestDetail), 1)
      this.#bytes -= evicted!.bytes
      lost.push(evicted!.record)
    }
    this.#entries.push({ record, bytes })
    this.#bytes += bytes
    return lost
  }

  takeAll() {
    const records = this.#entries.map(({ record }) => record)
    this.#entries = []
    this.#bytes = 0
    return records
  }

  #hasRoomFor(bytes: number) {
    const { queueRecords, queueBytes } = DiagnosticLimits
    return this.#entries.length < queueRecords && this.#bytes + bytes <= queueBytes
  }
}
