import type { ResponseOf } from '../shared/contract/ChannelContract.ts'
import { requestRecords } from './contract.ts'
import { invoke } from './invoke.ts'

const { pathOfFile, request } = globalThis.pageMessaging

const maximumFiles = 10

/** Attaches files that the user dropped or pasted. */
export async function registerConversationFiles(dropped: ArrayLike<File>) {
  const files = Array.from(dropped).slice(0, maximumFiles)
  const paths = await Promise.all(files.map(pathOfFile))
  // A pasted image has no file; the main process takes it from the clipboard itself.
  const images = files.filter(({ type }, i) => !paths[i] && type.toLowerCase().startsWith('image/'))
  const saved = paths.filter((path) => path !== '')

  const answers = await Promise.all([
    saved.length > 0 ? request('conversation.context.register-files', { paths: saved }) : [],
    images.length > 0
      ? invoke('conversation.context.register-clipboard-images', { maximumItems: images.length })
      : [],
  ])
  const { response } = await requestRecords('conversation.context.choose')
  return response.parse(answers.flat()) as ResponseOf<'conversation.context.choose'>
}
