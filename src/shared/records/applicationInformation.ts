import * as z from 'zod'

/** Asks the window to show the About or the Release notes view. */
export const applicationInformationSchema = z.strictObject({
  view: z.enum(['about', 'release-notes']),
  isPackaged: z.boolean(),
  about: z.strictObject({
    applicationName: z.string().min(1),
    applicationVersion: z.string().min(1),
    copyright: z.string(),
  }),
})
export type ApplicationInformation = z.infer<typeof applicationInformationSchema>
