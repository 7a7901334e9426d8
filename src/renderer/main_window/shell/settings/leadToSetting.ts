/**
 * Opens a section of the settings, and leads the eye and the keyboard to it or to a part of it.
 * Returns how to stop that.
 */
export function leadToSetting(sectionId: string, partId = sectionId) {
  let frame = requestAnimationFrame(() => {
    const section = document.getElementById(sectionId)
    if (!section) return
    if (section instanceof HTMLDetailsElement) section.open = true
    // Some sections fill themselves only now, and the page is long enough after that.
    frame = requestAnimationFrame(() => {
      const part = document.getElementById(partId) ?? section
      part.scrollIntoView({ block: part instanceof HTMLDetailsElement ? 'start' : 'center' })
      part.querySelector('summary')?.focus({ preventScroll: true })
    })
  })
  return () => cancelAnimationFrame(frame)
}
