import { BridgeClient } from '../client/BridgeClient.ts'
import { Notice } from '../elements/Notice.tsx'
import { useRefreshed } from '../state/useRefreshed.ts'

/** Tells why what the workspace seems to allow is switched off. `revision` is that of its policy. */
export function ForeignRightsNotice({ revision }: { revision: string | undefined }) {
  const { value } = useRefreshed('rights', BridgeClient.hasForeignRights, { revision })
  if (!value) return null
  return (
    <Notice tone="warning">
      This workspace came with permissions that you have not given on this computer. None of them
      counts: switch on below what you want to allow.
    </Notice>
  )
}
