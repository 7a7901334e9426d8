/*
 * Keeps recommendations and their answers as one list in a JSON file below the workspace's product
 * folder. Each change is a function from the saved list to the next one, run by #update, and its
 * checks are made inside that function so that they judge the very list being replaced. Answers
 * and undoing go through #change, which first compares the caller's copy with the stored decision.
 * Two recommendations are equal when their keys are, whatever their ids. New entries are put in
 * front of older ones, and pendingOf relies on that order to pick the newest. pending() and
 * query() first reopen reminders that are due, so these reads can write.
 */
import { join } from 'node:path'
import type {
  CurrentEvidence,
  ReviewDecisions,
} from '../../routines/memory/reviews/ReviewDecisions.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import {
  type MaintenanceDecision,
  type MaintenanceDecisionQuery,
  reopenableDispositions,
} from '../../shared/records/maintenanceDecisions.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { DecisionFile } from './DecisionFile.ts'
import {
  maintenanceDecisionKey,
  maintenanceDecisionRevision,
  settledDecisionKeys,
} from './decisionIdentity.ts'
import { pageDecisions } from './pageDecisions.ts'

interface Needs {
  workspace: string
  /**
   * Gives the UTC time for stamps. Reminder dates are compared with today() instead, as the two
   * can name different days.
   */
  clock: Pick<SystemClock, 'now'>
  /** The user's date. */
  today(): string
}

/**
 * What an answer may set. On resolving, fields left out are reset by unanswered, except
 * evidenceRevisions, which then keeps its stored value.
 */
export type Resolution = Pick<MaintenanceDecision, 'disposition'> &
  Partial<
    Pick<
      MaintenanceDecision,
      | 'userRationale'
      | 'deferUntil'
      | 'evidenceRevisions'
      | 'resolutionMutationIds'
      | 'undoTokens'
      | 'resolutionRepairReceiptId'
      | 'resolutionTaskDismissal'
      | 'resolutionTaskUpdate'
    >
  >

type Bookkeeping = Pick<MaintenanceDecision, 'lastRefresh' | 'automaticRefresh'>

/**
 * Readonly, so a change has to build a new list and leaves the saved one as it was.
 */
type Decisions = readonly MaintenanceDecision[]

/** Nothing is left of how an earlier answer was carried out. */
const unanswered = {
  userRationale: null,
  deferUntil: null,
  resolutionMutationIds: [],
  undoTokens: [],
  resolutionRepairReceiptId: null,
  resolutionTaskDismissal: undefined,
  resolutionTaskUpdate: undefined,
}

/**
 * All recommendations of the workspace's memory reviews, with the user's answers. Whoever changes one
 * passes it as it was read, so that nobody answers what has changed meanwhile.
 */
export class MaintenanceDecisionStore implements Omit<ReviewDecisions, 'settleRecheck'> {
  #needs: Needs
  #file: DecisionFile

  constructor(needs: Needs) {
    const path = join(needs.workspace, productFolder, 'maintenance', 'decisions.json')
    this.#needs = needs
    this.#file = new DecisionFile(path)
  }

  /** What waits for the user. Of equal recommendations the newest, and none that has an answer. */
  async pending() {
    await this.#remind()
    return this.#read(pendingOf)
  }

  async get(decisionId: string) {
    return this.#read((decisions) => find(decisions, decisionId))
  }

