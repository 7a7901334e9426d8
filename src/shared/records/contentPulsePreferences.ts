import * as z from 'zod'

const thresholdSchema = z.int().positive()

/** The settings of the LinkedIn post review. */
export const contentPulsePreferencesSchema = z
  .object({
    enabled: z.boolean().default(false),
    /** The local days whose posts are followed, today included. */
    trackingDays: z.literal([14, 30, 90]).default(30),
    /** Against the user's own usual, or by the thresholds. */
    comparison: z.enum(['automatic', 'custom']).default('automatic'),
    /** The impressions from which a post is typical, above usual and well above usual. */
    thresholds: z
      .tuple([thresholdSchema, thresholdSchema, thresholdSchema])
      .nullable()
      .default(null),
  })
  .refine(
    ({ comparison, thresholds }) => {
      if (comparison !== 'custom') return true
      if (!thresholds) return false
      const [typical, above, wellAbove] = thresholds
      return typical < above && above < wellAbove
    },
    {
      path: ['thresholds'],
      error: 'Enter three increasing positive impression thresholds.',
    },
  )
export type ContentPulsePreferences = z.infer<typeof contentPulsePreferencesSchema>
