/** The link when it may be opened: others could leave the encrypted way, or sign somebody in. */
export function httpsUrlOrNull(value: unknown) {
  if (typeof value !== 'string' || !URL.canParse(value)) return null
  const url = new URL(value)
  return url.protocol === 'https:' && !url.username && !url.password ? url.href : null
}