  async query(request: MaintenanceDecisionQuery) {
    await this.#remind()
    const decisions = await this.#read((all) => {
      // Compared by object identity, so this has to happen within one read: the copies made
      // afterwards are other objects.
      const pending = new Set(pendingOf(all))
      return all.filter((decision) => decision.disposition !== 'pending' || pending.has(decision))
    })
    const { dispositions } = request
    // No dispositions means no filter.
    const isAskedFor = ({ disposition }: MaintenanceDecision) =>
      !dispositions.length || dispositions.includes(disposition)
    return pageDecisions(decisions.filter(isAskedFor), request)
  }

  /**
   * Returns the ids that were entered. A recommendation equal to a known one is passed over
   * without an error.
   */
  async recordBatch(decisions: MaintenanceDecision[]) {
    const recorded: string[] = []
    await this.#update((saved) => addNew(saved, decisions, recorded))
    return recorded
  }

  /** The replaced ones stay until the recheck is settled. */
  async recordRefreshProposals(expected: MaintenanceDecision[], proposals: MaintenanceDecision[]) {
    const recorded: string[] = []
    await this.#update((saved) => {
      // Ids of the expected decisions that still wait and have not changed since they were read. A
      // proposal for one answered during the recheck is dropped below, as is one that replaces
      // nothing.
      const current = new Set(
        expected
          .filter((decision) => saved.some((one) => isPending(one) && isSame(one, decision)))
          .map(({ decisionId }) => decisionId),
      )
      const wanted = proposals.filter(({ supersedesDecisionId: id }) => id && current.has(id))
      return addNew(saved, wanted, recorded)
    })
    return recorded
  }

  /** Saves an answer. Equal recommendations need none any more. */
  async resolve(expected: MaintenanceDecision, resolution: Resolution) {
    const { disposition, deferUntil } = resolution
    // Dates in the form 2030-05-02 sort as text in calendar order. Today is refused too: with
    // today at 2030-05-01, the first date accepted is 2030-05-02.
    if (disposition === 'deferred' && (!deferUntil || deferUntil <= this.#needs.today()))
      throw new ProductError('validation-failed', 'Choose a future reminder date')
    const { decisionId } = expected
    const key = maintenanceDecisionKey(expected)
    // Waiting decisions with the same key are closed along with this one. When this one is itself
    // being superseded, its replacement may have the same key and has to stay pending, hence the
    // exception.
    const isSettled = (other: MaintenanceDecision) =>
      isPending(other) &&
      maintenanceDecisionKey(other) === key &&
      !(disposition === 'superseded' && other.supersedesDecisionId === decisionId)
    // The order of the spreads matters: unanswered clears what an earlier answer left, then the
    // resolution puts in what belongs to the new one.
    return this.#change(expected, (stored, decisions) => [
      { ...stored, ...unanswered, ...resolution, updatedAt: this.#now() },
      ...without(decisions, decisionId).map((other) =>
        isSettled(other) ? { ...other, disposition: 'superseded' as const } : other,
      ),
    ])
  }

  /** After the change was taken back. What had to stay of it is told beside the user's own note. */
  markUndone(expected: MaintenanceDecision, note?: string) {
    return this.#change(expected, (stored, decisions) => {
      const notes = [stored.userRationale, note].filter(Boolean).join('\n')
      // The limit counts the line break as well: a note of 1990 characters and one of 20 make
      // 2011, so the user's note stays alone and the addition is dropped. With neither note the
      // value is null.
      const userRationale = notes.length <= 2000 ? notes || null : stored.userRationale
      const undone = { disposition: 'undone' as const, userRationale, updatedAt: this.#now() }
      // Mutation ids and undo tokens stay on the decision; only its disposition, note and time
      // change.
      return [{ ...stored, ...undone }, ...without(decisions, stored.decisionId)]
    })
  }

  /** Notes how rechecks stand, for all or, when one has changed meanwhile, for none. */
  async noteRefresh(notes: { expected: MaintenanceDecision; state: Bookkeeping }[]) {
    let isNoted = false
    await this.#update((saved) => {
      // Each decision must still be pending and unchanged. An empty list of notes passes and
      // returns true.
      isNoted = notes.every(({ expected }) =>
        saved.some((one) => isPending(one) && isSame(one, expected)),
      )
      const states = new Map(notes.map(({ expected, state }) => [expected.decisionId, state]))
      if (!isNoted) return saved
      return saved.map((one) => {
        const state = states.get(one.decisionId)
        return state ? { ...one, ...state } : one
      })
    })
    return isNoted
  }

  /**
   * Puts a new pending decision in place of each answered one whose evidence or rule version
   * changed or whose reminder is due, and returns how many there were.
   */
  async reopenChanged({ currentEvidence, currentRuleVersions, now }: CurrentEvidence) {
    let count = 0
    await this.#update((saved) => {
      const reopened = saved.flatMap((decision) => {
        const { findingFingerprint, ruleId, evidenceRevisions, ruleVersion } = decision
        // A finding or rule without an entry counts as unchanged. With two empty maps only due
        // reminders are left, which is how #remind uses this method.
        const evidence = currentEvidence.get(findingFingerprint) ?? evidenceRevisions
        const version = currentRuleVersions.get(ruleId) ?? ruleVersion
        const isChanged = !isSameSet(evidence, evidenceRevisions) || version !== ruleVersion
        if (!isReopenable(decision) || !(isChanged || this.#isDue(decision))) return []
        // The question is asked again as a new decision, so the old one keeps its answer as a
        // record. The link in supersedesDecisionId also tells the step below which originals to
        // close.
        return {
          ...decision,
          ...unanswered,
          // What was checked before the answer says nothing of the memory now.
          lastRefresh: undefined,
          automaticRefresh: undefined,
          decisionId: crypto.randomUUID(),
          disposition: 'pending' as const,
          // The next answer is for the evidence of now: otherwise it would be asked for every time.
          evidenceRevisions: evidence,
          ruleVersion: version,
          createdAt: now,
          reopenedAt: now,
          updatedAt: now,
          supersedesDecisionId: decision.decisionId,
        }
      })
      count = reopened.length
      // The originals are closed in the same write, so the list never holds an old answer in force
      // beside its new question.
      const replaced = new Set(reopened.map(({ supersedesDecisionId }) => supersedesDecisionId))
      const rest = saved.map((one) =>
        replaced.has(one.decisionId)
          ? { ...one, disposition: 'superseded' as const, updatedAt: now }
          : one,
      )
      return [...reopened, ...rest]
    })
    return count
  }

  /** Asks again what the user wanted to be reminded of. */
  async #remind() {
    // Looks first, so that reading the pending list writes only when a reminder is due.
    const due = await this.#read((decisions) => decisions.filter((one) => this.#isDue(one)))
    if (!due.length) return
    const none = { currentEvidence: new Map(), currentRuleVersions: new Map() }
    await this.reopenChanged({ ...none, now: this.#now() })
  }

  /**
   * Due from the chosen day itself onwards, and also later if nobody looked on that day.
   */
  #isDue({ disposition, deferUntil }: MaintenanceDecision) {
    return disposition === 'deferred' && deferUntil !== null && deferUntil <= this.#needs.today()
  }

  /**
   * Changes one decision if it is still as the caller read it, and returns a copy of it as saved.
   * The change must keep that decision's id in the list, or the lookup at the end throws.
   */
  async #change(
    expected: MaintenanceDecision,
    change: (stored: MaintenanceDecision, all: Decisions) => Decisions,
  ) {
    const { decisionId } = expected
    const changed = await this.#update((saved) => {
      const stored = find(saved, decisionId)
      if (isSame(stored, expected)) return change(stored, saved)
      throw new ProductError('conflict', 'This recommendation changed. Review its latest version.')
    })
    return structuredClone(find(changed, decisionId))
  }

  #update(change: (saved: Decisions) => Decisions) {
    return this.#file.update(change)
  }

  /** Copies, which the caller may change. */
  async #read<T>(select: (decisions: Decisions) => T): Promise<T> {
    // The selection runs before the copying, so only what it picks is cloned.
    return structuredClone(select(await this.#file.read()))
  }

  #now() {
    return this.#needs.clock.now().toISOString()
  }
}

