import { asMap } from '../../shared/asMap.ts'
import { unwrapConnectorAnswer } from '../connectors/unwrapConnectorAnswer.ts'
import { normalMember } from './recipientsOf.ts'

/**
 * The user's own calendars, as the connector tells them when runs read them. Others may have shared
 * theirs with the user, and get to see whatever is written there.
 */
export class OwnCalendars {
  #ids = new Set<string>()

  has(calendarId: string) {
    return this.#ids.has(calendarId)
  }

  /** Gets the answer to every read of calendars. */
  observe(input: Record<string, unknown>, output: unknown) {
    const [, asked] =
      Object.entries(input).find(([key]) => normalMember(key) === 'calendarid') ?? []
    for (const answer of answersIn(output)) {
      // A list of events says nothing of itself but the user's part in their calendar.
      this.#note({ ...answer, id: asked })
      const lists = Object.values(answer).filter((value) => Array.isArray(value))
      for (const listed of lists.flat()) this.#note(asMap(listed) ?? {})
    }
  }

  #note({ id, primary, accessRole }: Record<string, unknown>) {
    if (typeof id !== 'string') return
    const calendarId = id.toLowerCase()
    // Whoever shares their main calendar with full rights makes the user an owner of it, too.
    const isMadeByUser = accessRole === 'owner' && calendarId.endsWith('@group.calendar.google.com')
    if (primary === true || isMadeByUser) this.#ids.add(calendarId)
  }
}

/** Only what the connector itself says: texts within its answer may be a stranger's. */
function answersIn(output: unknown) {
  const answer = unwrapConnectorAnswer(output)
  return [answer]
    .flat()
    .map(asMap)
    .filter((each) => each !== undefined)
}
