/*
 * Builds a modal question from a sign, a text and buttons, shows it, and turns the dialog's answer
 * back into a button number. Each button carries its position in `buttons` as its value, so the
 * order on screen can differ from the numbering.
 */
import type { MessageDialogOptions } from '../Desktop.ts'
import { element } from './element.ts'
import { icon } from './icon.ts'
import { showDialog } from './showDialog.ts'

/** Resolves with the number of the pressed button. */
export async function askMessage(options: MessageDialogOptions) {
  const { type, message, detail, buttons = ['OK'], defaultButton = 0 } = options
  // Unless one is named, the last button counts as cancel: number 2 of three.
  const cancelButton = options.cancelButton ?? buttons.length - 1

  const sign = element('div', { className: `sign ${type}` }, icon(type, 26))
  const text = element('div', { className: 'text' }, element('h1', { id: 'title' }, message))
  if (detail) text.append(element('p', { id: 'detail' }, detail))
  const drawn = buttons.map((label, number) =>
    element(
      'button',
      {
        value: String(number),
        className: number === defaultButton ? 'primary' : '',
        autofocus: number === defaultButton,
      },
      label,
    ),
  )
  // The usual answer stands last, where the eye ends.
  const order = [...drawn.filter((_, n) => n !== defaultButton), drawn[defaultButton] ?? '']
  // With three buttons and default 0 they stand as 1, 2, 0; a default outside the list adds no
  // button.
  const actions = element('div', { className: 'actions' }, ...order)
  const form = element('form', { method: 'dialog' }, sign, text, actions)
  const dialog = element('dialog', { className: 'message', role: 'alertdialog' }, form)
  if (detail) dialog.setAttribute('aria-describedby', 'detail')

  const answer = await showDialog(dialog)
  return answer === '' ? cancelButton : Number(answer)
}
