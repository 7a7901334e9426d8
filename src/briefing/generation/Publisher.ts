import type { BriefingEvidence, BriefingMeeting } from '../../shared/records/briefing.ts'
import { uniqueEvidence } from '../evidence/briefingEvidence.ts'
import { renameEvidence } from '../evidence/renameEvidence.ts'
import { citedBy } from '../joinBriefings.ts'
import { assertCurrent, type Generation } from './Generation.ts'
import type { Discovery } from './selectMeetings.ts'

interface Finished {
  meeting: BriefingMeeting
  /** In which all that it cites is found. */
  evidence: readonly BriefingEvidence[]
  reused: boolean
}

/** Hands over finished meetings one at a time, in the order in which they come. */
export class Publisher {
  readonly meetings: BriefingMeeting[] = []
  /** All that the meetings cite. */
  readonly evidence: BriefingEvidence[] = []
  /** Mail and pages that are proved: other meetings may cite them, too. */
  readonly shared = new Map<string, BriefingEvidence>()
  /** The source for which each name stands in this briefing. */
  readonly names: Map<string, BriefingEvidence>
  #generation: Generation
  #discovery: Discovery | undefined
  #total: number
  #last: Promise<unknown> = Promise.resolve()

  constructor(
    generation: Generation,
    { discovery, total }: { discovery: Discovery | undefined; total: number },
  ) {
    this.#generation = generation
    this.#discovery = discovery
    this.#total = total
    const known = [...generation.request.evidence.evidence, ...(discovery?.content.evidence ?? [])]
    this.names = new Map(known.map((item) => [item.evidenceId, item]))
  }

  publish(finished: Finished) {
    const done = this.#last.then(() => this.#publish(finished))
    // Whoever has published it learns of its failure; the next one tries by itself.
    this.#last = done.catch(() => {})
    return done
  }

  async #publish({ meeting: given, evidence: known, reused }: Finished) {
    const { request } = this.#generation
    await assertCurrent(request)
    const cited = uniqueEvidence(citedBy(given, known))
    const { meeting, evidence } = renameEvidence({ meeting: given, evidence: cited }, this.names)
    for (const item of evidence) this.names.set(item.evidenceId, item)
    this.meetings.push(meeting)
    this.evidence.push(...evidence)
    const completed = this.meetings.length
    const total = Math.max(this.#total, completed)
    const kept = await request.onMeetingGenerated({ meeting, evidence, completed, total, reused })
    for (const item of kept) {
      this.names.set(item.evidenceId, item)
      if (item.kind === 'mail' || item.kind === 'public') this.shared.set(item.fingerprint, item)
    }
    if (meeting.preparation?.status === 'ready') await this.#discovery?.complete(meeting.meetingId)
  }
}
