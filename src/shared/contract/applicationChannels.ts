import * as z from 'zod'
import { applicationInformationSchema } from '../records/applicationInformation.ts'
import { accepted, event, nothing, request, strictlyNothing } from './channel.ts'

export const applicationChannels = {
  'app.info': request(
    nothing,
    z.object({
      version: z.string(),
      isPackaged: z.boolean(),
      /** As the operating system names its platform. */
      platform: z.string(),
      /** The folder proposed for a new workspace. */
      defaultWorkspacePath: z.string(),
      /** The computer user's full name, when it is known. */
      suggestedExecutiveName: z.string().min(1).max(200).nullable(),
    }),
  ),
  'app.about': request(strictlyNothing, accepted),
  'app.releaseNotes': request(strictlyNothing, accepted),
  /** The application quits after it has answered. */
  'app.quit': request(nothing, accepted),

  'app.information.open': event(applicationInformationSchema),
}
