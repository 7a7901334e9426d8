import { RoutineHandlerRegistry } from '../../routines/handlers/RoutineHandlerRegistry.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { DiagnosticEvent } from '../../shared/records/diagnosticEvents.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { Ends } from '../Ends.ts'
import type { WorkspaceServices } from './WorkspaceServices.ts'

interface Given {
  folder: string
  /** The workspace was made a moment ago. */
  created: boolean
  /** Takes over what the user answered while there was no workspace. */
  takesDraft?: boolean
  application: ApplicationServices
}

type OpenSubsystem<Name extends keyof WorkspaceServices> = (
  opening: WorkspaceOpening,
) => Promise<WorkspaceServices[Name]>

/**
 * One opening of a workspace: it holds the services of that workspace, from the first step until
 * the next opening or the quit has ended them all.
 */
export class WorkspaceOpening {
  readonly folder: string
  readonly created: boolean
  readonly takesDraft: boolean
  readonly application: ApplicationServices
  /** Each is missing until it is made, and for good when it could not be opened. */
  readonly services: Partial<WorkspaceServices> = {}
  /** Each subsystem brings the work of its routines while it opens; the routines open last. */
  readonly routineWork = new RoutineHandlerRegistry()
  #stop = new AbortController()
  #ends = new Ends()
  #step: Promise<unknown> = Promise.resolve()
  #end: Promise<void> | null = null

  constructor({ folder, created, takesDraft = false, application }: Given) {
    this.folder = folder
    this.created = created
    this.takesDraft = takesDraft
    this.application = application
  }

  /** Aborted as soon as this is no longer the open workspace. */
  get signal() {
    return this.#stop.signal
  }

  get manifest() {
    return this.require('memory').manifest
  }

  /** For services that need another one, which may have failed to open. */
  require<Name extends keyof WorkspaceServices>(name: Name): WorkspaceServices[Name] {
    const service = this.services[name]
    if (service) return service
    const message = 'This part of the workspace is not ready. Open the workspace again to use it.'
    throw new ProductError('runtime-unavailable', message)
  }

  /** To be called where a service is made. The next opening waits for it, and so does the quit. */
  onEnd(end: () => unknown) {
    this.#ends.add(end)
  }

  /**
   * Opens one subsystem. Its failure is recorded as the given event, and the workspace opens without
   * it; only what no workspace can do without has no such event.
   */
  async add<Name extends keyof WorkspaceServices>(
    name: Name,
    open: OpenSubsystem<Name>,
    failure?: DiagnosticEvent,
  ) {
    this.signal.throwIfAborted()
    const step = this.#open(name, open, failure)
    this.#step = step.catch(() => {})
    await step
  }

  async #open<Name extends keyof WorkspaceServices>(
    name: Name,
    open: OpenSubsystem<Name>,
    failure?: DiagnosticEvent,
  ) {
    const made = this.#ends.count
    try {
      this.services[name] = await open(this)
    } catch (error) {
      this.signal.throwIfAborted()
      if (!failure) throw error
      diagnostics.capture(failure, error)
      await this.#ends.runDownTo(made)
    }
  }

  /** Never fails; every caller gets the same run. */
  end() {
    this.#stop.abort(new ProductError('cancelled', 'This workspace has closed.'))
    if (!this.#end) {
      // What the step under way still makes has to be closed as well.
      this.#ends.add(() => this.#step)
      this.#end = this.#ends.run()
    }
    return this.#end
  }
}
