/*
 * Generates a sample answer to a fixed scenario in the style being edited, and shows it with the
 * provider and model that made it. `useStylePreview` holds the sample, the running state and the
 * failure; it gets the current style only on a click, since each run uses plan allowance.
 */
import { providerDisplayName } from '../../../../shared/records/aiProviders.ts'
import type { CommunicationStyle } from '../../../../shared/records/communication.ts'
import { previewScenarioPrompt } from '../../../../shared/runtime/rewriteCommunicationPreviewRun.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { MarkdownView } from '../reader/MarkdownView.tsx'
import styles from './StylePreview.module.css'
import { isSameStyle } from './useCommunicationSettings.ts'
import { useStylePreview } from './useStylePreview.ts'

interface Props {
  /**
   * The style as it now stands in the editor, which may differ from that of the sample on display.
   */
  style: CommunicationStyle
  /**
   * Blocks new samples only; one that is running can still be cancelled.
   */
  disabled: boolean
}

/** Lets the user hear a style before it is saved. */
export function StylePreview({ style, disabled }: Props) {
  // A sample carries the style it was made with. When the user edits the style afterwards, the
  // sample stays and a notice says that it is out of date; going back to the earlier style removes
  // the notice.
  const { sample, isRunning, failure, generate, cancel } = useStylePreview()
  return (
    <section aria-label="Style preview" className={styles.preview}>
      <h3>Try this style</h3>
      <blockquote>{previewScenarioPrompt}</blockquote>
      <div className={styles.actions}>
        <Button busy={isRunning} disabled={disabled || isRunning} onClick={() => generate(style)}>
          {isRunning ? 'Generating sample…' : 'Try this style'}
        </Button>
        {isRunning && (
          <Button kind="quiet" onClick={cancel}>
            Cancel preview
          </Button>
        )}
        <small>Generates a sample with your default AI and uses AI plan allowance.</small>
      </div>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <div aria-live="polite">
        {sample && (
          <article className={styles.sample}>
            <small>
              {providerDisplayName(sample.providerId)} ·{' '}
              {sample.modelId ?? 'Provider default (model not reported)'}
            </small>
            {!isSameStyle(sample.style, style) && (
              <Notice>Settings changed. Generate another sample to try them.</Notice>
            )}
            <MarkdownView markdown={sample.text} linkBehavior="inert" />
          </article>
        )}
      </div>
    </section>
  )
}
