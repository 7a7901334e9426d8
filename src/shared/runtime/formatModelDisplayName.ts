/**
 * Reads family and version out of a model id and works them into the display name. If the name
 * already mentions the model, that mention is rewritten in place; otherwise the model is appended
 * after a dot. An id that matches no pattern leaves the trimmed name as it is.
 */
const claudeVersion = String.raw`\d+(?:[.-]\d{1,2})?`
/**
 * The minor version has at most two digits, so in 'claude-sonnet-4-20250514' the date is not taken
 * for one and the version is 4.
 */
const claudeFamilyFirst = new RegExp(
  String.raw`^claude-([a-z]+)-(${claudeVersion})(?:-\d{8}|-latest)?(?:\[1m\])?$`,
  'i',
)
const claudeVersionFirst = new RegExp(
  String.raw`^claude-(${claudeVersion})-([a-z]+)(?:-\d{8}|-latest)?$`,
  'i',
)
const gptVersion = String.raw`\d+(?:\.\d+)?[a-z]?`
/**
 * Each word of the suffix starts with a letter, which keeps a closing date out of it.
 */
const gptModel = new RegExp(
  String.raw`^gpt-(${gptVersion})((?:-[a-z][a-z0-9]*)*)(?:-\d{4}-\d{2}-\d{2})?$`,
  'i',
)

/**
 * The provider's name for a model, with its exact version: providers also name an alias, which
 * stands for another model next month.
 */
export function formatModelDisplayName(
  providerId: string,
  displayName: string,
  modelId: string,
  resolvedId?: string | null,
) {
  const name = displayName.trim()
  const id = (resolvedId ?? modelId).trim()
  return providerId === 'anthropic' ? withClaudeVersion(name, id) : withGptVersion(name, id)
}

function withClaudeVersion(name: string, id: string) {
  const familyFirst = claudeFamilyFirst.exec(id)
  const versionFirst = claudeVersionFirst.exec(id)
  const family = familyFirst?.[1] ?? versionFirst?.[2]
  const version = (familyFirst?.[2] ?? versionFirst?.[1])?.replace('-', '.')
  if (!family || !version) return name

  // In 'sonnet 1M' the 1 is no version, as no word boundary follows it; the result is 'sonnet 4
  // 1M'.
  const mention = new RegExp(String.raw`\b(${family})\b(?:[\s-]+${claudeVersion}\b)?`, 'i')
  return mention.test(name)
    ? name.replace(mention, (_, familyAsWritten) => `${familyAsWritten} ${version}`)
    : `${name} · ${capitalised(family)} ${version}`
}

function withGptVersion(name: string, id: string) {
  const [, version, suffix = ''] = gptModel.exec(id) ?? []
  if (!version) return name

  const words = suffix.split('-').filter(Boolean)
  const canonicalName = [`GPT-${version}`, ...words.map(capitalised)].join(' ')
  const mention = gptMention(words)
  return mention.test(name) ? name.replace(mention, canonicalName) : `${name} · ${canonicalName}`
}

/** GPT with or without its version and words, or only the last of the words. */
function gptMention(words: string[]) {
  // For codex and mini the tails are 'codex mini' and 'mini', the longest first.
  const tails = words.map((_, first) => words.slice(first).join(String.raw`[\s-]+`)).join('|')
  const gpt = String.raw`gpt(?:[\s-]?${gptVersion})?`
  // Without words, an empty alternative would match in nearly any name, hence the second pattern.
  return new RegExp(
    tails ? String.raw`\b(?:${gpt}(?:[\s-]+(?:${tails}))?|${tails})\b` : String.raw`\b${gpt}\b`,
    'i',
  )
}

function capitalised(word: string) {
  return word.charAt(0).toUpperCase() + word.slice(1)
}
