/*
 * Runs the task tools for the model: it checks the arguments, finds the user's words in the run,
 * has the change judged by them, and only then calls the task or promotion service. Listing and
 * searching skip the words and the judgement; preparing a promotion needs the words but no
 * judgement. Verdicts, created tasks and proposals are remembered for each run, so that repeated
 * calls share their results and a proposal can't be accepted before the user has said more.
 * Changes return their result with a receipt that carries the hash of the user's words.
 */
import type * as z from 'zod'
import type {
  ActiveConversationRuns,
  ConversationRun,
  UserStatement,
} from '../../conversations/runs/ActiveConversationRuns.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { TaskToolArguments, type TaskToolName } from '../../shared/records/productTools.ts'
import type {
  MemoryPromotionProposal,
  MemoryPromotionRequest,
  MemoryPromotionResult,
  TaskChangeAuthorization,
  TaskCommandOperation,
} from '../../shared/records/taskCommands.ts'
import type {
  NewObligation,
  ObligationMutationResult,
  ObligationPatch,
  StoredObligation,
} from '../../shared/records/tasks.ts'
import type { TaskService } from '../TaskService.ts'
import type { MemoryTaskPromotions } from './promotions/MemoryTaskPromotions.ts'
import { readInstruction } from './readInstruction.ts'
import { resolveTask } from './resolveTask.ts'
import type { TaskAuthorizationChecker } from './TaskAuthorizationChecker.ts'
import { promotionReceipt, taskCommandReceipt } from './taskReceipts.ts'

interface Needs {
  tasks: TaskService
  promotions: MemoryTaskPromotions
  checker: Pick<TaskAuthorizationChecker, 'authorize'>
  activeRuns: Pick<ActiveConversationRuns, 'find' | 'statements'>
  clock: { now(): Date }
}

/** What is known of the changes that one run has asked for, by their keys. */
interface RunChanges {
  /**
   * Holds promises, not results, so a call that comes while the check is running waits for the
   * same one.
   */
  verdicts: Map<string, Promise<TaskChangeAuthorization>>
  created: Map<string, Promise<ObligationMutationResult>>
  /** By the ids of its proposals: how much the user had said by then. */
  proposed: Map<string, number>
}

/** The user's words in a run, by which its changes are judged. */
interface Instruction {
  run: ConversationRun
  statements: readonly UserStatement[]
  text: string
  messageHash: string
}

type Arguments = { [Name in TaskToolName]: z.output<(typeof TaskToolArguments)[Name]> }
type ManyTasks = 'complete' | 'reopen' | 'dismiss'

const outcomes = { complete: 'completed', reopen: 'reopened', dismiss: 'dismissed' } as const
const isOpen = ({ state }: StoredObligation) => state === 'open'

/**
 * Lets the model read the tasks, and change them where the user's own words ask for just that change.
 * Runs that no message of the user has started can only read.
 */
