import { surface } from './surface.ts'

/** Shows a dialog over the page until it closes, and gives its `returnValue`; empty if cancelled. */
export async function showDialog(dialog: HTMLDialogElement) {
  dialog.setAttribute('aria-labelledby', 'title')
  surface().append(dialog)
  dialog.showModal()
  await new Promise((resolve) => dialog.addEventListener('close', resolve, { once: true }))
  dialog.remove()
  return dialog.returnValue
}
