import type { Desktop } from '../../platform/Desktop.ts'

interface Needs extends Pick<Desktop, 'windows' | 'notifications'> {
  icon: string
  /** Shows a run of a routine in the window. */
  open(occurrenceId: string): void
}

interface Notice {
  title: string
  body: string
  occurrenceId: string
}

/** Tells of routines outside the window, as long as nobody is looking at it. */
export class RoutineNotifier {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async notify({ title, body, occurrenceId }: Notice) {
    const { windows, notifications, icon, open } = this.#needs
    const isInUse = windows
      .all()
      .some((window) => window.isVisible() && !window.isMinimized() && window.isFocused())
    if (!isInUse) await notifications.show({ title, body, icon, open: () => open(occurrenceId) })
  }
}
