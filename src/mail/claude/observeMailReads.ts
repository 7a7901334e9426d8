import { unwrapConnectorAnswer } from '../../runtime/connectors/unwrapConnectorAnswer.ts'
import type { ConnectorActionGovernor } from '../../runtime/policy/ConnectorActionGovernor.ts'
import type { ConnectorRead } from '../../runtime/policy/connectorPorts.ts'
import { asMap } from '../../shared/asMap.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import { isMailConnector } from '../../shared/mail/mailSourceState.ts'
import type { MailAnswer } from '../threads/readMailAnswers.ts'
import { searchThreads } from './claudeMailTools.ts'

/** What a mailbox has answered to one call of a run. */
export interface ObservedRead extends MailAnswer {
  toolName: string
  input: Record<string, unknown>
  /** The search named its dates in a way that this connector takes for no mail at all. */
  hasUnsupportedDates: boolean
}

export interface FailedRead {
  toolName: string
  input: Record<string, unknown>
  failure: SourceFailure
}

/** Follows what one run reads of mailboxes, until `stop`: what the model says of it doesn't count. */
export function observeMailReads(
  governor: Pick<ConnectorActionGovernor, 'watchReads'>,
  runId: string,
) {
  const observed: ObservedRead[] = []
  const failed = new Map<string, FailedRead>()
  const isMeant = ({ callerRunId, operation }: ConnectorRead) =>
    callerRunId === runId && isMailConnector(operation.connectorId)
  const stop = governor.watchReads({
    readSucceeded(read, output) {
      if (!isMeant(read)) return
      observed.push(normalizeMailObservation(read, output))
      failed.delete(read.operationKey)
    },
    readFailed(read, failure) {
      const { toolName, input, operationKey } = read
      if (isMeant(read)) failed.set(operationKey, { toolName, input, failure })
    },
  })
  return { observed, failures: () => [...failed.values()], stop }
}

function normalizeMailObservation(
  { toolName, input }: Pick<ConnectorRead, 'toolName' | 'input'>,
  output: unknown,
): ObservedRead {
  const { uri, folderName, query } = input
  const hasUnsupportedDates =
    toolName === searchThreads && /\b(after|before):\d{9,}/.test(`${query}`)
  const answer = unwrapConnectorAnswer(output)
  const isNothing = hasUnsupportedDates || (toolName === searchThreads && isEmptyAnswer(answer))
  return {
    toolName,
    input,
    hasUnsupportedDates,
    value: isNothing ? { threads: [] } : answer,
    ...(typeof uri === 'string' && { resourceUri: uri }),
    ...(typeof folderName === 'string' && { folderName }),
  }
}

/** Gmail's connector answers a search without results with an empty map. */
function isEmptyAnswer(answer: unknown) {
  const fields = asMap(answer)
  return fields !== undefined && fields.isError !== true && Object.keys(fields).length === 0
}
