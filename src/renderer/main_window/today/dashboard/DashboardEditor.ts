import { create } from 'zustand'
import { isSameJson } from '../../../../shared/isSameJson.ts'
import type { Dashboard } from '../../../../shared/records/dashboard.ts'
import { defaultDashboard, sortedDashboard } from '../../../../shared/records/dashboardLayout.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'

interface Needs {
  save(dashboard: Dashboard): Promise<Dashboard>
  reset(): Promise<Dashboard>
  /** Hears of each dashboard that is stored. */
  onStored(dashboard: Dashboard): void
  /** Hears why a change isn't saved when the user has left the page. */
  onLost(failure: string): void
}

/** A panel is being moved or sized: nothing is saved before it is let go. */
export interface PanelHold {
  kind: 'move' | 'resize'
  instanceId: string
  by: 'keys' | 'pointer'
  /** What Escape brings back, and "Undo" later. */
  start: Dashboard
}

interface EditorState {
  isCustomizing: boolean
  /** What the user has made of the dashboard; null shows the stored one. */
  draft: Dashboard | null
  hold: PanelHold | null
  earlier: readonly Dashboard[]
  isSaving: boolean
  /** The user is done, and the last changes are still being saved. */
  isFinishing: boolean
  /** Why the last change isn't saved. */
  failure: string | null
  /** The last thing that happened, for a screen reader. */
  news: string
  /** The name of the panel that the last change removed. */
  removed: string | null
}

interface SaveRequest {
  kind: 'save' | 'reset'
  dashboard: Dashboard
}

export const isSameDashboard = (a: Dashboard, b: Dashboard) =>
  a === b || isSameJson(sortedDashboard(a), sortedDashboard(b))

/**
 * What the user does to the dashboard: each change shows at once and is saved behind it, one write at
 * a time, of which only the latest counts.
 */
export class DashboardEditor {
  readonly use = create<EditorState>()(() => ({
    isCustomizing: false,
    draft: null,
    hold: null,
    earlier: [],
    isSaving: false,
    isFinishing: false,
    failure: null,
    news: '',
    removed: null,
  }))
  #needs: Needs
  /** As it was last read or saved. */
  #stored: Dashboard | null = null
  #pending: SaveRequest | null = null
  #saving: Promise<void> = Promise.resolve()
  #isOpen = true

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The page shows it. */
  open() {
    this.#isOpen = true
  }

  /** The page is left: what was changed is still saved. */
  close() {
    this.#letGo()
    this.#isOpen = false
  }

  /** Hears what was read, which is shown while the user changes nothing. */
  follow(stored: Dashboard | null) {
    this.#stored = stored
  }

  /** The dashboard as the user sees it. */
  get present() {
    return this.use.getState().draft ?? this.#stored
  }

  customize() {
    this.use.setState({ isCustomizing: true, draft: this.present })
  }

  /** Ends with everything saved; without that, the user stays and sees why. */
  async finish() {
    this.#letGo()
    this.use.setState({ isFinishing: true })
    await this.#saving
    this.use.setState({ isFinishing: false })
    if (this.#pending || this.use.getState().failure) return
    this.use.setState({
      isCustomizing: false,
      draft: null,
      earlier: [],
      removed: null,
      news: 'Dashboard customization complete.',
    })
  }

  /** Makes one change, which can be undone. One that changes nothing isn't told or saved. */
  change(step: (dashboard: Dashboard) => Dashboard, news: string) {
    this.#letGo()
    const before = this.present
    if (!before) return false
    const next = step(before)
    if (isSameDashboard(next, before)) return false
    this.#commit({ kind: 'save', dashboard: next }, before, news)
    return true
  }

  remove(step: (dashboard: Dashboard) => Dashboard, name: string) {
    if (this.change(step, `${name} removed.`)) this.use.setState({ removed: name })
  }

  reset() {
    this.#letGo()
    const before = this.present
    const dashboard = defaultDashboard()
    if (!before || isSameDashboard(before, dashboard)) return
    this.#commit({ kind: 'reset', dashboard }, before, 'Dashboard reset.')
  }

  undo() {
    const { earlier, hold } = this.use.getState()
    // What is on its way is what the user wants to take back.
    if (hold) return this.cancelHold('Dashboard change undone.')
    const last = earlier.at(-1)
    if (!last) return
    this.use.setState({
      draft: last,
      earlier: earlier.slice(0, -1),
      removed: null,
      news: 'Dashboard change undone.',
    })
    this.#enqueue({ kind: 'save', dashboard: last })
  }

  dismissRemoved() {
    this.use.setState({ removed: null })
  }

  retry() {
    const dashboard = this.present
    if (this.#pending) this.#enqueue(this.#pending)
    else if (dashboard) this.#enqueue({ kind: 'save', dashboard })
  }

  tell(news: string) {
    this.use.setState({ news })
  }

  /** Takes a panel up. */
  hold(hold: Omit<PanelHold, 'start'>) {
    this.#letGo()
    const start = this.present
    if (start) this.use.setState({ hold: { ...hold, start } })
  }

  /** Shows where the panel would be. */
  showHeld(dashboard: Dashboard, news = '') {
    this.use.setState({ draft: dashboard, ...(news && { news }) })
  }

  /** Puts the panel down where it is. */
  release(changed: string, unchanged = '') {
    const { hold, draft } = this.use.getState()
    if (!hold || !draft) return
    this.use.setState({ hold: null })
    if (isSameDashboard(draft, hold.start))
      this.use.setState({ draft: hold.start, news: unchanged })
    else this.#commit({ kind: 'save', dashboard: draft }, hold.start, changed)
  }

  cancelHold(news: string) {
    const { hold } = this.use.getState()
    if (hold) this.use.setState({ draft: hold.start, hold: null, news })
  }

  /** Whatever comes next must not lose the steps that were taken so far. */
  #letGo() {
    const kind = this.use.getState().hold?.kind
    if (kind) this.release(kind === 'move' ? 'Panel moved.' : 'Panel resized.')
  }

  #commit(request: SaveRequest, before: Dashboard, news: string) {
    const { earlier } = this.use.getState()
    this.use.setState({
      draft: request.dashboard,
      earlier: [...earlier, before],
      removed: null,
      news,
    })
    this.#enqueue(request)
  }

  #enqueue(request: SaveRequest) {
    this.#pending = request
    this.use.setState({ failure: null })
    if (!this.use.getState().isSaving) this.#saving = this.#save()
  }

  async #save() {
    this.use.setState({ isSaving: true })
    while (this.#pending) {
      const request: SaveRequest = this.#pending
      this.#pending = null
      try {
        const { save, reset } = this.#needs
        const stored = await (request.kind === 'reset' ? reset() : save(request.dashboard))
        if (!this.#pending) this.#take(stored, request.dashboard)
      } catch (error) {
        // A newer change brings the older ones with it.
        if (this.#pending) continue
        this.#pending = request
        const failure = describeBridgeError(error, 'Dashboard changes were not saved.')
        this.use.setState({ failure, news: failure })
        if (!this.#isOpen) this.#needs.onLost(failure)
        break
      }
    }
    this.use.setState({ isSaving: false })
  }

  #take(stored: Dashboard, sent: Dashboard) {
    this.#stored = stored
    this.#needs.onStored(stored)
    const { draft, isCustomizing } = this.use.getState()
    // An answer that comes late must not put back what the user has moved meanwhile.
    if (draft === sent) this.use.setState({ draft: isCustomizing ? stored : null })
  }
}
