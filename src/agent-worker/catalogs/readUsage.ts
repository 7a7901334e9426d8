/*
 * Asks the agent for the subscription's usage, maps the answer to a report and posts it to the
 * main process. A reply carries either a report or an error text, also when the agent fails.
 */
import { usageReportSchema } from '../../shared/records/runtimeStatus.ts'
import type { MainProcess } from '../MainProcess.ts'
import { askAgent, failureText, type Inquiry, workingTools } from './askAgent.ts'
import { mapUsageSnapshot } from './mapUsageSnapshot.ts'

/** Answers how much of the subscription's allowance is used. */
export async function readUsage(
  main: Pick<MainProcess, 'postToMain'>,
  { requestId, ...inquiry }: Inquiry,
) {
  const reply = { type: 'usage-result', requestId } as const
  try {
    const answer = await askAgent(
      inquiry,
      { settingSources: ['user'], disallowedTools: [...workingTools, 'ToolSearch'] },
      (agent) => agent.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET(),
    )
    // A report that doesn't fit the schema leaves data undefined, which becomes null here and
    // selects the error text below.
    const { data: usage = null } = usageReportSchema.safeParse(mapUsageSnapshot(answer))
    const error = usage ? null : 'Claude returned usage information in an unsupported format.'
    main.postToMain({ ...reply, usage, error })
  } catch (failure) {
    const error = failureText(failure, 'Claude usage could not load.')
    main.postToMain({ ...reply, usage: null, error })
  }
}
