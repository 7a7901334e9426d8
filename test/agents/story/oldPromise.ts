import { makePdf } from '../../documents/makePdf.ts'
import { ben } from './people.ts'
import type { OddCase } from './story.ts'

/** What Anna promised her architect in winter, and has forgotten since. */
export const oldPromise = {
  mail: {
    workMail: [
      {
        at: 'today-95 16:20',
        to: [ben],
        subject: 'Odense: the ground',
        text: 'Dear Ben, I will bring the ground survey to our next meeting. Anna',
      },
    ],
  } satisfies OddCase,
  notes: {
    'Meetings/Visit to Odense.md':
      '---\ntype: meeting\n---\n\nWith [[Ben Ortiz]]. Without the ground survey he can plan one floor only.\n',
  },
  papers: { 'Ground survey.pdf': makePdf(['Odense: two floors need piles']) },
}
