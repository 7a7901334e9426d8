/** Whether a message was meant for the user, and not for a tool or as the model's own notes. */
export function isForUser({ channel, recipient }: { channel?: unknown; recipient?: unknown }) {
  const isShown = channel == null || channel === 'final' || channel === 'commentary'
  return isShown && (recipient == null || recipient === 'all')
}
