import { readFile } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Answer } from './answerRequests.ts'
import { pageOrigin } from './browserSwitches.ts'
import { mediaTypeOf } from './mediaTypes.ts'

/** What a page shows, served under an origin that exists only inside the browser. */
export interface PageSource {
  /** The address at which the page finds a file; the file answers unknown documents from now on. */
  start(file: string): string
  answer(url: string, isDocument: boolean): Promise<Answer>
  /** The `file:` address of a document of the page's origin; other addresses stay as they are. */
  addressOf(url: string): string
}

export class PageFiles implements PageSource {
  #folder: string
  #startPage = 'index.html'
  #documents = new Map<string, string>()

  constructor(folder: string) {
    this.#folder = resolve(folder)
  }

  start(file: string) {
    this.#startPage = relative(this.#folder, resolve(this.#folder, file))
    const path = this.#startPage.split(sep).map(encodeURIComponent).join('/')
    return `${pageOrigin}/${path}`
  }

  async answer(url: string, isDocument: boolean): Promise<Answer> {
    const { pathname } = new URL(url)
    let file = this.#fileAt(pathname)
    let body = file && (await readFile(file).catch(() => null))
    if (isDocument) {
      // The page's routes look like files; after a reload each of them is the start page.
      if (!body) file = join(this.#folder, this.#startPage)
      body ??= await readFile(file!)
      this.#documents.set(pathname, file!)
    }
    if (!file || !body) return { status: 404, headers: {}, body: null }
    return { status: 200, headers: { 'Content-Type': mediaTypeOf(file) }, body }
  }

  addressOf(url: string) {
    if (!url.startsWith(`${pageOrigin}/`)) return url
    const { pathname, search, hash } = new URL(url)
    const file = this.#documents.get(pathname) ?? join(this.#folder, this.#startPage)
    return `${pathToFileURL(file)}${search}${hash}`
  }

  #fileAt(pathname: string) {
    let path: string
    try {
      path = decodeURIComponent(pathname)
    } catch {
      return null
    }
    const file = join(this.#folder, path)
    return file.startsWith(this.#folder + sep) && !path.includes('\0') ? file : null
  }
}

/** A page with nothing but a title, for what the layer draws itself. */
export const blankPage: PageSource = {
  start: (title) => `${pageOrigin}/?${encodeURIComponent(title)}`,
  async answer(url) {
    const title = decodeURIComponent(new URL(url).search.slice(1)).replace(/[&<]/g, '')
    const scheme = '<meta name="color-scheme" content="light dark">'
    const body = Buffer.from(`<!doctype html>${scheme}<title>${title}</title>`)
    return { status: 200, headers: { 'Content-Type': 'text/html; charset=utf-8' }, body }
  },
  addressOf: (url) => url,
}
