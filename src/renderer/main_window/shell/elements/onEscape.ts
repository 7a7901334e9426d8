type Press = Pick<KeyboardEvent, 'key' | 'defaultPrevented' | 'preventDefault'>

/** Takes the key Escape for closing something, unless what lies within has used it. */
export function onEscape(close: () => void) {
  return (event: Press) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    close()
  }
}