function find(decisions: Decisions, decisionId: string) {
  const decision = decisions.find((one) => one.decisionId === decisionId)
  if (decision) return decision
  throw new ProductError('not-found', 'Maintenance decision not found')
}

function without(decisions: Decisions, decisionId: string) {
  return decisions.filter((one) => one.decisionId !== decisionId)
}

function isPending({ disposition }: MaintenanceDecision) {
  return disposition === 'pending'
}

/**
 * The id alone is not enough: a decision keeps its id when it is answered, and the revision tells
 * the two states apart.
 */
function isSame(a: MaintenanceDecision, b: MaintenanceDecision) {
  return (
    a.decisionId === b.decisionId &&
    maintenanceDecisionRevision(a) === maintenanceDecisionRevision(b)
  )
}

function isReopenable({ disposition }: MaintenanceDecision) {
  return reopenableDispositions.includes(disposition)
}

/**
 * Order and repeats do not count: a, a, b equals b, a, as both hold two distinct items. Comparing
 * the sizes catches an item that only the first list has.
 */
function isSameSet(a: string[], b: string[]) {
  const known = new Set(a)
  return known.size === new Set(b).size && b.every((item) => known.has(item))
}

/**
 * Starts with the keys that are settled and adds each key it lets through, so the first of equal
 * entries wins and later ones are hidden.
 */
function pendingOf(decisions: Decisions) {
  const known = settledDecisionKeys(decisions)
  return decisions.filter((decision) => {
    const key = isPending(decision) && maintenanceDecisionKey(decision)
    if (!key || known.has(key)) return false
    known.add(key)
    return true
  })
}

function addNew(saved: Decisions, decisions: MaintenanceDecision[], recorded: string[]) {
  const result = [...saved]
  for (const decision of decisions) {
    const { decisionId, supersedesDecisionId } = decision
    const key = maintenanceDecisionKey(decision)
    // Known is an equal recommendation that is pending or answered, including one added earlier in
    // this same batch. Superseded ones do not block, nor does the pending one that this decision
    // is meant to replace; otherwise a recheck that says the same again could never be entered.
    const isKnown = result.some(
      (other) =>
        other.decisionId !== decisionId &&
        other.disposition !== 'superseded' &&
        !(isPending(other) && other.decisionId === supersedesDecisionId) &&
        maintenanceDecisionKey(other) === key,
    )
    if (isKnown) continue
    // The same id is overwritten where it stands. Others go to the front one by one, so a batch of
    // a, b ends up as b, a before the saved ones.
    const place = result.findIndex((other) => other.decisionId === decisionId)
    if (place === -1) result.unshift(decision)
    else result[place] = decision
    recorded.push(decisionId)
  }
  return result
}
