/*
 * Shows whether one provider is connected, with buttons to connect, sign out, check, get
 * installation help or choose a program. The status is read from the shared store, while an effect
 * asks for a fresh one whenever the provider or its revision changes. Actions that may change the
 * connection raise that revision when they succeed, which runs the effect here again and tells
 * other readers of the revision too.
 */
import { CircleCheck, CircleDashed } from 'lucide-react'
import { use, useEffect } from 'react'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import { Button } from '../../elements/Button.tsx'
import { Disclosure } from '../../elements/Disclosure.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { useAction } from '../../state/useAction.ts'
import styles from './connection.module.css'
import { openInstallPage } from './openInstallPage.ts'
import { RuntimeConnectionContext, useConnectionRevision } from './RuntimeConnectionContext.ts'
import {
  chooseRuntimeProgram,
  inspectRuntime,
  signOutOfRuntime,
  useRuntimeStatusStore,
} from './RuntimeStatusStore.ts'

type Connection = ReturnType<typeof useProviderConnection>

/** Whether a provider is connected, and all that can be done about it. */
export function ProviderConnectionLine({ providerId }: { providerId: string }) {
  const connection = useProviderConnection(providerId)
  const { status, failure, isBusy, act } = connection
  const name = providerDisplayName(providerId)
  // Undefined until the store holds an answer for this provider; until then the line counts as not
  // ready.
  const health = status?.health
  const isReady = health?.code === 'ready'
  const Icon = isReady ? CircleCheck : CircleDashed
  return (
    <div className={styles.connection}>
      <div className={styles.state}>
        <p role="status" data-ready={isReady || undefined}>
          <Icon size={18} strokeWidth={1.75} aria-hidden />
          {stateText(connection)}
        </p>
        {status?.canSignOut ? (
          <Button disabled={isBusy} busy={isBusy} onClick={act.signOut}>
            Sign out
          </Button>
        ) : (
          (status || failure) && (
            <Button disabled={isBusy} busy={isBusy} onClick={act.connect}>
              Connect {name}
            </Button>
          )
        )}
      </div>
      {providerId === 'anthropic' && health?.code === 'unauthenticated' && (
        <p className={styles.note}>
          Connect your Claude account to Tavrin. This is separate from signing into Claude Desktop.
        </p>
      )}
      <Disclosure title="Connection details" className={styles.details}>
        <div>
          <p>{[status?.runtimeDisplayName ?? name, health?.version].filter(Boolean).join(' · ')}</p>
          <div className={styles.actions}>
            <Button small disabled={isBusy} onClick={act.check}>
              Check connection
            </Button>
            <Button small disabled={isBusy} onClick={act.install}>
              Installation help
            </Button>
            <Button small disabled={isBusy} onClick={act.chooseProgram}>
              Choose executable
            </Button>
          </div>
        </div>
      </Disclosure>
      {failure && <Notice tone="danger">{failure}</Notice>}
    </div>
  )
}

/**
 * A status already held outranks a failure: after a failed sign-out the text still says
 * 'Connected', and the failure shows in the notice below. A code such as 'network' ends as
 * 'Connection needs attention'.
 */
function stateText({ status, failure }: Connection) {
  if (!status) return failure ? 'Connection status unavailable' : 'Checking connection…'
  if (status.health.code === 'ready') return 'Connected'
  return status.health.code === 'unauthenticated' ? 'Not connected' : 'Connection needs attention'
}

function useProviderConnection(providerId: string) {
  const { check, connect, changed } = use(RuntimeConnectionContext)
  const revision = useConnectionRevision(providerId)
  // Any inspection of this provider writes to the store, so an answer that another screen asked
  // for shows here too.
  const status = useRuntimeStatusStore((statuses) => statuses[providerId])
  const { run, running, failure, setFailure } = useAction()

  // biome-ignore lint/correctness/useExhaustiveDependencies: another connection is in another state.
  useEffect(() => {
    // Guards only the failure text, which would otherwise appear under the next provider. A late
    // success needs no guard, since the store files it under its own provider.
    let isShown = true
    inspectRuntime(providerId).catch(() => {
      if (isShown) setFailure('Connection status could not load.')
    })
    return () => {
      isShown = false
    }
  }, [providerId, revision, setFailure])

  /** Whatever has become of the connection, the fields that depend on it read again. */
  const change = (work: () => Promise<unknown>) => () =>
    run('change', async () => {
      // When the work throws, the revision stays as it is, for instance after an unusable program
      // was chosen. A check that merely finds the provider unusable still raises it, as its answer
      // isn't looked at.
      await work()
      changed(providerId)
    })
  return {
    status,
    failure,
    isBusy: running !== null,
    act: {
      // Not wrapped in change, because the sign-in behind it reports the change itself.
      connect: () => run('connect', () => connect(providerId)),
      check: change(() => check(providerId)),
      signOut: change(() => signOutOfRuntime(providerId)),
      chooseProgram: change(() => chooseRuntimeProgram(providerId)),
      // Opening a page changes nothing about the connection, so no revision is raised.
      install: () =>
        run(
          'install',
          () => openInstallPage(providerId),
          () => 'Installation help could not open. Try again.',
        ),
    },
  }
}