export class TaskToolExecutor {
  readonly names = Object.keys(TaskToolArguments) as TaskToolName[]
  #needs: Needs
  /**
   * Keyed by the run object and not by its id, so what is known goes away with the run and needs
   * no cleaning up.
   */
  #changes = new WeakMap<ConversationRun, RunChanges>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async execute(name: string, input: Record<string, unknown>, { runId }: { runId: string }) {
    const tool = this.#tools[name as TaskToolName]
    if (!tool) throw new ProductError('unsupported', 'Unknown task command')
    // Input that doesn't fit the tool's schema fails here, before any judgement or service call.
    const given = TaskToolArguments[name as TaskToolName].parse(input)
    // TypeScript can't tie a name known only at run time to its argument type. The cast holds
    // because the schema and the tool are looked up by the same name.
    return tool(given as never, runId)
  }

  #tools: {
    [Name in TaskToolName]: (given: Arguments[Name], runId: string) => Promise<unknown>
  } = {
    obligation_today_list: () => this.#needs.tasks.today(),
    obligation_ledger_search: ({ text }) => this.#needs.tasks.ledger({ text, limit: 20 }),
    obligation_create: (task, runId) => this.#create(task, runId),
    // The judge gets the selector with the patch, since the user must have asked for this change
    // to this task; the service gets the patch alone.
    obligation_edit: ({ selector, patch }, runId) =>
      this.#update('edit', { selector, patch }, patch, runId),
    obligation_reschedule: ({ selector, ...days }, runId) =>
      this.#update('reschedule', { selector, ...days }, days, runId),
    obligation_complete: ({ selectors }, runId) => this.#changeMany('complete', selectors, runId),
    obligation_reopen: ({ selectors }, runId) => this.#changeMany('reopen', selectors, runId),
    obligation_dismiss: ({ selectors }, runId) => this.#changeMany('dismiss', selectors, runId),

    // Neither of these writes anything, so neither is judged.
    obligation_prepare_memory_promotion: (request, runId) =>
      this.#propose(runId, (talk) => this.#needs.promotions.prepare(request, talk)),
    obligation_retry_memory_promotion: (_, runId) =>
      this.#propose(runId, (talk) => this.#needs.promotions.retry(talk)),

    obligation_promote_from_memory: async (request, runId) => {
      const asked = this.#instruction(runId)
      const change = promotionChangeSummary(request)
      // The disposition "review" doesn't stop the call. It goes on with automatic set to false and
      // leaves it to the promotions what to do then.
      const automatic = (await this.#judge('promote', change, asked)) !== 'review'
      const { conversationId } = asked.run
      return this.#answerPromotion(
        await this.#needs.promotions.promote(request, automatic, conversationId, asked.text),
        asked,
      )
    },
    obligation_accept_memory_promotion: async ({ proposalId }, runId) => {
      const asked = this.#instruction(runId)
      // If the proposal was made after two statements, accepting it still fails with two and goes
      // on to the judge with three. An id this run hasn't recorded counts from 0.
      const before = this.#changesOf(asked.run).proposed.get(proposalId) ?? 0
      // Nobody can have approved what they haven't seen yet.
      if (asked.statements.length <= before) throw notAuthorized('not-requested')
      const change = { sealedProposal: true }
      const automatic = (await this.#judge('accept-promotion', change, asked)) !== 'review'
      const { conversationId } = asked.run
      return this.#answerPromotion(
        await this.#needs.promotions.accept(proposalId, automatic, conversationId),
        asked,
      )
    },
  }

  async #propose(runId: string, prepare: (talk: string) => Promise<MemoryPromotionProposal>) {
    const { run, statements } = this.#instruction(runId)
    const proposal = await prepare(run.conversationId)
    this.#changesOf(run).proposed.set(proposal.proposalId, statements.length)
    return proposal
  }

  /** Models repeat calls of which they have lost sight: the same task in one run is one task. */
  async #create(task: NewObligation, runId: string) {
    const asked = this.#instruction(runId)
    // Judged before the lookup below, so a repeated call needs the user's consent as well.
    await this.#judge('create', task, asked)
    const { created } = this.#changesOf(asked.run)
    // The key is the exact JSON of the task, so any difference in a field makes it another task.
    const key = sha256Hex(JSON.stringify(task))
    const { tasks } = this.#needs
    const earlier = created.get(key)
    if (earlier) {
      // A repeat that comes while the first creation is running waits for it, and fails with it
      // too.
      const { obligation, undoAvailable } = await earlier
      // A task that can't be read counts as gone. Then, or if it is no longer open, the code below
      // creates a new one.
      const current = await tasks.get(obligation.obligationId).catch(() => undefined)
      // Without a receipt: nothing has changed.
      if (current?.state === 'open') return { obligation: current, undoAvailable }
    }
    const creation = tasks.create(task)
    // Stored before it is awaited, so that a parallel repeat finds it. A failed creation is taken
    // out again, which lets a later call try anew.
    created.set(key, creation)
    creation.catch(() => created.delete(key))
    return this.#answer('created', await creation, asked)
  }

  async #update(
    operation: 'edit' | 'reschedule',
    change: Arguments['obligation_edit' | 'obligation_reschedule'],
    patch: ObligationPatch,
    runId: string,
  ) {
    const asked = this.#instruction(runId)
    await this.#judge(operation, change, asked)
    const { tasks } = this.#needs
    // Resolved after the judgement, which may take a while, so the revision handed to the update
    // is one read after that wait.
    const { obligationId, revision } = await resolveTask(change.selector, isOpen, tasks)
    const result = await tasks.update(obligationId, revision, patch)
    return this.#answer(operation === 'edit' ? 'updated' : 'rescheduled', result, asked)
  }

  async #changeMany(operation: ManyTasks, selectors: string[], runId: string) {
    const asked = this.#instruction(runId)
    await this.#judge(operation, { selectors }, asked)
    const { tasks } = this.#needs
    // Completing and dismissing look among open tasks, reopening among those that are not open.
    const isFitting = (task: StoredObligation) => isOpen(task) === (operation !== 'reopen')
    const found: StoredObligation[] = []
    // All selectors are resolved before the first change, so one that can't be resolved fails the
    // command while every task is still untouched.
    for (const selector of selectors) found.push(await resolveTask(selector, isFitting, tasks))
    const outcome = outcomes[operation]
    const items = []
    for (const { obligationId, revision: known } of found) {
      const { obligation, undoAvailable } = await tasks[operation](obligationId, known)
      items.push({ obligationId, outcome, revision: obligation.revision, undoAvailable })
    }
    // The receipt names the first task and the count of all. This needs at least one selector, as
    // an empty list would throw here.
    const { obligationId, revision } = items[0]!
    // One item that can be undone is enough for the receipt to offer it.
    const undoAvailable = items.some((item) => item.undoAvailable)
    const change = { verb: outcome, count: items.length, obligationId, revision, undoAvailable }
    return { result: { items }, actionReceipt: taskCommandReceipt(change, this.#stamp(asked)) }
  }

  #answer(verb: string, result: ObligationMutationResult, asked: Instruction) {
    const { obligation, undoAvailable } = result
    const { obligationId, revision } = obligation
    const change = { verb, count: 1, obligationId, revision, undoAvailable }
    return { result, actionReceipt: taskCommandReceipt(change, this.#stamp(asked)) }
  }

  #answerPromotion(result: MemoryPromotionResult, asked: Instruction) {
    return { result, actionReceipt: promotionReceipt(result, this.#stamp(asked)) }
  }

  #stamp({ messageHash }: Instruction) {
    return { messageHash, occurredAt: this.#needs.clock.now().toISOString() }
  }

  #instruction(runId: string): Instruction {
    const said = readInstruction(this.#needs.activeRuns, runId)
    if (!said) {
      const message = 'Task changes require a direct instruction in the current message.'
      throw new ProductError('policy-blocked', message)
    }
    // An answer is kept together with its question, because "Friday" alone says little: the
    // question "Which day?" and its answer become two lines. A statement without a question adds
    // just its text.
    const text = said.statements
      .flatMap(({ question, text }) => (question === null ? text : [question, text]))
      .join('\n')
    return { ...said, text, messageHash: sha256Hex(text) }
  }

  /** Fails unless the user's words ask for the change. The same change is judged once by them. */
  async #judge(operation: TaskCommandOperation, proposedChange: unknown, asked: Instruction) {
    const { run, messageHash } = asked
    const { verdicts } = this.#changesOf(run)
    // The hash of the words is part of the key, so once the user says something more, the same
    // change is judged anew.
    const key = sha256Hex(JSON.stringify({ operation, proposedChange, messageHash }))
    let pending = verdicts.get(key)
    // A refusal rejects the promise just as a failure does, so only consents stay in the map and a
    // refused change is put to the checker again on the next call.
    if (!pending) {
      pending = this.#askChecker(operation, proposedChange, asked)
      verdicts.set(key, pending)
      // The next try may succeed.
      pending.catch(() => verdicts.delete(key))
    }
    const { promotionDisposition } = await pending
    // The user may have stopped the run while the check was thinking.
    if (this.#needs.activeRuns.find(run.runId) !== run)
      throw new ProductError('cancelled', 'This run is no longer active.')
    return promotionDisposition
  }

  async #askChecker(
    operation: TaskCommandOperation,
    proposedChange: unknown,
    { run, statements }: Instruction,
  ) {
    const { checker, tasks } = this.#needs
    // The checker gets the task service's current day along with the statements. The review count
    // is left out because only the date is used.
    const { localDate } = await tasks.today({ includeReviewCount: false })
    const change = { statements, operation, proposedChange, localDate }
    const verdict = await checker.authorize(change, run.profile)
    if (verdict.allowed) return verdict
    // Turns the returned refusal into an error, so that callers of the judge can go on without
    // looking at a verdict.
    throw notAuthorized(verdict.reason)
  }

  #changesOf(run: ConversationRun) {
    const known = this.#changes.get(run) ?? {
      verdicts: new Map(),
      created: new Map(),
      proposed: new Map(),
    }
    this.#changes.set(run, known)
    return known
  }
}

function notAuthorized(authorizationReason: TaskChangeAuthorization['reason']) {
  const message = 'That task change was not directly authorized by the current message.'
  // The reason goes along as data, since the message is the same for every refusal.
  return new ProductError('policy-blocked', message, { authorizationReason })
}

/** What of a promotion the user has to have asked for; its quotes are verified by their sources. */
function promotionChangeSummary({
  sourceScope,
  scheduleFromSource,
  items,
}: MemoryPromotionRequest) {
  // Tasks without a due date or a scheduled day give undefined or null here, which the filter
  // below removes.
  const dates = items.flatMap(({ task }) => [task.due?.date, task.scheduledFor])
  // Selectors and dates are listed once each, but items are all counted: three items from two
  // sources, all due on the same day, give two selectors, one date and an itemCount of 3.
  return {
    sourceScope,
    sourceSelectors: [...new Set(items.map(({ sourceSelector }) => sourceSelector))],
    itemCount: items.length,
    scheduleFromSource,
    explicitDates: [...new Set(dates.filter((date) => date != null))],
  }
}
