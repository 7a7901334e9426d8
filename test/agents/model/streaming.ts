import { setTimeout as wait } from 'node:timers/promises'

/** Hands a text out word by word, so many milliseconds apart, until somebody stops it. */
export async function streamWords(
  text: string,
  pace: number,
  isStopped: () => boolean,
  write: (piece: string) => void,
) {
  for (const piece of text.match(/\s*\S+(\s+$)?/g) ?? []) {
    if (pace > 0) await wait(pace)
    if (isStopped()) return
    write(piece)
  }
}

/** Hands out so many pieces, each of which tells when it was written. */
export async function streamTimes(count: number, write: (piece: string) => void) {
  for (let index = 0; index < count; index++) {
    write(String(process.hrtime.bigint()))
    await wait(2)
  }
}

/** What a rule gets of a tool's result: what is no JSON stays a text. */
export function readResult(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
