import { ProductError } from '../../shared/errors/ProductError.ts'
import type { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import {
  type AcquisitionScope,
  acquisitionScopeSchema,
  acquisitionScopesSchema,
} from '../../shared/node/supervision/acquisitionScope.ts'
import { mergeAcquisitionScope } from '../../shared/node/supervision/mergeAcquisitionScope.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { hexDigestSchema } from '../../shared/records/scalars.ts'
import type { TurnOwner } from './TurnOwner.ts'

type AccountsOf<Resource> = Extract<AcquisitionScope, { resource: Resource }>['accounts']

/** The accounts that a work may read, by the key of each source read: later turns read the same. */
export class AdmittedSources {
  #owner: TurnOwner
  #queue: KeyedSerialQueue

  constructor(owner: TurnOwner, queue: KeyedSerialQueue) {
    this.#owner = owner
    this.#queue = queue
  }

  /** Admits a scope; answers the first one that was ever admitted under the key. */
  async capture(key: string, scope: AcquisitionScope) {
    hexDigestSchema.parse(key)
    const first = acquisitionScopeSchema.parse(scope)
    return this.#change(key, (admitted) => admitted ?? first, {
      refusal: 'Source discovery could not be checkpointed.',
    })
  }

  /** Adds mail accounts that the scope was still looking for; answers the whole scope. */
  resolveMail(key: string, accounts: AccountsOf<'mail'>, isDiscoveryFinished = false) {
    return this.#resolve(key, { resource: 'mail', accounts }, isDiscoveryFinished)
  }

  /** The same for calendars, whose accounts are all found at once. */
  resolveCalendar(key: string, accounts: AccountsOf<'calendar'>, isDiscoveryFinished = true) {
    return this.#resolve(key, { resource: 'calendar', accounts }, isDiscoveryFinished)
  }

  async #resolve(key: string, observed: AcquisitionScope, isDiscoveryFinished: boolean) {
    hexDigestSchema.parse(key)
    const merge = (admitted: AcquisitionScope | undefined) => {
      if (admitted) return mergeAcquisitionScope(admitted, observed, isDiscoveryFinished)
      throw new ProductError('conflict', 'Source discovery has not been admitted.')
    }
    return this.#change(key, merge, {
      refusal: 'Source identity resolution could not be checkpointed.',
    })
  }

  #change(
    key: string,
    change: (admitted: AcquisitionScope | undefined) => AcquisitionScope,
    { refusal }: { refusal: string },
  ) {
    return this.#queue.run('work', async () => {
      const work = await this.#owner.save((work) => {
        const scopes = admittedScopes(work)
        const scope = change(scopes[key])
        if (scope === scopes[key]) return undefined
        const acquisitionScopes = { ...scopes, [key]: scope }
        return { ...work, checkpoint: { ...work.checkpoint, acquisitionScopes } }
      }, refusal)
      return admittedScopes(work)[key]!
    })
  }
}

export function admittedScopes({ checkpoint }: WorkRecord) {
  return acquisitionScopesSchema.parse(checkpoint.acquisitionScopes ?? {})
}
