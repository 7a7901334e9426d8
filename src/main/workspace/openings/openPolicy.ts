/*
 * Connects the rights the user has given with the connector calls of AI runs. The policy file and
 * the records of actions both feed one governor, and the runtime reaches it through its connectors
 * port for the check before a call, the completion after it and the observed tools. The port is
 * cleared when the opening ends.
 */
import { ActionRecords } from '../../../runtime/policy/ActionRecords.ts'
import { AuthorityPolicyFile } from '../../../runtime/policy/AuthorityPolicyFile.ts'
import { ConnectorActionGovernor } from '../../../runtime/policy/ConnectorActionGovernor.ts'
import { openOwnRights } from '../ownRights.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspacePolicy {
  authority: AuthorityPolicyFile
  governor: ConnectorActionGovernor
}

/** What an AI run may do. Without it, runs reach none of the user's accounts. */
export async function openPolicy(opening: WorkspaceOpening): Promise<WorkspacePolicy> {
  const { folder, services, application } = opening
  const { registry, ports } = application.runtime
  const ownRights = await openOwnRights(application.settings, opening.manifest.workspaceId)
  const authority = new AuthorityPolicyFile(folder, ownRights)
  const governor = new ConnectorActionGovernor({
    policy: authority,
    records: new ActionRecords(folder),
    connectors: services.connectors?.connected,
    // Names a parent only for a run that has a connector read plan. Other runs, and unknown ones,
    // give a falsy result.
    parentOf(runId) {
      const { connectorReadPlan, parentRunId } = registry.requestForRun(runId) ?? {}
      return connectorReadPlan && parentRunId
    },
  })
  ports.connectors = {
    async preflight(call) {
      // Comes before the governor, so when it throws for a run, the policy is never asked.
      registry.requireActive(call.runId)
      return governor.preflight(call)
    },
    complete: (outcome) => governor.complete(outcome),
    observeConnectorTools: (observation) => governor.observeConnectorTools(observation),
  }
  opening.onEnd(() => {
    ports.connectors = undefined
  })
  return { authority, governor }
}
