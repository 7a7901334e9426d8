import { createRequire } from 'node:module'
import { dirname } from 'node:path'
import { getDocument, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { ProductError } from '../../shared/errors/ProductError.ts'

/** The package reads fonts and the writing of East Asia from files of its own. */
const packageFolder = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))

/** Whoever opens a document ends it with `loadingTask.destroy()`. */
export async function openPdf(bytes: Uint8Array) {
  const loading = getDocument({
    // Not a Buffer, which the package refuses.
    data: new Uint8Array(bytes),
    useSystemFonts: false,
    cMapUrl: `${packageFolder}/cmaps/`,
    standardFontDataUrl: `${packageFolder}/standard_fonts/`,
    wasmUrl: `${packageFolder}/wasm/`,
    verbosity: VerbosityLevel.ERRORS,
  })
  try {
    return await loading.promise
  } catch (cause) {
    await loading.destroy()
    const reason = (cause instanceof Error && cause.message) || 'invalid PDF'
    if (/password/i.test(reason)) throw new ProductError('unsupported', 'The PDF is encrypted.')
    const message = `The PDF could not be read: ${reason}`
    throw new ProductError('validation-failed', message, {}, { cause })
  }
}
