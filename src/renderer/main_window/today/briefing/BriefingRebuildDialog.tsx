/*
 * Puts a full rebuild behind a menu button and a second press, as it does finished briefs again
 * too. The action is handed to close instead of being called beside it, which leaves the moment it
 * runs to the popover. While disabled, the button that opens the popover is barred, not the one
 * inside.
 */
import { Ellipsis } from 'lucide-react'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Popover } from '../../shell/elements/Popover.tsx'

interface Props {
  disabled: boolean
  onRebuild: () => void
}

/** Asks before minutes of work are done once more. */
export function BriefingRebuildDialog({ disabled, onRebuild }: Props) {
  return (
    <Popover
      label="Rebuild this day"
      align="start"
      renderButton={(button) => (
        <IconButton
          {...button}
          small
          label="Briefing options"
          icon={<Ellipsis size={16} />}
          disabled={disabled}
        />
      )}
    >
      {(close) => (
        <>
          <h3>Rebuild this day?</h3>
          <p>
            Regenerate every meeting brief, including completed ones. This can take several minutes.
          </p>
          <Button kind="primary" onClick={() => close(onRebuild)}>
            Rebuild all meetings
          </Button>
        </>
      )}
    </Popover>
  )
}
