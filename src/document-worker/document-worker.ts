import { limitMemory } from '../platform/service/limitMemory.ts'
import { serveRequests } from '../platform/service/serveRequests.ts'
import { documentProtocol } from '../shared/documents/documentProtocol.ts'
import { convertMailHtml } from '../shared/node/mail/convertMailHtml.ts'
import { renderPdf } from './pdf/renderPdf.ts'
import { splitPdfForVision } from './pdf/splitPdfForVision.ts'
import { readDocumentText } from './readDocumentText.ts'

// The process that reads documents from anywhere. A damaged one can end it, and nothing else.

limitMemory(1_500_000_000)
serveRequests('documents', {
  protocol: documentProtocol,
  handlers: {
    convertMail: convertMailHtml,
    readText: readDocumentText,
    renderPdf,
    splitPdf: splitPdfForVision,
  },
})
