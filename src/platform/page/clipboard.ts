import { toBase64 } from './base64.ts'
import type { EncodedImage } from './pageTasks.ts'

/**
 * The images of the last paste. Reading the clipboard at another time would put a question to the
 * user; the paste itself brings everything along.
 */
export function followPastes() {
  let files: File[] = []
  window.addEventListener(
    'paste',
    ({ clipboardData }) => {
      files = [...(clipboardData?.files ?? [])].filter(({ type }) => mediaTypes.has(type))
    },
    true,
  )
  return (): Promise<EncodedImage[]> =>
    Promise.all(
      files.map(async (file) => ({
        mediaType: file.type as EncodedImage['mediaType'],
        base64: await toBase64(file),
      })),
    )
}

const mediaTypes = new Set(['image/png', 'image/jpeg'])

/** Copies without touching what the user has selected. */
export function copyText(text: string) {
  const copy = (event: ClipboardEvent) => {
    event.clipboardData?.setData('text/plain', text)
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('copy', copy, true)
  const copied = document.execCommand('copy')
  window.removeEventListener('copy', copy, true)
  if (!copied) throw new Error('The browser did not let the text into the clipboard.')
}
