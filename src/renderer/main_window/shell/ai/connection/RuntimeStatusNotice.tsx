/*
 * A small button for pages whose AI can't be used: it names the trouble and starts connect from
 * the shared context when pressed. That checks the provider first, and goes on to the sign-in or
 * the repair dialog as needed.
 */
import { PlugZap } from 'lucide-react'
import { use } from 'react'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import type { RuntimeDescriptor } from '../../../../../shared/records/runtimeStatus.ts'
import { Button } from '../../elements/Button.tsx'
import { useAction } from '../../state/useAction.ts'
import { RuntimeConnectionContext } from './RuntimeConnectionContext.ts'
import { isHealthy } from './RuntimeStatusStore.ts'

/** Says on a page that its AI can't be used, and leads to the remedy. */
export function RuntimeStatusNotice({ status }: { status: RuntimeDescriptor | null }) {
  const { connect } = use(RuntimeConnectionContext)
  const { run, running } = useAction()
  // A null status means nothing is known yet, which is no reason to warn.
  if (!status || isHealthy(status)) return null
  return (
    <Button
      small
      icon={<PlugZap size={16} aria-hidden />}
      title={status.health.message}
      busy={running !== null}
      onClick={() => run('connect', () => connect(status.providerId))}
    >
      {noticeText(status)}
    </Button>
  )
}

/**
 * Kept short for a button; the full health message is in its title. Codes without a case, such as
 * 'usage-exhausted' or 'crashed', read as 'needs attention'.
 */
function noticeText({ providerId, health }: RuntimeDescriptor) {
  const name = providerDisplayName(providerId)
  switch (health.code) {
    case 'unauthenticated':
      return `Connect ${name}`
    case 'missing-executable':
      return `Set up ${name}`
    case 'network':
      return `${name} connection unavailable`
    default:
      return `${name} needs attention`
  }
}
