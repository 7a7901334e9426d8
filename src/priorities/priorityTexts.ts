import type { PictureEvidence, WorkingPicture } from '../shared/records/workingPicture.ts'

const longestText = 24_000

/** The text of the Priorities note: for people, since nothing is ever read back from it. */
export function renderPriorities({
  responsibilities,
  priorities,
  summary,
}: Pick<WorkingPicture, 'responsibilities' | 'priorities' | 'summary'>) {
  return [
    '# Priorities',
    '',
    '## Responsibilities',
    responsibilities,
    '',
    '## Current priorities',
    ...priorities.flatMap(({ title, reason, nextAction }) => [
      `### ${title}`,
      reason,
      `Next action: ${nextAction}`,
      '',
    ]),
    '## Understanding',
    summary,
  ].join('\n')
}

/** What the user has written into the note: all lines that the saved record didn't bring there. */
export function ownLines(markdown: string, saved: WorkingPicture) {
  const produced = new Map<string, number>()
  for (const line of renderPriorities(saved).split('\n')) {
    const text = line.trimEnd()
    produced.set(text, (produced.get(text) ?? 0) + 1)
  }
  const own = markdown.split('\n').filter((line) => {
    const text = line.trimEnd()
    const left = produced.get(text) ?? 0
    if (!text || !left) return true
    produced.set(text, left - 1)
    return false
  })
  return own
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** All that the user has stated, as the model reads it. */
function sharedContextText({
  responsibilities,
  priorities,
}: Pick<WorkingPicture, 'responsibilities' | 'priorities'>) {
  const stated = priorities
    .filter(isUsers)
    .map(({ title, nextAction }) => `${title}\nNext action: ${nextAction}`)
  return joinParts([responsibilities, ...stated]).slice(0, longestText)
}

export function userEvidence(picture: WorkingPicture): PictureEvidence {
  const { noteId, revision } = picture
  return {
    id: noteId,
    sourceId: noteId,
    kind: 'user',
    revision,
    title: 'What you’ve shared',
    text: sharedContextText(picture),
  }
}

/** Kept, whatever is found. */
export function isUsers({ origin, pinned }: WorkingPicture['priorities'][number]) {
  return origin === 'user' || pinned
}

export function joinParts(parts: string[]) {
  return parts.filter(Boolean).join('\n\n')
}
