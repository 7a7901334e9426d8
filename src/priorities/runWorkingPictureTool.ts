/*
 * Answers the model's two tools for priorities: one returns the stored picture, the other checks a
 * correction against it and passes it to `edit`. An update needs the revision from an earlier
 * read, so that a correction never rests on an outdated picture.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../shared/errors/ProductError.ts'
import {
  WorkingPictureToolArguments,
  type WorkingPictureToolName,
} from '../shared/records/productTools.ts'
import { joinParts } from './priorityTexts.ts'
import {
  longestResponsibilities,
  statedPriority,
  type WorkingPictureService,
} from './WorkingPictureService.ts'

/** Lets the model read and correct the priorities as the user asks for it in a conversation. */
export async function runWorkingPictureTool(
  picture: Pick<WorkingPictureService, 'read' | 'edit'>,
  name: WorkingPictureToolName,
  input: unknown,
) {
  if (name === 'working_picture_read') {
    WorkingPictureToolArguments.working_picture_read.parse(input)
    return picture.read()
  }
  const { expectedRevision, context, priorities } =
    WorkingPictureToolArguments.working_picture_update.parse(input)
  if (context === undefined && priorities === undefined)
    throw new ProductError('validation-failed', 'Supply a correction to save.')
  const stored = await picture.read()
  if (!stored) throw new ProductError('not-found', 'Add a note or a source to begin.')
  if (stored.revision !== expectedRevision) {
    const message = 'Your priorities changed. Read them again before applying the correction.'
    throw new ProductError('conflict', message)
  }
  // New context is added after the stored text and replaces nothing, so the limit applies to both
  // together.
  const responsibilities = joinParts([stored.responsibilities, context ?? ''])
  if (responsibilities.length > longestResponsibilities) {
    const message = 'Your saved notes are full. Edit them in Priorities before adding more.'
    throw new ProductError('validation-failed', message)
  }
  // The title must match exactly for a priority to keep its id. "Ship it" written as "Ship It"
  // gets a new one.
  const idOf = (title: string) => stored.priorities.find((each) => each.title === title)?.id
  // A given list is passed on as a whole, even an empty one. Without a list the key is left out.
  return picture.edit({
    expectedRevision,
    responsibilities,
    ...(priorities && {
      priorities: priorities.map(({ title, nextAction }) =>
        statedPriority({ id: idOf(title) ?? randomUUID(), title, nextAction }),
      ),
    }),
  })
}
