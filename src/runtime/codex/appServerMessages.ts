/*
 * Checks what the app-server says before other code relies on it. Answers go through
 * `askAppServer`, which picks the schema by method and throws when it doesn't fit. Notifications
 * go through `readNotification`, which gives undefined instead, since one that can't be read may
 * be passed over. Fields that a plain object schema doesn't name are dropped in parsing.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { JsonRpcStdioClient, RpcParameters } from './JsonRpcStdioClient.ts'

/**
 * Shared by starting and resuming. An empty thread id is refused; the model may be missing.
 */
const threadSchema = z.object({
  thread: z.object({ id: z.string().min(1) }),
  model: z.string().nullish(),
})

/**
 * The window itself may be missing or null, and so may its length and its reset time; only the
 * used share is required.
 */
const limitWindowSchema = z
  .object({
    usedPercent: z.number(),
    windowDurationMins: z.number().nullish(),
    /** Seconds since 1970. */
    resetsAt: z.number().nullish(),
  })
  .nullish()
const limitSchema = z.object({
  planType: z.string().nullish(),
  limitName: z.string().nullish(),
  primary: limitWindowSchema,
  secondary: limitWindowSchema,
})
export type UsageLimit = z.infer<typeof limitSchema>

/** What the app-server answers, as far as Tavrin reads it. */
const results = {
  'account/read': z.object({
    account: z.object({ type: z.string(), email: z.string().nullish() }).nullish(),
  }),
  'account/login/start': z.object({
    type: z.string(),
    loginId: z.string().optional(),
    authUrl: z.string().optional(),
  }),
  'account/rateLimits/read': z.object({
    rateLimits: limitSchema,
    rateLimitsByLimitId: z.record(z.string(), limitSchema).nullish(),
  }),
  // Entries are read one by one, so that an odd one doesn't cost the rest.
  'model/list': z.object({ data: z.array(z.unknown()) }),
  'skills/list': z.object({ data: z.array(z.object({ skills: z.array(z.unknown()) })) }),
  'thread/start': threadSchema,
  'thread/resume': threadSchema,
  'app/installed': z.object({
    apps: z.array(z.object({ id: z.string(), enabled: z.boolean(), callable: z.boolean() })),
  }),
  'mcpServerStatus/list': z.object({
    data: z.array(z.object({ name: z.string(), tools: z.record(z.string(), z.unknown()) })),
    nextCursor: z.string().nullish(),
  }),
  'mcpServer/tool/call': z.looseObject({
    isError: z.boolean().nullish(),
    structuredContent: z.unknown(),
    content: z.array(z.looseObject({ text: z.string().optional() })).nullish(),
  }),
  'turn/start': z.object({ turn: z.object({ id: z.string() }) }),
}
/**
 * Derived from the table above: a new entry there is all that `askAppServer` needs to accept the
 * method and type its answer.
 */
type Results = { [Method in keyof typeof results]: z.infer<(typeof results)[Method]> }

/**
 * When the request itself fails, by timeout, refusal or closing, the client's error passes through
 * unchanged. Only an answer of the wrong shape gets the error made here.
 */
export async function askAppServer<Method extends keyof Results>(
  client: JsonRpcStdioClient,
  method: Method,
  parameters?: RpcParameters,
  timeoutMs?: number,
): Promise<Results[Method]> {
  const answer = results[method].safeParse(await client.request(method, parameters, timeoutMs))
  // The cast is needed because TypeScript doesn't connect the schema chosen by `method` with
  // `Results[Method]`.
  if (answer.success) return answer.data as Results[Method]
  const message = 'ChatGPT gave an answer that Tavrin cannot read. Update Codex, then try again.'
  throw new ProductError('runtime-unavailable', message, { method }, { cause: answer.error })
}

/**
 * Pairs a literal method with its parameters, so that the method alone selects the shape. The
 * thread is required, but the turn id is not, as some notifications carry it within `turn`.
 */
const turnNotification = <Method extends string, Shape extends z.ZodRawShape>(
  method: Method,
  shape: Shape,
) =>
  z.object({
    method: z.literal(method),
    parameters: z.object({ threadId: z.string(), turnId: z.string().optional(), ...shape }),
  })

/** What the app-server tells of a turn. Everything else that it says is of no interest. */
const notificationSchema = z.discriminatedUnion('method', [
  turnNotification('item/agentMessage/delta', { itemId: z.string().optional(), delta: z.string() }),
  turnNotification('item/completed', {
    item: z.object({
      id: z.string(),
      type: z.string(),
      text: z.string().optional(),
      phase: z.string().nullish(),
    }),
  }),
  turnNotification('thread/tokenUsage/updated', {
    tokenUsage: z.object({ total: z.record(z.string(), z.unknown()) }),
  }),
  turnNotification('turn/started', { turn: z.object({ id: z.string() }) }),
  turnNotification('turn/completed', {
    // Read whatever it says: a run whose end is not understood would never end.
    turn: z.object({
      id: z.string().optional(),
      status: z.unknown().optional(),
      error: z.unknown().optional(),
    }),
  }),
])
export type TurnNotification = z.infer<typeof notificationSchema>

/**
 * Undefined stands both for a method that is not listed and for parameters that don't fit; the
 * caller can't tell the two apart.
 */
export function readNotification(method: string, parameters: RpcParameters) {
  return notificationSchema.safeParse({ method, parameters }).data
}

/** The turn that a notification belongs to. */
export function turnOf({ parameters }: TurnNotification) {
  // An explicit `turnId` goes first. Without one, `turn: { id: 't1' }` gives `t1`. The result may
  // still be undefined, as a completed turn need not name its id.
  return parameters.turnId ?? ('turn' in parameters ? parameters.turn.id : undefined)
}
