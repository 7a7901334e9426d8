/** The run of characters that opens a fenced code block on this line. */
export function openingFence(line: string) {
  return /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1]
}

/** Whether this line closes the block that the run opened. */
export function closesFence(line: string, fence: string) {
  const run = /^ {0,3}(`{3,}|~{3,})[ \t\r\n]*$/.exec(line)?.[1]
  return run?.startsWith(fence) ?? false
}

export function isIndentedCode(line: string) {
  return line.startsWith('    ') || line.startsWith('\t')
}

/** Where the run of backticks at this place ends, and where the code span that it opens ends. */
export function inlineCode(line: string, start: number) {
  const runEnd = endOfRun(line, start)
  let next = line.indexOf('`', runEnd)
  while (next !== -1) {
    const end = endOfRun(line, next)
    if (end - next === runEnd - start) return { runEnd, spanEnd: end }
    next = line.indexOf('`', end)
  }
  return { runEnd }
}

function endOfRun(line: string, start: number) {
  let end = start
  while (line[end] === '`') end += 1
  return end
}
