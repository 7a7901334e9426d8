const mostTries = 8

/**
 * Reads, changes and commits a record: again while the attempt answers false, which means that
 * somebody else has changed something in between. Answers false when that never ends.
 */
export async function untilCommitted<Answer>(attempt: () => Promise<Answer | false>) {
  for (let tries = 0; tries < mostTries; tries++) {
    const answer = await attempt()
    if (answer !== false) return answer
  }
  return false
}
