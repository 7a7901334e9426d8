/*
 * Turns a runtime's health code into the words of the repair dialog. Most texts are fixed and only
 * take in the runtime's name; where the code alone says too little, the health message is used. It
 * is meant for runtimes that lack something: 'ready' has no case and would read as unavailable.
 */
import type { RuntimeDescriptor } from '../../../../../shared/records/runtimeStatus.ts'

/**
 * Put after another sentence with a space between, so the text before it must bring its own full
 * stop.
 */
const memoryStays = 'Your local memory remains available.'

/** Says what a runtime lacks: a small line, a heading and a sentence. */
export function runtimeHealthText({
  providerId,
  runtimeDisplayName: name,
  health,
}: RuntimeDescriptor) {
  const text = (eyebrow: string, heading: string, message: string) => ({
    eyebrow,
    heading,
    message,
  })
  switch (health.code) {
    // The provider decides here, not the runtime's name: 'openai' gets the ChatGPT text and any
    // other id the Claude text.
    case 'unauthenticated':
      return providerId === 'openai'
        ? text(
            'Sign-in required',
            'Sign in with ChatGPT',
            'Connect your ChatGPT subscription to Tavrin. Sign-in opens in your browser.',
          )
        : text(
            'Sign-in required',
            'Connect Claude',
            'Connect your Claude account to Tavrin. This is separate from signing into Claude Desktop. Sign-in opens in your browser.',
          )
    case 'missing-executable':
      return text(
        'AI runtime required',
        `${name} is not installed`,
        `Install ${name} or choose its executable to resume conversations and automated work. ${memoryStays}`,
      )
    case 'unsupported-version':
      return text(
        'Update required',
        `Update ${name}`,
        `The detected ${name} version cannot complete the required readiness check. ${memoryStays}`,
      )
    case 'network':
      return text(
        'Connection unavailable',
        `${name} is offline`,
        `Tavrin found ${name}, but it cannot currently connect. ${memoryStays}`,
      )
    // The reason comes from the health message, since the code doesn't say which limit was met.
    case 'usage-exhausted':
      return text(
        'Usage unavailable',
        `${name} cannot start new work`,
        `${health.message} ${memoryStays}`,
      )
    case 'crashed':
      return text(
        'Runtime stopped',
        `${name} stopped unexpectedly`,
        `Check the runtime again to resume conversations and automated work. ${memoryStays}`,
      )
    // Also catches codes added later, which then show their own message under a general heading.
    default:
      return text('AI unavailable', `${name} is unavailable`, `${health.message} ${memoryStays}`)
  }
}
