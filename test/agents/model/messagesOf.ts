import type { Socket } from 'node:net'

/** Reads JSON, a value each line, until the other side has gone in whatever way. */
export async function* messagesOf(socket: Socket) {
  // Also what is written to somebody who was killed is lost without a word.
  socket.on('error', () => {})
  socket.setEncoding('utf8')
  let rest = ''
  try {
    for await (const piece of socket) {
      const lines = `${rest}${piece}`.split('\n')
      rest = lines.pop()!
      for (const line of lines) yield JSON.parse(line)
    }
  } catch {
    // The connection broke.
  }
}
