/** With "{target}" for what the tool works on; the second text stands when that is not known. */
const texts: Record<string, string | [withTarget: string, without: string]> = {
  'memory search': ['Searching memory for “{target}”…', 'Searching memory…'],
  'memory read': ['Reading {target}…', 'Reading memory…'],
  'memory related': ['Following links from {target}…', 'Following memory links…'],
  'memory create': ['Creating {target}…', 'Creating memory…'],
  'memory patch': ['Updating {target}…', 'Updating memory…'],
  'memory append': ['Adding to {target}…', 'Adding to memory…'],
  'memory verify': 'Verifying memory…',
  'memory link': 'Linking memories…',
  'memory move': 'Moving memory…',
  'memory trash': 'Moving memory to trash…',
  'memory restore': 'Restoring memory…',
  'memory undo': 'Undoing memory change…',
  'memory validate': 'Checking memory…',
  'obligation promote from memory': [
    'Importing tasks from {target}…',
    'Importing tasks from memory…',
  ],
  'obligation prepare memory promotion': [
    'Preparing tasks from {target}…',
    'Preparing task proposal…',
  ],
  'obligation retry memory promotion': 'Retrying task proposal…',
  'obligation accept memory promotion': 'Adding approved tasks…',
}

/** For the tools of connectors and programs, by what their names hold. The first that fits counts. */
const textsByVerb: [RegExp, string][] = [
  [/send|reply/, 'Sending message…'],
  [/calendar|event|meeting/, 'Updating calendar…'],
  [/search/, 'Searching connected services…'],
  [/read|fetch|get/, 'Reading connected sources…'],
]

/** What a tool does now. */
export function toolProgressText(toolName: string, targetLabel?: string) {
  const name = toolName
    .replace(/^mcp__tav__/, '')
    .replaceAll('_', ' ')
    .toLowerCase()
  const text = Object.hasOwn(texts, name) ? texts[name]! : undefined
  if (!text) return textsByVerb.find(([verb]) => verb.test(name))?.[1] ?? 'Working…'
  if (typeof text === 'string') return text
  const target = shortTargetLabel(targetLabel ?? '')
  // A shortened target already ends in an ellipsis.
  return target ? text[0].replace('{target}', () => target).replace('……', '…') : text[1]
}

/** What an authorized action does now. */
export function actionProgressText(capability: string) {
  const name = capability.toLowerCase()
  // Nothing is sent or changed by them, and nobody should fear that it was.
  if (name.endsWith('.search')) return 'Searching connected services…'
  if (name.endsWith('.read')) return 'Reading connected sources…'
  if (name.startsWith('email.draft.')) return 'Completing authorized action…'
  if (/email|message|reply|send/.test(name)) return 'Sending message…'
  if (/calendar|meeting|event/.test(name)) return 'Updating calendar…'
  return 'Completing authorized action…'
}

/** The end of a path, and at most 56 characters of anything. */
function shortTargetLabel(text: string) {
  const whole = text.replaceAll('\\', '/').replace(/\s+/g, ' ').trim()
  const parts = whole.split('/').filter(Boolean)
  const short = parts.length > 2 ? parts.slice(-2).join('/') : whole
  return short.length > 56 ? `${short.slice(0, 53)}…` : short
}
