import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { largeBuffer } from '../../shared/node/largeBuffer.ts'
import { adaptPage } from '../page/adaptPage.ts'
import type { FromPage, ToPage } from '../page/connectToDesktop.ts'
import { exposeInPage } from '../page/exposeInPage.ts'
import type { FileQuestions, PageNotices, PageQuestions, PageTasks } from '../page/pageTasks.ts'
import { WindowGoneError } from '../WindowGoneError.ts'
import type { ProtocolSession } from './BrowserPipe.ts'
import type { OpenedPage } from './BrowserProcess.ts'
import { pageOrigin } from './browserSwitches.ts'

const worldName = 'desktop'

/** A longer text reaches the page sooner as a file that it loads. */
const longestCall = 200_000

type PageQuestion = Extract<FromPage, ['question', ...unknown[]]>

/** The layer's own world in one frame of the page. */
interface World {
  id: number
  isMainFrame: boolean
}

interface PageLinkNeeds {
  /** The layer's own script for every page. */
  pageScript: string
  answer(isMainFrame: boolean, id: number, channel: string, values: unknown[]): Promise<ToPage>
  notice<K extends keyof PageNotices>(name: K, value: PageNotices[K]): void
  allowMedia: PageQuestions['allowMedia']
  /** The scripts of a new document are in place. */
  connected(): void
}

/**
 * Speaks with the layer's and the bridge's scripts in the page. They run in a world of their own,
 * and only that world has the way to here.
 */
export class PageLink {
  #page: ProtocolSession
  #needs: PageLinkNeeds
  #worlds = new Map<number, World>()
  #main: World | undefined
  #performing = new Set<(error: Error) => void>()
  #lent = new Map<string, Buffer>()
  /** Answered only while a file dialog is open. */
  fileQuestions: FileQuestions | undefined

