/*
 * Runs one piece of AI work on mail while holding a place in the runtime's capacity. The profile
 * comes from the triage routine's preference, is turned into the one that takes effect, and serves
 * both the lease and the work. Missing mail or a missing lease ends in an error before the work
 * begins.
 */
import { configureRun } from '../../runtime/profiles/configureRun.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { timeLimit } from '../../shared/timeLimit.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { WorkspaceMail } from './openings/openMail.ts'
import { routineRunProfile } from './routineRunProfile.ts'

interface MailWork {
  signal: AbortSignal
  runProfile: RunProfile
}

const limitMs = 180_000

const busy = {
  draft: 'AI is busy. Your draft is preserved; try again shortly.',
  search: 'AI is busy. Try your message search again shortly.',
}

export function requireMail({ workspace }: Pick<ApplicationServices['shell'], 'workspace'>) {
  workspace.requireOpenWorkspace()
  const mail = workspace.opening?.services.mail
  if (mail) return mail
  throw new ProductError('runtime-unavailable', 'Email triage is not ready.')
}

/** For what the user waits for: gives it a place at the AI that reads the mail, and three minutes. */
export async function runEmailAiWork<Result>(
  { shell, runtime }: Pick<ApplicationServices, 'shell' | 'runtime'>,
  work: (mail: WorkspaceMail, options: MailWork) => Promise<Result>,
  kind: keyof typeof busy = 'draft',
): Promise<Result> {
  const mail = requireMail(shell)
  const folder = shell.workspace.requireOpenWorkspace()
  const requested = await routineRunProfile(shell, 'email-triage')
  const { effective: runProfile } = await configureRun(runtime.registry, requested, folder)
  const lease = await runtime.capacity.acquireRunCapacity('email-draft', runProfile)
  if (!lease) throw new ProductError('runtime-unavailable', busy[kind])
  try {
    // The `await` matters: without it the lease would be released while the work still runs. The
    // time limit is made only here, so the wait for a place doesn't use it up.
    return await work(mail, { signal: timeLimit(limitMs), runProfile })
  } finally {
    lease.release()
  }
}
