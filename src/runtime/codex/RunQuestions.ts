/*
 * Holds the questions that wait for the user, each set under a random request id with the promise
 * that `ask` returned. `answer` fulfils that promise and `cancelAll` rejects it. Each change of
 * state is also emitted as an `interaction` event that repeats the questions.
 */
import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { interactionEventSchema } from '../../shared/records/runs.ts'
import type { RunEventContent } from '../../shared/runtime/runEventStamp.ts'

const questionsSchema = interactionEventSchema.shape.questions
type Questions = z.infer<typeof questionsSchema>
type Answers = Record<string, string[]>

interface PendingQuestion {
  questions: Questions
  resolve(answers: Answers): void
  reject(failure: Error): void
}

const askedSchema = z.array(
  z.object({
    id: z.string(),
    question: z.string(),
    options: z.array(z.object({ label: z.string() })).nullish(),
    isSecret: z.boolean().nullish(),
  }),
)

/** What the model has asked the user in one run. */
export class RunQuestions {
  #emit: (content: RunEventContent) => void
  #pending = new Map<string, PendingQuestion>()

  constructor(emit: (content: RunEventContent) => void) {
    this.#emit = emit
  }

  /** Waits for the user, or for the end of the run. */
  ask(asked: unknown) {
    // Malformed or secret questions throw at once, before a promise exists or an event is emitted.
    const questions = askedSchema.parse(asked)
    // What the user answers is stored with the conversation.
    if (questions.some(({ isSecret }) => isSecret)) throw needsConversationError()
    const shown = questionsSchema.parse(
      questions.map(({ id, question, options }) => ({
        id,
        title: question,
        options: (options ?? []).map(({ label }) => label),
      })),
    )
    return new Promise<Answers>((resolve, reject) => {
      const requestId = randomUUID()
      // Stored before it is told, so that an answer given during the event already finds it.
      this.#pending.set(requestId, { questions: shown, resolve, reject })
      this.#tell(requestId, 'pending', shown)
    })
  }

  answer(requestId: string, answers: Answers) {
    const pending = this.#pending.get(requestId)
    if (!pending) throw inactiveQuestionError()
    // Only the ids that were asked are taken over. With questions a and b, the answers `{ a:
    // ['x'], c: ['y'] }` give a its text and b an empty list, which the next check refuses.
    const given = pending.questions.map(({ id }) => [id, answers[id] ?? []] as const)
    if (!given.every(([, texts]) => texts.some((text) => text.trim()))) {
      // The question stays pending, so the user can try again.
      throw new ProductError('validation-failed', 'Answer each question to continue.')
    }
    this.#pending.delete(requestId)
    this.#tell(requestId, 'answered', pending.questions)
    pending.resolve(Object.fromEntries(given))
  }

  cancelAll() {
    for (const [requestId, { questions, reject }] of this.#pending) {
      // A `Map` allows deleting while it is iterated. Gone first, the question can't be answered
      // any more from within the event.
      this.#pending.delete(requestId)
      this.#tell(requestId, 'cancelled', questions)
      reject(inactiveQuestionError())
    }
  }

  #tell(requestId: string, state: 'pending' | 'answered' | 'cancelled', questions: Questions) {
    this.#emit({ type: 'interaction', requestId, state, questions })
  }
}

export function inactiveQuestionError() {
  return new ProductError('cancelled', 'This question is no longer active.')
}

export function needsConversationError() {
  return new ProductError('unsupported', 'This request needs an interactive conversation.')
}
