/*
 * Draws a dictation's buttons, progress and error from its store. The components keep no phase of
 * their own: a click calls the dictation, the store changes, and they render again. The first
 * button stays in place throughout and turns from starting to cancelling, which makes it a steady
 * target for the focus.
 */
import { Check, LoaderCircle, Mic, X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { IconButton } from '../../../shell/elements/IconButton.tsx'
import { Notice } from '../../../shell/elements/Notice.tsx'
import type { Dictation } from './Dictation.ts'
import styles from './DictationControls.module.css'

interface Props {
  dictation: Dictation
}

export function DictationButtons({ dictation, disabled }: Props & { disabled: boolean }) {
  const phase = dictation.use((state) => state.phase)
  // Transcribing counts as busy too, so it can still be cancelled. A busy button ignores the
  // disabled flag for the same reason.
  const isBusy = phase !== 'idle'
  const button = useRef<HTMLButtonElement>(null)
  // Remembers the phase before, so that only a change from busy to idle moves the focus, and the
  // first render never does.
  const wasBusy = useRef(isBusy)
  useEffect(() => {
    // The button that ended it may be gone, and the focus with it.
    if (wasBusy.current && !isBusy && document.activeElement === document.body)
      button.current!.focus({ preventScroll: true })
    wasBusy.current = isBusy
  }, [isBusy])

  return (
    <>
      <IconButton
        ref={button}
        label={isBusy ? 'Cancel dictation' : 'Dictate message'}
        icon={isBusy ? <X size={18} /> : <Mic size={18} strokeWidth={1.75} />}
        disabled={disabled && !isBusy}
        onClick={() => (isBusy ? dictation.cancel() : dictation.start())}
      />
      {phase === 'recording' && (
        <IconButton
          label="Finish dictation"
          icon={<Check size={18} />}
          onClick={() => dictation.stop()}
        />
      )}
      {(phase === 'preparing' || phase === 'transcribing') && (
        <span className={styles.waiting}>
          <LoaderCircle size={18} aria-hidden />
        </span>
      )}
    </>
  )
}

const words = {
  idle: '',
  preparing: 'Getting microphone ready…',
  recording: 'Recording',
  transcribing: 'Transcribing…',
}

export function DictationStatus({ dictation }: Props) {
  const { phase, seconds } = dictation.use()
  if (phase === 'idle') return null
  // 65 seconds are shown as 1:05.
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  return (
    <span role="status" className={styles.status}>
      {phase === 'recording' && <i className={styles.dot} aria-hidden />}
      {words[phase]}
      {phase === 'recording' && <span aria-hidden>{time}</span>}
      <span>· Esc to cancel</span>
    </span>
  )
}

export function DictationError({ dictation }: Props) {
  const error = dictation.use((state) => state.error)
  if (!error) return null
  return (
    <Notice tone="danger" onClose={() => dictation.clearError()}>
      {error}
    </Notice>
  )
}
