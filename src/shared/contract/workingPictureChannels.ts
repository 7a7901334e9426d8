/*
 * Reads the working picture, looks up the evidence behind it and changes it. The changing requests
 * answer with the picture that results, except for the refresh, which answers with a routine run.
 */
import * as z from 'zod'
import { routineOccurrenceSchema } from '../records/routineOccurrence.ts'
import { trimmedText } from '../records/trimmedText.ts'
import {
  pictureEvidenceSchema,
  workingPictureEditSchema,
  workingPictureSchema,
} from '../records/workingPicture.ts'
import { request, strictlyNothing } from './channel.ts'

/**
 * The picture is null when there is none. Evidence is asked for by id together with the revision
 * of the picture. The responsibilities may be an empty text.
 */
export const workingPictureChannels = {
  'workingPicture.get': request(strictlyNothing, workingPictureSchema.nullable()),
  'workingPicture.evidence': request(
    z.strictObject({ id: z.string().min(1), pictureRevision: z.string().min(1) }),
    pictureEvidenceSchema,
  ),
  'workingPicture.context': request(
    z.strictObject({ responsibilities: z.string().max(12_000) }),
    workingPictureSchema,
  ),
  'workingPicture.addContext': request(
    z.strictObject({ text: trimmedText(12_000) }),
    workingPictureSchema,
  ),
  'workingPicture.addPriority': request(
    z.strictObject({ title: trimmedText(300), nextAction: trimmedText(1000) }),
    workingPictureSchema,
  ),
  'workingPicture.edit': request(workingPictureEditSchema, workingPictureSchema),
  /** Has the priorities prepared again. */
  'workingPicture.refresh': request(strictlyNothing, routineOccurrenceSchema),
}
