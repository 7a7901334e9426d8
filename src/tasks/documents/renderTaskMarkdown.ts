import { keepAddedLines } from '../../shared/memory/keepAddedLines.ts'
import type { Obligation } from '../../shared/records/tasks.ts'

/** The task as people read it in their notes. Nothing is ever read back from here. */
export function renderTaskMarkdown(task: Obligation) {
  const { text, due, scheduledFor, counterparty, project, reviewNotes, sources } = task
  const details = [
    due && `Due: ${due.date}`,
    scheduledFor && `Scheduled: ${scheduledFor}`,
    counterparty && `Counterparty: ${oneLine(counterparty.displayName)}`,
    project && `Project: ${oneLine(project.label)}`,
  ].filter(Boolean)
  const blocks = [`# ${text}`]
  if (details.length) blocks.push(details.join('\n'))
  if (reviewNotes?.length) blocks.push('## Review notes', ...reviewNotes)
  blocks.push('## Source')
  for (const { quote, label, occurredAt } of sources) {
    blocks.push(`> ${oneLine(quote)}`, `Source: ${oneLine(label)} · ${occurredAt}`)
  }
  return `${blocks.join('\n\n')}\n`
}

/** What others have written must not begin a section of its own. */
function oneLine(text: string) {
  return text.replace(/\r\n|\r|\n/g, ' ')
}

/** The changed task, and below it what the user has written into its note. */
export function renewTaskMarkdown(task: Obligation, old: Obligation, oldMarkdown: string) {
  const renewed = renderTaskMarkdown(task)
  const lines = `${renderTaskMarkdown(old)}\n${renewed}`.split(/\r?\n/)
  const generated = new Set(lines.map((line) => line.trimEnd()))
  return keepAddedLines(renewed, oldMarkdown, (line) => generated.has(line))
}
