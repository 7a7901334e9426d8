import { type Context, createContext, runInContext } from 'node:vm'

const declaration = /(^|[;\n])\s*(?:const|let|var)\s+(\w+)\s*=/g

/** Runs scripts one after another, which may await and know what earlier ones have declared. */
export class ScriptRunner {
  #context: Context

  constructor(globals: object) {
    this.#context = createContext({ ...globals })
  }

  run(code: string): Promise<void> {
    const lasting = code.replace(declaration, '$1 globalThis.$2 =')
    return runInContext(`(async () => {${lasting}\n})()`, this.#context)
  }
}
