/** All that `renderNowDocument` ever writes, whatever the documents were at the time. */
const generatedLine =
  /^(?:#+ (?:Now|Priorities|Active projects|Due follow-ups|Recent decisions|Recent changes|Health exceptions)|_None recorded\._|_No current exceptions\._|- \[\[.*\]\](?: — due .*)?|- \*\*.*\(\[\[.*\|Priorities\]\]\))$/

/**
 * The renewed text of a generated document, and below it what somebody has written into the old one:
 * whoever jots something down there must find it again. Without a rule of its own, it is Now.md.
 */
export function keepAddedLines(
  renewed: string,
  old: string,
  isGenerated = (line: string) => generatedLine.test(line),
) {
  const known = new Set(renewed.split('\n'))
  const isAdded = (line: string) => line && !known.has(line) && !isGenerated(line)
  const paragraphs = old
    .split(/\r?\n/)
    .map((line) => line.trimEnd())
    .join('\n')
    .split(/\n{2,}/)
    .map((text) => text.split('\n').filter(isAdded).join('\n'))
    .filter(Boolean)
  return paragraphs.length ? `${[renewed.trimEnd(), ...paragraphs].join('\n\n')}\n` : renewed
}
