import { expect, test } from 'vitest'
import { beginDay } from './support/beginDay.ts'

test.each(['anthropic', 'openai'] as const)(
  'a new user’s first evening, night and day with %s',
  async (providerId) => {
    const day = await beginDay(providerId)
    // In the evening Anna sets Tavrin up and goes to bed; in the morning everything is prepared.
    await day.setUp()
    await day.sleepUntil('tomorrow 07:20')
    expect(await day.brief('Ben Ortiz: two floors or one')).toContain('I lean towards two floors')

    // Before the meeting she wonders what she has promised, and to whom.
    const answer = await day.ask('What did I promise David?')
    expect(answer).toContain('I will send you two slots by tomorrow.')
    await day.accept('Confirm the two floors by tomorrow noon')
    expect(await day.tasks()).toContain('Confirm the two floors by tomorrow noon')

    const draft = await day.reply('Re: Odense hall')
    expect(draft).toMatchObject({ to: [{ address: 'ben@ortiz-architects.example' }] })
    await day.request('workingPicture.addPriority', {
      title: 'Odense: two floors',
      nextAction: 'Call Ben',
    })

    // The computer is off in the afternoon, and next used in New York.
    await day.sleepUntil('tomorrow 21:00', 'America/New_York')
    await day.complete('Confirm the two floors by tomorrow noon')
    expect(await day.tasks()).toEqual([])
    expect(await day.priorities()).toContain('Odense: two floors')
  },
  300_000,
)
