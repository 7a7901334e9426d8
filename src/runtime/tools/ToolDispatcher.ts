import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ToolCallContext } from '../RuntimePorts.ts'

/** A service whose tools the model may call. */
export interface ToolOwner {
  names: readonly string[]
  /**
   * Gets what the model passed, which the owner has to check. Answers what the model is to read, or
   * `{ result, actionReceipt?, artifacts? }` where others are to learn more than the model.
   */
  execute(name: string, input: Record<string, unknown>, context: ToolCallContext): Promise<unknown>
}

/** Knows whose each tool is. Owners come when their workspace opens, and go with it. */
export class ToolDispatcher {
  #owners = new Map<string, ToolOwner>()

  /** Gives back what takes the tools out again. */
  add(owner: ToolOwner) {
    const taken = owner.names.find((name) => this.#owners.has(name))
    if (taken) throw new Error(`The tool ${taken} has an owner already.`)
    for (const name of owner.names) this.#owners.set(name, owner)
    return () => {
      for (const name of owner.names) this.#owners.delete(name)
    }
  }

  names() {
    return [...this.#owners.keys()]
  }

  async execute(name: string, input: Record<string, unknown>, context: ToolCallContext) {
    const owner = this.#owners.get(name)
    if (owner) return owner.execute(name, input, context)
    throw new ProductError('unsupported', 'This tool is not available.')
  }
}
