/*
 * Hands the feedback requests to the controller of the maker service. Files arrive in two ways, as
 * paths picked in a dialog or as content sent with the request; both are validated first and then
 * go through one helper, which adds them in a single call and emits an event with their count. A
 * prepared diagnostic export is attached by a path of its own, together with its hash.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { DesktopDialogs } from '../../platform/Desktop.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ServiceError } from '../../shared/errors/ServiceError.ts'
import type { DiagnosticExports } from '../../shared/node/diagnostics/DiagnosticExports.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { FeedbackLimits, type StoredFeedbackAttachment } from '../../shared/records/feedback.ts'
import type { MakerService } from '../maker/MakerService.ts'
import {
  FeedbackMediaTypes,
  feedbackMediaType,
  validateFeedbackAttachment,
} from '../maker/validateFeedbackAttachment.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs {
  maker: MakerService
  dialogs: Pick<DesktopDialogs, 'open'>
  diagnosticExports: Pick<DiagnosticExports, 'exportBytes'>
}

export function registerFeedbackChannels(register: RegisterChannel, needs: Needs) {
  const { controller } = needs.maker

  // Takes a function instead of a finished list, so that reading and validating happen under the
  // catch: what fails there becomes `invalid-request`, with the original error as its cause.
  // Errors of the controller pass unchanged, and no event is emitted then.
  const attach = async (read: () => Promise<StoredFeedbackAttachment[]>) => {
    const attachments = await read().catch((cause) => {
      throw new ServiceError('invalid-request', undefined, { cause })
    })
    const state = await controller.addFeedbackAttachments(attachments)
    noteAttachments('completed', attachments.length)
    return state
  }

  register('feedback.get', () => controller.feedbackState())
  register('feedback.draft', (draft) => controller.saveDraft(draft))
  register('feedback.attach', async ({ previewId }, { window }) => {
    // Null takes an attached export off again, so nothing has to be fetched.
    if (previewId === null) return controller.attachReviewed(null)
    // The window is there: no other sender gets as far as this.
    const bytes = await needs.diagnosticExports.exportBytes(window!.id, previewId)
    const base64 = Buffer.from(bytes).toString('base64')
    // The hash covers the raw bytes, not their base64 text.
    return controller.attachReviewed({ sha256: sha256Hex(bytes), base64 })
  })
  register('feedback.attachments.choose', async () => {
    const paths = await needs.dialogs.open({
      title: 'Attach files to feedback',
      button: 'Attach',
      choose: 'files',
      multiple: true,
      filters: [{ name: 'Images and documents', extensions: Object.keys(FeedbackMediaTypes) }],
    })
    // A dialog closed without a choice is no error: the draft stays as it is.
    if (!paths?.length) return controller.feedbackState()
    if (paths.length > FeedbackLimits.count) throw new ServiceError('invalid-request')
    // One rejected file rejects the whole `Promise.all`, so nothing of the choice is added.
    return attach(() => Promise.all(paths.map(readAttachment)))
  })
  // The `async` turns an error thrown by the validation into a rejection, which is what `attach`
  // catches.
  register('feedback.attachments.add', ({ attachments }) =>
    attach(async () => attachments.map(validateFeedbackAttachment)),
  )
  register('feedback.attachments.remove', async ({ id }) => {
    const state = await controller.removeFeedbackAttachment(id)
    noteAttachments('cancelled', 1)
    return state
  })
  register('feedback.submit', () => controller.submitFeedback())
  register('feedback.revise', ({ id }) => controller.reviseFeedback(id))
}

async function readAttachment(path: string) {
  const name = basename(path)
  const mediaType = feedbackMediaType(name)
  const file = await stat(path)
  // Looked at first: reading a pipe would never end, and a large file would fill the memory.
  if (!mediaType || !file.isFile() || file.size > FeedbackLimits.fileBytes) {
    throw new Error('This file cannot be attached.')
  }
  const base64 = (await readFile(path)).toString('base64')
  return validateFeedbackAttachment({ name, mediaType, base64 })
}

function noteAttachments(outcome: 'completed' | 'cancelled', count: number) {
  diagnostics.emit('feedback.attachment', { outcome, resource: 'files', count })
}
