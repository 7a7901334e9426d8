/*
 * Turns the current report and its findings into JSON or Markdown, to be previewed or written to a
 * file. Both ways use the same rendering, which gathers the findings page by page from the worker,
 * so a preview shows the beginning of what a file would hold.
 */
import { ProductError } from '../shared/errors/ProductError.ts'
import { writeFileAtomically } from '../shared/node/storage/writeFileAtomically.ts'
import type { HealthFinding, HealthReport } from '../shared/records/memoryHealth.ts'
import { noteActivity } from './noteActivity.ts'
import type { MemoryHealthWorkerClient } from './worker/MemoryHealthWorkerClient.ts'

type HealthExportFormat = 'json' | 'markdown'

/**
 * Counted in UTF-16 units, unlike totalBytes: a text of 16,000 'é' has 32,000 bytes and is still
 * not truncated.
 */
const longestPreview = 16_000

/** The current report as a text to give away: what was found, and no more of any memory. */
export class HealthExports {
  #worker: MemoryHealthWorkerClient

  constructor(worker: MemoryHealthWorkerClient) {
    this.#worker = worker
  }

  async preview(format: HealthExportFormat) {
    // The whole text is made even for a preview, since the total size depends on it.
    const { text } = await this.#render(format)
    return {
      content: text.slice(0, longestPreview),
      totalBytes: Buffer.byteLength(text),
      truncated: text.length > longestPreview,
    }
  }

  async write(format: HealthExportFormat, path: string) {
    const { text, report } = await this.#render(format)
    // The activity is noted only after the file is written, so a failed write leaves no record of
    // an export.
    await writeFileAtomically(path, text)
    await noteActivity(this.#worker, {
      type: 'export',
      outcome: 'completed',
      title: 'Redacted Memory Health report exported',
      detail: `A complete redacted ${format} report was written to a user-selected destination.`,
      runId: report.runId,
    })
  }

  async #render(format: HealthExportFormat) {
    const report = await this.#worker.current()
    if (!report) throw new ProductError('not-found', 'Run Memory Health before exporting')
    const findings: HealthFinding[] = []
    let cursor: string | null = null
    // The first query has a null cursor, and the loop runs until no next one is given. In full
    // pages of 100, 250 findings take three queries.
    do {
      const page = await this.#worker.query({ cursor, limit: 100 })
      findings.push(...page.items)
      cursor = page.nextCursor
    } while (cursor)
    const text =
      format === 'json'
        ? `${JSON.stringify({ report, findings }, null, 2)}\n`
        : renderMarkdown(report, findings)
    return { text, report }
  }
}

/**
 * The keys are the evidence classes, and their order is the order of the sections. A class without
 * a heading here would be absent from the Markdown.
 */
const headings = { certain: 'Certain', candidate: 'Candidate', coverage: 'Coverage' }

function renderMarkdown(report: HealthReport, findings: HealthFinding[]) {
  const lines = [
    '# Memory Health export',
    '',
    `- Run: ${report.runId}`,
    `- Completed: ${report.completedAt ?? 'Incomplete'}`,
    `- Rule set: ${report.ruleSetVersion}`,
    '',
  ]
  for (const [evidenceClass, heading] of Object.entries(headings)) {
    const found = findings.filter((finding) => finding.evidenceClass === evidenceClass)
    // An empty class keeps its section with a placeholder, so the reader sees that nothing was
    // found.
    const entries = found.length ? found.flatMap(findingLines) : ['_No findings._']
    lines.push(`## ${heading}`, '', ...entries, '')
  }
  return `${lines.join('\n')}\n`
}

/**
 * Gives several lines for one finding, hence the flatMap above. The two leading spaces nest the
 * details under the title.
 */
function findingLines({ title, delta, impact, ruleId, subjects, evidence }: HealthFinding) {
  return [
    `- **${title}** (${delta}, ${impact})`,
    `  - Rule: ${ruleId}`,
    `  - Paths: ${subjects.map(({ path }) => path).join(', ')}`,
    `  - Evidence: ${evidence.map(({ excerpt }) => excerpt).join('; ')}`,
  ]
}
