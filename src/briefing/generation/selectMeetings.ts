/*
 * Settles which meetings of the day get a brief, and keeps the choice so that later turns of a
 * routine needn't ask again. Each meeting gets an id from its identity and start, and the ids and
 * excerpts together form the key under which a saved choice is looked up. Only when none is found
 * does the model choose, from the listed ids alone. The choice lives in a Discovery, which also
 * records finished meetings and writes itself back after each.
 */
import { asMap } from '../../shared/asMap.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type BriefingDiscovery,
  type BriefingStageCheckpoint,
  sortBriefingMeetings,
} from '../../shared/records/briefing.ts'
import type { DayCalendar } from '../calendar/BriefingCalendarReader.ts'
import type { CalendarMeeting } from '../calendar/meetingsOfDay.ts'
import { uniqueEvidence } from '../evidence/briefingEvidence.ts'
import { mostMeetings } from '../joinBriefings.ts'
import { meetingIdentityKey } from '../meetingIdentity.ts'
import { meetingSelectionPrompt } from './briefingPrompts.ts'
import { assertCurrent, type Generation, stageKey } from './Generation.ts'
import { runPass } from './StagePass.ts'

const mostSources = 200

/** The meetings of the date that need a brief, as all turns of one run know them. */
export class Discovery {
  /**
   * Only the reference is fixed: complete() adds to completedMeetingIds in place, and whoever
   * holds the content sees it.
   */
  readonly content: BriefingDiscovery
  #generation: Generation
  #key: string

  constructor(generation: Generation, key: string, content: BriefingDiscovery) {
    this.#generation = generation
    this.#key = key
    this.content = content
  }

  /** A later turn of this run leaves the meeting as it is. */
  async complete(meetingId: string) {
    const { completedMeetingIds } = this.content
    // A second call for the same meeting neither adds nor writes anything.
    if (completedMeetingIds.includes(meetingId)) return
    completedMeetingIds.push(meetingId)
    await this.save()
  }

  async save() {
    const { checkpoints, request, startedAt } = this.#generation
    // Only a routine has later turns.
    if (!request.execution?.stages) return
    // Writes the whole content each time under the same key, so the latest state replaces the one
    // before. The calendar sources travel inside discovery, from where selectMeetings restores
    // them.
    await checkpoints.write({
      key: this.#key,
      localDate: request.evidence.localDate,
      stage: 'selection',
      phase: 'complete',
      discovery: this.content,
      updatedAt: startedAt,
      sourceCheckedAt: startedAt,
      sourceRunId: 'verified-discovery',
      prompt: '',
      assistantText: '',
      sources: [],
      calendarReadObserved: true,
      mailReadConnectorIds: [],
    })
  }
}

/** Lets the AI choose once a run, unless the calendar has changed since. */
export async function selectMeetings(generation: Generation, { meetings }: DayCalendar) {
  const { checkpoints, request, observations } = generation
  const candidates = unique(meetings.map((meeting) => ({ ...meeting, selectionId: idOf(meeting) })))
  const parts = candidates.map(({ selectionId, reference }) => [selectionId, reference.excerpt])
  // An added, removed or moved meeting, or another excerpt, gives a new key, so the saved choice
  // is no longer found and the model is asked again. A rebuild has a key of its own as well.
  const key = stageKey(generation, 'selection', ['verified-discovery-v1', request.rebuild, parts])
  const saved = await checkpoints.read(request.evidence.localDate, key)
  // The request may have gone stale during the read, and the next step can start a model run.
  await assertCurrent(request)
  const content = discoveryOf(saved) ?? (await choose(generation, candidates))
  observations.restoreSources(content.sources)
  const discovery = new Discovery(generation, key, content)
  if (!saved) await discovery.save()
  return discovery
}

function discoveryOf(checkpoint: BriefingStageCheckpoint | undefined) {
  return checkpoint?.phase === 'complete' ? checkpoint.discovery : undefined
}

type Candidate = CalendarMeeting & { selectionId: string }

async function choose(generation: Generation, candidates: Candidate[]): Promise<BriefingDiscovery> {
  // An empty day needs no model.
  const ids = candidates.length ? await askForIds(generation, candidates) : []
  // Filtering the candidates, not the ids, makes a repeated id harmless and keeps the calendar's
  // order. The limit therefore cuts off the last listed meetings, not those the model named last.
  const chosen = candidates
    .filter(({ selectionId }) => ids.includes(selectionId))
    .slice(0, mostMeetings)
  const sources = chosen.map(({ source }) => source)
  // The source and the user's address are split off from each meeting; the sources are kept in
  // their own list, and the calendar reference becomes the meeting's first evidence.
  return {
    calendarReadObserved: true,
    completedMeetingIds: [],
    meetings: sortBriefingMeetings(
      chosen.map(({ selectionId, reference, source: _, userAddress: __, ...meeting }) => ({
        ...meeting,
        meetingId: selectionId,
        evidenceIds: [reference.evidenceId],
      })),
    ),
    evidence: uniqueEvidence(chosen.map(({ reference }) => reference)),
    sources: sources.slice(0, mostSources),
  }
}

async function askForIds(generation: Generation, candidates: Candidate[]) {
  const { localDate } = generation.request.evidence
  const prompt = meetingSelectionPrompt(localDate, candidates)
  // The choice is made from the prompt alone, so no tools, accounts or capabilities are granted.
  const { answer } = await runPass(generation, {
    stage: 'selection',
    parts: candidates.map(({ reference: _, source: __, ...meeting }) => meeting),
    runId: crypto.randomUUID(),
    prompt,
    // The list of meetings is all there is to say, so a refused answer gets the same question
    // again.
    repairPrompt: () => prompt,
    access: { allowedConnectorTools: [], externalAccounts: [] },
    requiredCapabilities: [],
    isUsable: (given) => eventIdsOf(given, candidates) !== undefined,
  })
  return eventIdsOf(answer, candidates) ?? []
}

/** Nothing unless every one is the id of a listed event. */
function eventIdsOf(answer: unknown, candidates: readonly Candidate[]) {
  // An empty list is a valid answer and means that no meeting needs a brief. One unlisted id makes
  // the whole answer unusable: with a and b listed, ["a", "x"] gives undefined, not ["a"].
  const ids = asMap(answer)?.eventIds
  const isListed = (id: unknown) => candidates.some(({ selectionId }) => selectionId === id)
  return Array.isArray(ids) && ids.every(isListed) ? (ids as string[]) : undefined
}

/**
 * The start is part of the identity, so two meetings alike in all else but their time get
 * different ids, while the same meeting gets its id back in every turn.
 */
function idOf(meeting: CalendarMeeting) {
  const identity = JSON.stringify([meetingIdentityKey(meeting), meeting.startsAt])
  return `meeting-${sha256Hex(identity).slice(0, 32)}`
}

/** A calendar may list the same meeting twice. */
function unique(candidates: readonly Candidate[]) {
  // A Map keeps the place of the first entry but the value of the last: A1, B, A2 with the same id
  // for both A's gives A2, B.
  return [...new Map(candidates.map((meeting) => [meeting.selectionId, meeting])).values()]
}
