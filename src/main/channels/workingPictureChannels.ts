/*
 * Connects the channels of the working picture to the services of the open workspace. Reading,
 * evidence, context and edits go to the picture kept by its priorities, while a refresh is left to
 * its routines.
 */
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerWorkingPictureChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  const closed = 'Open your workspace to prepare your day.'
  // Looked up anew on each call, since registration outlives any one opening of a workspace.
  const picture = () => shell.workspace.require('priorities', closed).picture

  register('workingPicture.get', () => picture().read())
  register('workingPicture.evidence', ({ id, pictureRevision }) =>
    picture().readEvidence(id, pictureRevision),
  )
  register('workingPicture.context', ({ responsibilities }) =>
    picture().setResponsibilities(responsibilities),
  )
  register('workingPicture.addContext', ({ text }) => picture().addContext(text))
  register('workingPicture.addPriority', (priority) => picture().addPriority(priority))
  register('workingPicture.edit', (edit) => picture().edit(edit))
  // Runs the routine out of turn instead of touching the picture here.
  register('workingPicture.refresh', () =>
    shell.workspace.require('routines', closed).scheduler.runNow('working-picture'),
  )
}