  constructor({ targetId, session }: OpenedPage, needs: PageLinkNeeds) {
    this.#page = session
    this.#needs = needs

    session.on('Runtime.executionContextCreated', ({ context }) => {
      // A page from elsewhere gets no answer, whatever it may find in its world.
      if (context.name !== worldName || context.origin !== pageOrigin) return
      // A page's main frame has the id of its target.
      const world = { id: context.id, isMainFrame: context.auxData?.frameId === targetId }
      this.#worlds.set(world.id, world)
      if (!world.isMainFrame) return
      this.#main = world
      needs.connected()
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.#worlds.delete(executionContextId)
      if (this.#main?.id === executionContextId) this.#main = undefined
    })
    session.on('Runtime.executionContextsCleared', () => this.disconnect())
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      const world = this.#worlds.get(executionContextId)
      if (world) this.#receive(world, JSON.parse(payload) as FromPage)
    })
  }

  /** Puts the scripts in place for every document that the page will load. */
  async install(bridge?: string) {
    const scripts = [this.#needs.pageScript, bridge]
      .filter((file) => file !== undefined)
      .map(readScript)
    // Frames of the page and pages from elsewhere have nothing to speak with, nor has a page that
    // was made of data: its origin is ours, but its text need not be.
    const isOwnPage = `window === window.top && location.href.startsWith('${pageOrigin}/')`
    const add = (script: string, world?: string) =>
      this.#page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `if (${isOwnPage}) {${script}\n}`,
        worldName: world,
      })
    await Promise.all([
      this.#page.send('Runtime.enable'),
      // Nobody reads the places of errors here, and for the first one V8 parses all code once more.
      this.#page.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
      this.#page.send('Runtime.addBinding', {
        name: 'sendToDesktop',
        executionContextName: worldName,
      }),
      // They run in this order.
      ...scripts.map((script) => add(script, worldName)),
      add(`(${exposeInPage})();(${adaptPage})()`),
    ])
  }

  get isConnected() {
    return this.#main !== undefined
  }

  disconnect() {
    this.#worlds.clear()
    this.#main = undefined
    // A dead page leaves its tasks without an answer.
    for (const fail of this.#performing) fail(new WindowGoneError())
    this.#performing.clear()
    this.#lent.clear()
  }

  /** Gives this data an address, which only the layer's half is told, for as long as that uses it. */
  async lend<T>(data: Buffer, use: (address: string) => Promise<T>) {
    const address = `${pageOrigin}/${randomUUID()}`
    this.#lent.set(address, data)
    try {
      return await use(address)
    } finally {
      this.#lent.delete(address)
    }
  }

  lentAt(address: string) {
    return this.#lent.get(address)
  }

  sendEvent(channel: string, payload: unknown) {
    if (!this.#main) throw new WindowGoneError()
    this.#deliver(this.#main, ['event', channel, payload])
  }

  /** Has the layer's half in the main frame do something, as if the user had just pressed there. */
  async perform<K extends keyof PageTasks>(
    task: K,
    ...[value]: Parameters<PageTasks[K]>
  ): Promise<Awaited<ReturnType<PageTasks[K]>>> {
    if (!this.#main) throw new WindowGoneError()
    const evaluated = this.#page
      .send('Runtime.evaluate', {
        expression: `performForDesktop(${JSON.stringify(task)}, ${JSON.stringify(value ?? null)})`,
        contextId: this.#main.id,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      })
      .catch(() => {
        throw new WindowGoneError()
      })
    let fail!: (error: Error) => void
    const gone = new Promise<never>((_, reject) => {
      fail = reject
    })
    this.#performing.add(fail)
    const { result, exceptionDetails } = await Promise.race([evaluated, gone]).finally(() =>
      this.#performing.delete(fail),
    )
    if (!exceptionDetails) return result.value
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  }

  async #receive(world: World, message: FromPage) {
    const [kind] = message
    if (kind === 'notice') {
      if (world.isMainFrame) this.#needs.notice(message[1], message[2] as never)
    } else if (kind === 'file') {
      this.#deliver(world, ['answer', message[1], await this.#pathOfFile(world, message[1])])
    } else if (kind === 'question') {
      this.#deliver(world, await this.#answerQuestion(message))
    } else {
      const [, id, channel, values] = message
      this.#deliver(world, await this.#needs.answer(world.isMainFrame, id, channel, values))
    }
  }

  async #answerQuestion([, id, question, value]: PageQuestion): Promise<ToPage> {
    const { allowMedia } = this.#needs
    const questions: Partial<PageQuestions> = { allowMedia, ...this.fileQuestions }
    try {
      return ['answer', id, await questions[question]?.(value as never)]
    } catch (error) {
      // The page's code can put senseless values into such a question, and may go while it waits.
      return ['failure', id, String(error)]
    }
  }

  async #pathOfFile(world: World, id: number) {
    try {
      const expression = `fileForDesktop(${id})`
      const { result } = await this.#page.send('Runtime.evaluate', {
        expression,
        contextId: world.id,
      })
      const { path } = await this.#page.send('DOM.getFileInfo', { objectId: result.objectId! })
      await this.#page.send('Runtime.releaseObject', { objectId: result.objectId! })
      return path
    } catch {
      return ''
    }
  }

  #deliver(world: World, message: ToPage) {
    const text = JSON.stringify(message)
    const give = (given: string) =>
      this.#page.send('Runtime.evaluate', {
        expression: `receiveFromDesktop(${given})`,
        contextId: world.id,
        awaitPromise: true,
        silent: true,
      })
    const given =
      text.length > longestCall
        ? this.lend(bytesOf(text), (address) => give(`() => fetch('${address}')`))
        : give(JSON.stringify(text))
    // The page has moved on, and nobody waits for the message any more.
    given.catch(() => {})
  }
}

function readScript(file: string) {
  const source = readFileSync(file, 'utf8')
  // The name shows in the stacks of the page's failures.
  return `${source}\n//# sourceURL=/${basename(file)}`
}

function bytesOf(text: string) {
  const bytes = largeBuffer(Buffer.byteLength(text))
  bytes.write(text)
  return bytes
}
