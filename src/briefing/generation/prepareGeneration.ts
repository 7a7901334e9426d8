/*
 * Gathers what the passes of one briefing share into a Generation. The scope fingerprint comes
 * from evidence, accounts and tools, and has to exist before the configuration, which is stored
 * under a key made from it. The configuration is then either resolved through the runtime and
 * saved in the stages of the routine, or, in a local-only turn, read back from there. A local-only
 * turn thus depends on an earlier one with the same workspace, profile and scope, and otherwise
 * throws RoutineProviderRequired.
 */
import * as z from 'zod'
import { configureRun } from '../../runtime/profiles/configureRun.ts'
import type { RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { RoutineProviderRequired } from '../../shared/node/runProviderFree.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import {
  type RunConfiguration,
  type RunProfile,
  runConfigurationSchema,
} from '../../shared/records/runProfiles.ts'
import { hexDigestSchema } from '../../shared/records/scalars.ts'
import { identifyAccounts } from '../calendar/identifyAccounts.ts'
import type { BriefingEvidenceBundle } from '../evidence/BriefingEvidenceCollector.ts'
import { BriefingStageStore, type StageCheckpoints } from './BriefingStageStore.ts'
import {
  assertCurrent,
  type ConnectorAccess,
  type Generation,
  type GenerationRequest,
  type GeneratorNeeds,
} from './Generation.ts'
import { GenerationTroubles } from './GenerationTroubles.ts'
import { researchTools } from './mailTools.ts'
import type { RunObservations } from './RunObservations.ts'

/** What all calls with the same signal share. */
export interface CallAllowance extends Pick<Generation, 'recoveryScope'> {
  /**
   * Used only when the execution brings no allowance of its own.
   */
  retries: RetryAllowance
}

interface Given {
  needs: GeneratorNeeds
  request: GenerationRequest
  observations: RunObservations
  /** For briefings that no routine makes. */
  ownCheckpoints: StageCheckpoints
  allowance: CallAllowance
}

/** Finds out with which AI and accounts a briefing is made. */
export async function prepareGeneration(given: Given): Promise<Generation> {
  const { needs, request, observations, ownCheckpoints, allowance } = given
  const { evidence, runProfile, execution } = request
  await assertCurrent(request)
  // Taken before the reads below, because it later serves as a time of checking and should not
  // claim more than was seen.
  const startedAt = needs.clock.now().toISOString()
  const [communication, access] = await Promise.all([
    needs.communication(),
    needs.connectorAccess(runProfile),
  ])
  const scope = briefingScopeFingerprint(evidence, access)
  const configuration = await configure(needs, request, scope)
  // Checked a second time because the request can go stale while accounts and configuration are
  // awaited.
  await assertCurrent(request)
  const { providerId } = configuration.effective
  // With stages, checkpoints go where a later turn of the routine can find them; otherwise the
  // caller's own store is used.
  return {
    needs,
    request,
    observations,
    startedAt,
    communication,
    access,
    scope,
    configuration,
    checkpoints: execution?.stages ? new BriefingStageStore(execution.stages) : ownCheckpoints,
    retries: execution?.retries ?? allowance.retries,
    recoveryScope: allowance.recoveryScope,
    troubles: new GenerationTroubles({ localDate: evidence.localDate, providerId }),
  }
}

/** Briefs of another scope are never used again: they may rest on accounts that are gone. */
function briefingScopeFingerprint(
  { localDate, timezone, profile, accountScope }: BriefingEvidenceBundle,
  { allowedConnectorTools, externalAccounts }: ConnectorAccess,
) {
  // The hash covers the JSON text, so even another order of the properties gives a new fingerprint
  // and disowns the briefs saved under the old one.
  const accounts = identifyAccounts(externalAccounts)
  const tools = researchTools(allowedConnectorTools)
  const scope = { version: 1, date: localDate, timezone, profile, scope: accountScope }
  return sha256Hex(JSON.stringify({ ...scope, accounts, tools }))
}

const savedConfigurationSchema = z.strictObject({
  version: z.literal(1),
  scope: hexDigestSchema,
  configuration: runConfigurationSchema,
})

/** A turn that only finishes saved work may not ask the AI which models it has. */
async function configure(
  { runtime, workspaceId, workspacePath }: GeneratorNeeds,
  { execution, runProfile }: GenerationRequest,
  scope: string,
): Promise<RunConfiguration> {
  const identity = ['briefing-configuration-v1', workspaceId, runProfile, scope]
  const key = sha256Hex(JSON.stringify(identity))
  // Without an execution the runtime is asked too, but nothing is saved, since there are no stages
  // to write to.
  if (!execution?.localOnly) {
    const configuration = await configureRun(runtime, runProfile, workspacePath)
    const saved: z.infer<typeof savedConfigurationSchema> = { version: 1, scope, configuration }
    await execution?.stages?.write(key, JSON.stringify(saved))
    return configuration
  }
  const text = await execution.stages?.read(key)
  // A record of another shape, or with extra keys, gives no data and so ends in
  // RoutineProviderRequired instead of a schema error.
  const saved = savedConfigurationSchema.safeParse(parseJson(text ?? '')).data
  // The key is only a hash of scope and profile; the record itself must match both before it is
  // used.
  if (saved?.scope === scope && isOfProfile(saved.configuration, runProfile)) {
    return saved.configuration
  }
  throw new RoutineProviderRequired()
}

/**
 * The requested profile must be equal as a whole. Connection and account scope of the effective
 * one are compared only where the profile names them: without a connectionId, whichever connection
 * was resolved is accepted.
 */
function isOfProfile({ requested, effective }: RunConfiguration, profile: RunProfile) {
  const { providerId, connectionId, accountScope } = profile
  return (
    isSameJson(requested, profile) &&
    effective.providerId === providerId &&
    (!connectionId || effective.connectionId === connectionId) &&
    (!accountScope || effective.accountScope === accountScope)
  )
}
