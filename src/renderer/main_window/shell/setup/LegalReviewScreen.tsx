/*
 * Holds the user at one panel with the legal terms until they agree or quit. The tick is local
 * state and unlocks the primary button, which runs onAccept through useAction; that supplies the
 * busy state and the failure text. The screen doesn't close itself: what follows an acceptance is
 * up to its owner.
 */
import { useState } from 'react'
import { stepErrorMessage } from '../client/bridgeErrors.ts'
import { BrandMark } from '../elements/BrandMark.tsx'
import { Button } from '../elements/Button.tsx'
import { Chart } from '../elements/Chart.tsx'
import { Notice } from '../elements/Notice.tsx'
import { LegalAgreementCheckbox } from '../service/legal/LegalAgreementCheckbox.tsx'
import { useAction } from '../state/useAction.ts'
import styles from './LegalReviewScreen.module.css'

interface Props {
  /**
   * The screen stays busy until this settles. A rejection must reach it, since the failure notice
   * comes from there, worded by stepErrorMessage.
   */
  onAccept: () => Promise<void>
  onQuit: () => void
}

/** Asks again when the legal documents have changed since the user accepted them. */
export function LegalReviewScreen({ onAccept, onQuit }: Props) {
  // Starts unticked whenever the screen is mounted.
  const [agreed, setAgreed] = useState(false)
  const { run, running, failure } = useAction()
  // Locks the tick and the primary button while the acceptance is under way, so that it isn't
  // withdrawn or sent again midway. Quit stays usable.
  const accepting = running !== null

  return (
    <main className={styles.screen}>
      <Chart />
      <div className={styles.panel}>
        <BrandMark size={36} />
        <p className="eyebrow">One-time review</p>
        <h1>Before you continue</h1>
        <p className={styles.lead}>
          Tavrin is provided by Marrowfield LLC, doing business as Haldrin. Review the terms and
          privacy policy for this version.
        </p>
        <LegalAgreementCheckbox checked={agreed} disabled={accepting} onChange={setAgreed} />
        {failure && <Notice tone="danger">{failure}</Notice>}
        <div className={styles.actions}>
          <Button kind="quiet" onClick={onQuit}>
            Quit
          </Button>
          <Button
            kind="primary"
            disabled={!agreed || accepting}
            busy={accepting}
            onClick={() => run('accept', onAccept, stepErrorMessage)}
          >
            Continue to Tavrin
          </Button>
        </div>
      </div>
    </main>
  )
}
