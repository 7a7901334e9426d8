/**
 * The `ref` of news about something that the user pressed: the button may stand where what appears
 * is out of sight.
 */
export const showWhole = (element: HTMLElement | null) =>
  element?.scrollIntoView({ block: 'nearest' })
