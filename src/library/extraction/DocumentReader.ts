import { rm, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import * as z from 'zod'
import type { DesktopServices } from '../../platform/Desktop.ts'
import { ProcessClient } from '../../processes/ProcessClient.ts'
import { ProcessError } from '../../processes/ProcessError.ts'
import { documentProtocol } from '../../shared/documents/documentProtocol.ts'
import type { DocumentFormat } from '../../shared/documents/officeFormats.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'

interface TextRequest {
  path: string
  format: DocumentFormat
  maximumCharacters: number
  /** Nobody has asked for it just now, so what ended the process twice is left alone. */
  unattended?: boolean
}

const mostEndings = 2
const mostRemembered = 1000

/** How often each document has ended the process that read it. */
const endingsSchema = z.array(z.object({ document: z.string(), count: z.int() }))

/**
 * Reads documents in a process of their own, since a damaged one can take all memory or never end. One
 * at a time, so that it is known which of them has ended the process.
 */
export class DocumentReader {
  #client: ProcessClient<typeof documentProtocol>
  #endings: RecordFile<typeof endingsSchema>
  #queue = new KeyedSerialQueue()

  /** The file holds which documents have ended the process. */
  constructor(services: DesktopServices, file: string, timeLimitMs = 120_000) {
    const setAside = () => rm(file)
    this.#endings = new RecordFile(file, endingsSchema, { setAside })
    this.#client = new ProcessClient(services, {
      program: 'document-worker.js',
      title: 'Tavrin Documents',
      origin: 'documents',
      label: 'Document reader',
      protocol: documentProtocol,
      timeLimitMs,
      endWhenLate: true,
      maximumCrashes: Number.POSITIVE_INFINITY,
      idleMs: () => 60_000,
    })
  }

  readText({ unattended = false, ...request }: TextRequest) {
    return this.#inTurn(async () => {
      const document = await identify(request.path)
      const endings = (await this.#endings.read()) ?? []
      const count = endings.find((ending) => ending.document === document)?.count ?? 0
      if (unattended && count >= mostEndings) throw unreadable(request.path)
      try {
        return await this.#client.request('readText', request)
      } catch (failure) {
        if (!hasEndedReader(failure)) throw failure
        const others = endings.filter((ending) => ending.document !== document)
        await this.#endings.write(
          [{ document, count: count + 1 }, ...others].slice(0, mostRemembered),
        )
        throw unreadable(request.path, failure)
      }
    })
  }

  /** Each page as a PNG picture, null for one that is damaged. */
  renderPdf(name: string, pdf: Uint8Array, limits: { maximumPages: number; maximumBytes: number }) {
    return this.#inTurn(() =>
      this.#client.request('renderPdf', { pdf, ...limits }).catch(explainEnding(name)),
    )
  }

  /** Writes the pages of a PDF into files of a few pages each. */
  splitPdf(request: z.input<typeof documentProtocol.splitPdf.request>) {
    return this.#inTurn(() =>
      this.#client.request('splitPdf', request).catch(explainEnding(request.path)),
    )
  }

  /** A mail's HTML as plain text, and as Markdown to show it. */
  convertMail(html: string) {
    return this.#inTurn(() =>
      this.#client.request('convertMail', html).catch(explainEnding('The mail')),
    )
  }

  dispose() {
    return this.#client.dispose()
  }

  #inTurn<T>(work: () => Promise<T>) {
    return this.#queue.run('', work)
  }
}

/** A document that has changed since gets another chance. */
async function identify(path: string) {
  const { size, mtimeMs } = await stat(path)
  return sha256Hex(JSON.stringify([path, size, mtimeMs]))
}

function hasEndedReader(failure: unknown) {
  return failure instanceof ProcessError && ['crashed', 'timed-out'].includes(failure.problem)
}

function explainEnding(name: string) {
  return (failure: unknown) => {
    throw hasEndedReader(failure) ? unreadable(name, failure) : failure
  }
}

function unreadable(path: string, cause?: unknown) {
  const message = `${basename(path)} could not be read. It may be damaged, or too large.`
  return new ProductError('validation-failed', message, {}, { cause })
}
