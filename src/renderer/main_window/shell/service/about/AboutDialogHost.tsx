/*
 * Keeps the information last sent over the bridge and shows the dialog while there is some;
 * closing sets it back to null.
 */
import { useEffect, useState } from 'react'
import type { ApplicationInformation } from '../../../../../shared/records/applicationInformation.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { AboutDialog } from './AboutDialog.tsx'

/** Shows what the application's menu asks for: the version, or what each release brought. */
export function AboutDialogHost() {
  const [information, setInformation] = useState<ApplicationInformation | null>(null)
  // What the subscription returns serves as the effect's cleanup when the host unmounts.
  useEffect(() => BridgeClient.onApplicationInformationOpen(setInformation), [])
  return (
    information && (
      <AboutDialog
        information={information}
        onClose={() => setInformation(null)}
        onReleaseNotes={() => setInformation({ ...information, view: 'release-notes' })}
      />
    )
  )
}
