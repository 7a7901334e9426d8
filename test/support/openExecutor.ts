/*
 * Builds a routine executor over a real store and memory and puts it under the scheduler, with one
 * scripted handler doing the work. The memory is opened first, then the scheduler, which calls
 * `execute` with its own store and clock so that all parts share them. The returned `policy` and
 * `account` are live: a test changes them in place, and the next policy read or profile binding
 * sees it.
 */
import { RoutineExecutor } from '../../src/routines/executor/RoutineExecutor.ts'
import {
  type HandledRoutine,
  RoutineHandlerRegistry,
} from '../../src/routines/handlers/RoutineHandlerRegistry.ts'
import type { MemoryMaintenance } from '../../src/routines/memory/MemoryMaintenance.ts'
import type { MemoryReviews } from '../../src/routines/memory/MemoryReviews.ts'
import type { SchedulerNeeds } from '../../src/routines/scheduler/SchedulerNeeds.ts'
import { RoutineStageError } from '../../src/runtime/RoutineStageError.ts'
import { workspacePolicySchema } from '../../src/shared/records/actionPolicy.ts'
import { routineHandlerKindSchema } from '../../src/shared/records/routines.ts'
import type { CompletionCheck } from '../../src/supervision/completion/CompletionVerifier.ts'
import { RoutineWorkRegistry } from '../../src/supervision/turn/RoutineWorkRegistry.ts'
import { SourceAccessGate } from '../../src/supervision/turn/SourceAccessGate.ts'
import type { SourcePreparation } from '../../src/supervision/turn/SourcePreparation.ts'
import type { ClaimVerifier } from '../../src/supervision/turn/TurnContext.ts'
import { countCalls } from './countCalls.ts'
import { openMemory } from './openMemory.ts'
import { openScheduler } from './openScheduler.ts'
import { ScriptedHandler } from './ScriptedHandler.ts'

/**
 * The parameter of `openScheduler` is optional, so `undefined` is taken off before options are
 * picked from it.
 */
type SchedulerOptions = NonNullable<Parameters<typeof openScheduler>[0]>

interface Options extends Pick<SchedulerOptions, 'path' | 'clock' | 'onRequest' | 'recover'> {
  documents?: Record<string, string>
  /** The kinds of routines that have a handler; by default all. */
  kinds?: HandledRoutine[]
  maintenance?: MemoryMaintenance
  reviews?: MemoryReviews
  /** Finds out whose accounts mail and calendars are; by default, all are known. */
  sources?: SourcePreparation
  verifier?: ClaimVerifier
  savedWork?: SchedulerNeeds['savedWork']
  captureProfile?: SchedulerNeeds['captureProfile']
}

/** Who wants a check gives a `verifier`. */
const unchecked: CompletionCheck = {
  // Answers without looking at the run, so this check confirms no completion.
  verify: async () => ({ status: 'needs-recovery', evidence: null, targets: [] }),
}

/**
 * Memory maintenance gets no scripted handler by default; a test gives that work as `maintenance`,
 * which goes straight to the executor.
 */
const allKinds = routineHandlerKindSchema.exclude(['memory-maintenance']).options

/**
 * The work of routines over a real store and memory, under the real scheduler. What handlers do, and
 * which AI account is signed in, is in the test's hands.
 */
export async function openExecutor(options: Options = {}) {
  // What is not taken out by name in these two steps ends up in `services` and is spread into the
  // executor: `maintenance`, `reviews` and `sources`. A new option meant for something else has to
  // be named here.
  const { documents, kinds = allKinds, verifier, savedWork, captureProfile, ...rest } = options
  const { path, clock, onRequest, recover, ...services } = rest
  const opened = await openMemory(documents)
  const { memory, holdClock } = countCalls(opened.memory)
  const handler = new ScriptedHandler()
  const handlers = new RoutineHandlerRegistry()
  // The kinds share one handler object, so a test scripts and observes them in one place.
  for (const kind of kinds) handlers.register(kind, { handler, check: unchecked })
  const policy = workspacePolicySchema.parse({
    schemaVersion: 1,
    version: 'policy-1',
    authorizedRoots: [],
    authorizedAccounts: [],
    enabledCapabilities: [],
    allowedRecipients: [],
    allowedDomains: [],
    validFrom: '2030-05-01T00:00:00Z',
  })
  // A reader gets its own copy and cannot change the policy for others, while a change the test
  // makes to `policy` shows in the next copy.
  const readPolicy = async () => structuredClone(policy)
  /** Fails while nobody is signed in. */
  const account = { accountScope: 'account-1' as string | null }
  const scheduling = await openScheduler({
    path,
    clock,
    onRequest,
    recover,
    // The store given here is the one that counts requests and calls `onRequest`, so the
    // executor's requests pass through it like the scheduler's.
    execute: ({ store, clock }) =>
      new RoutineExecutor({
        store,
        clock,
        memory,
        handlers,
        policy: readPolicy,
        ...services,
        works: new RoutineWorkRegistry({ store, clock, buildVersion: '1:a', verifier }),
        sourceAccess: new SourceAccessGate(store, clock),
        runtime: {
          async bindProfile(profile) {
            if (!account.accountScope) {
              throw new RoutineStageError('authentication', 'Nobody is signed in.')
            }
            // `openai` gives `codex`, and any other provider gives `claude`. This replaces a
            // connection the profile already names.
            const connectionId = profile.providerId === 'openai' ? 'codex' : 'claude'
            return { ...profile, connectionId, accountScope: account.accountScope }
          },
        },
      }),
    needs: {
      savedWork,
      policy: readPolicy,
      captureProfile:
        captureProfile ??
        (async (profile) =>
          profile ?? {
            providerId: 'anthropic',
            connectionId: 'claude',
            modelId: null,
            reasoningOptionId: null,
          }),
    },
  })
  // Comes last because the scheduler makes the clock when the test gives none.
  holdClock(scheduling.clock)
  // The later names win: `memory` is the counted one, and `policy` is the parsed one instead of
  // the scheduler's own.
  return { ...opened, ...scheduling, memory, handler, policy, account }
}
