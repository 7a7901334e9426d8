/*
 * Gives a runtime's health as a label, a detail and a tone for RuntimeReadinessIdentity.
 */
import type { RuntimeHealth } from '../../../../../shared/records/runtimeStatus.ts'

/** Names the state of a runtime in a word, with what is known of it. */
export function runtimeReadinessLabel({ code, version, message }: RuntimeHealth) {
  // With version '1.2.0' this gives '1.2.0 · Sign-in required'; without one the separator goes
  // too, leaving 'Sign-in required'.
  const withVersion = (text: string) => [version, text].filter(Boolean).join(' · ')
  switch (code) {
    case 'ready':
      return {
        label: 'Ready',
        detail: version ?? 'Ready for conversations and automated work',
        tone: 'good',
      } as const
    case 'unauthenticated':
      return { label: 'Installed', detail: withVersion('Sign-in required'), tone: 'good' } as const
    case 'unsupported-version':
      return { label: 'Detected', detail: withVersion('Update required'), tone: 'warning' } as const
    case 'missing-executable':
      return {
        label: 'Not installed',
        detail: 'No supported executable found',
        tone: 'danger',
      } as const
    // A known version hides the message here; the message shows only when the version is null or
    // undefined.
    default:
      return { label: 'Unavailable', detail: version ?? message, tone: 'danger' } as const
  }
}
