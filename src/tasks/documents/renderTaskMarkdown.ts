import { keepAddedLines } from '../../shared/memory/keepAddedLines.ts'
import type { Obligation } from '../../shared/records/tasks.ts'

/** The task as people read it in their notes. Nothing is ever read back from here. */
export function renderTaskMarkdown(task: Obligation) {
  const { text, due, scheduledFor, counterparty, project, reviewNotes, sources } = task
  const details = [
    due && `Due: ${due.date}`,
    scheduledFor && `Scheduled: ${scheduledFor}`,
    counterparty && `Counterparty: ${counterparty.displayName}`,
    project && `Project: ${project.label}`,
  ].filter(Boolean)
  const blocks = [`# ${text}`]
  if (details.length) blocks.push(details.join('\n'))
  if (reviewNotes?.length) blocks.push('## Review notes', ...reviewNotes)
  blocks.push('## Source')
  for (const { quote, label, occurredAt } of sources) {
    blocks.push(`> ${quote.replace(/\r\n|\r|\n/g, ' ')}`, `Source: ${label} · ${occurredAt}`)
  }
  return `${blocks.join('\n\n')}\n`
}

/** The changed task, and below it what the user has written into its note. */
export function renewTaskMarkdown(task: Obligation, old: Obligation, oldMarkdown: string) {
  const generated = new Set(renderTaskMarkdown(old).split('\n'))
  return keepAddedLines(renderTaskMarkdown(task), oldMarkdown, (line) => generated.has(line))
}
