import { Button } from '../../shell/elements/Button.tsx'

interface Props {
  /** For the switch that it describes. */
  id: string
  note?: string
  onOpenPolicy: () => void
}

/** What the user risks at LinkedIn. */
export function AutomationWarning({ id, note, onOpenPolicy }: Props) {
  return (
    <div>
      <p id={id}>
        Uses automation in your signed-in browser. LinkedIn prohibits automated access and may
        restrict your account. Use at your own risk.{note && ` ${note}`}
      </p>
      <Button kind="quiet" small onClick={onOpenPolicy}>
        LinkedIn policy
      </Button>
    </div>
  )
}
