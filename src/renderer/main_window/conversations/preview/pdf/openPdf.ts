import { GlobalWorkerOptions, getDocument, PDFDataRangeTransport, VerbosityLevel } from 'pdfjs-dist'
import workerUrl from 'pdfjs-dist/build/pdf.worker.min.mjs?url'

GlobalWorkerOptions.workerSrc = workerUrl

/** As much of the file as is asked for at once. */
const pieceSize = 256 * 1024
/** The package's own files for pictures and for the writing of many languages. */
const partsUrl = new URL('/pdfjs/', location.href).href

/**
 * Opens a document of which only those parts are read that its pages need: a long scan would
 * otherwise lie in the memory whole, and more than once.
 * @param onLost Learns why the file can't be read any further.
 */
export async function openPdf(url: string, signal: AbortSignal, onLost: (error: unknown) => void) {
  const first = await readPiece(url, 0, pieceSize, signal)
  const file = new PDFDataRangeTransport(first.total, first.bytes)
  file.requestDataRange = async (begin, end) => {
    try {
      file.onDataRange(begin, await readRange(url, begin, end, signal))
    } catch (error) {
      if (!signal.aborted) onLost(error)
    }
  }
  signal.throwIfAborted()
  const loading = getDocument({
    range: file,
    rangeChunkSize: pieceSize,
    disableAutoFetch: true,
    disableStream: true,
    wasmUrl: `${partsUrl}wasm/`,
    cMapUrl: `${partsUrl}cmaps/`,
    standardFontDataUrl: `${partsUrl}standard_fonts/`,
    verbosity: VerbosityLevel.ERRORS,
  })
  signal.addEventListener('abort', () => loading.destroy())
  return loading.promise
}

/** The application may answer with less than was asked for. */
async function readRange(url: string, begin: number, end: number, signal: AbortSignal) {
  const range = new Uint8Array(end - begin)
  for (let read = 0; read < range.length; ) {
    const { bytes } = await readPiece(url, begin + read, end, signal)
    range.set(bytes, read)
    read += bytes.length
  }
  return range
}

async function readPiece(url: string, begin: number, end: number, signal: AbortSignal) {
  const headers = { Range: `bytes=${begin}-${end - 1}` }
  const answer = await fetch(url, { headers, signal })
  // Otherwise the application says what became of the file.
  if (answer.status !== 206) throw new Error(await answer.text())
  const total = Number(answer.headers.get('Content-Range')?.split('/')[1])
  const bytes = new Uint8Array(await answer.arrayBuffer())
  if (bytes.length === 0) throw new Error('The file ends too early.')
  return { bytes, total }
}
