import * as z from 'zod'

/** A channel on which the window asks and the main process answers. */
export const request = <Request extends z.ZodType, Response extends z.ZodType>(
  request: Request,
  response: Response,
) => ({ request, response })

/** A channel on which the main process announces something to the window. */
export const event = <Event extends z.ZodType>(event: Event) => ({ event })

/** No payload; whatever comes along is dropped. */
export const nothing = z.object({})

/** No payload; whatever comes along is refused. */
export const strictlyNothing = z.strictObject({})

export const accepted = z.object({ accepted: z.literal(true) })
export const opened = z.object({ opened: z.boolean() })
export const cancelled = z.object({ cancelled: z.boolean() })

/** What a dialog of the system answered; null when the user cancelled it. */
export const chosenPath = z.object({ path: z.string().nullable() })

export const saved = z.object({ saved: z.boolean() })
export const revealed = z.object({ revealed: z.boolean() })
