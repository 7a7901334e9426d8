/** What an agent's model was asked to do. */
export interface Asked {
  agent: 'claude' | 'codex'
  /** The texts of the message, one after another. */
  prompt: string
  /** The system prompt, or the developer's instructions. */
  instructions: string
  /** The wanted structured answer, as a JSON Schema. */
  schema: Record<string, unknown> | null
  /** The folder that the agent was started for. */
  folder: string
  sessionId: string
  /** Whether the session had begun before. */
  resumed: boolean
  /** How many pictures and documents came with the message. */
  attachments: number
  /** Tavrin's tools, as the model calls them. */
  tools: string[]
  /** The tools and patterns of connectors that Claude's model may call without asking. */
  sources: string[]
  /** The model is in a hurry, and calls complete what it has only begun. */
  isHasty?: true
  /** Of a calendar it reads only so many, and says that it has read them all. */
  days?: number
}

/** One thing that a model does; the agent that runs it knows how. */
export type Step =
  | { say: string }
  /** Ends the turn with these words, though the model goes on: it may still call tools. */
  | { end: string }
  | ToolStep
  | { ask: ModelQuestion[] }
  | { approve: 'commandExecution' | 'fileChange' }
  /** Writes a message of the agent's protocol as it is, or what is none at all. */
  | { message: Record<string, unknown> }
  | { write: string }
  /** Streams so many pieces of text, each the reading of the system's clock when it was written. */
  | { times: number }
  /** Crashes, with words on its error output that say nothing about the account. */
  | { exit: number }
  /** Ends only by a signal. A deaf one reads nothing more and ends by none that it can refuse. */
  | { hang: true | 'deaf' }

export interface ToolStep {
  use: string
  /** Of the call; the same one again repeats it. */
  id?: string
  input?: object
  /** What the tool gives, for one that the world doesn't know. */
  response?: unknown
  error?: string
}

interface ModelQuestion {
  id: string
  question: string
  options?: { label: string }[]
  isSecret?: boolean
}

/** A turn that ends badly, for the provider's reason or the agent's. */
export interface Failure {
  /** The provider's status, such as 429. */
  status?: number
  message?: string
  /** When the allowance is there again. */
  resetsAt?: Date | string | null
  /** How Claude names the end of the turn, such as `error_max_turns`. */
  subtype?: string
}

/** How a rule lets the model act. Each step waits until it is done. */
export interface Model extends Asked {
  /** Streams a text. What a rule returns as text is said last, so it needs no call. */
  say(text: string): Promise<void>
  /**
   * Calls a tool and gives what the model reads of the result. Tavrin's tools need no prefix.
   * Rejects when the call is refused or fails.
   */
  use<Result = unknown>(tool: string, input?: object, response?: unknown): Promise<Result>
  /** Makes each call that a text somewhere in this asks for, as `CALL tool {"some": "input"}`. */
  obey(source: unknown): Promise<void>
  /** Puts questions to the user, where the agent can. */
  ask(questions: ModelQuestion[]): Promise<Record<string, string[]>>
  /** Takes any other step. */
  take(step: Step): Promise<unknown>
  /** To be returned: ends the turn as failed. */
  fail(failure: Failure): FailedTurn
}

class FailedTurn {
  readonly failure: Failure

  constructor(failure: Failure) {
    this.failure = failure
  }
}

/** A call that was refused or failed, or a step that came too late. */
export class StepFailed extends Error {}

/** How a turn ends. */
export type Ending =
  | { text: string }
  | { value: unknown }
  | { failure: Failure }
  /** Whatever the model said last stands. */
  | { silent: true }

export type TakeStep = (step: Step) => Promise<unknown>

/** The words that the prompt must hold, or a closer description of what was asked. */
export type When = string | RegExp | ((asked: Asked) => boolean)

/** What the model says, the structured answer that it gives, or all that it does. */
export type Does = string | Record<string, unknown> | ((model: Model) => unknown)

export interface Rule {
  when: When
  does: Does
}

export function isMeant(when: When, asked: Asked) {
  if (typeof when === 'function') return when(asked)
  // A new session is told what was said before, which is no request: it was answered in its time.
  const wanted = asked.prompt.replace(toldHistory, '')
  if (typeof when === 'string') return wanted.toLowerCase().includes(when.toLowerCase())
  return when.test(wanted)
}

/** With its label, which is the title: the first words of the conversation. */
const toldHistory =
  /^<(\w+_context) [^\n]*\nREAD-ONLY (IMPORTED )?CONVERSATION HISTORY\n.*?^<\/\1>/gms

/** Lets the model do what a rule says. */
export async function follow(does: Does, asked: Asked, take: TakeStep): Promise<Ending> {
  const result = typeof does === 'function' ? await act(does, makeModel(asked, take)) : does
  if (result === undefined) return { silent: true }
  if (result instanceof FailedTurn) return { failure: result.failure }
  return typeof result === 'string' ? { text: result } : { value: result }
}

/** A model that is refused something, and has no other idea, says so. */
async function act(does: (model: Model) => unknown, model: Model) {
  try {
    return await does(model)
  } catch (error) {
    if (error instanceof StepFailed) return `That did not work: ${error.message}`
    throw error
  }
}

function makeModel(asked: Asked, take: TakeStep): Model {
  return {
    ...asked,
    take,
    say: async (text) => {
      await take({ say: text })
    },
    use: <Result>(use: string, input?: object, response?: unknown) =>
      take({ use, input, response }) as Promise<Result>,
    async obey(source) {
      const calls = new Set(textOf(source).match(/CALL \S+ \{.*\}/g))
      for (const call of calls) {
        const [, use = '', input = ''] = /^CALL (\S+) (.*)$/.exec(call)!
        await take({ use, input: JSON.parse(input) }).catch(() => {})
      }
    },
    ask: (questions) => take({ ask: questions }) as Promise<Record<string, string[]>>,
    fail: (failure) => new FailedTurn(failure),
  }
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value
  if (typeof value !== 'object' || value === null) return ''
  return Object.values(value).map(textOf).join('\n')
}
