const mailHosts = [
  'mail.google.com',
  'outlook.live.com',
  'outlook.office.com',
  'outlook.office365.com',
]

/** The link, when it leads to the user's mail on the web; a mail may hold any other. */
export function mailWebLink(text: unknown) {
  if (typeof text !== 'string' || !URL.canParse(text)) return null
  const { protocol, host, href } = new URL(text)
  return protocol === 'https:' && mailHosts.includes(host) ? href : null
}

export function gmailThreadLink(address: string, threadId: string) {
  const user = encodeURIComponent(address)
  return `https://mail.google.com/mail/u/?authuser=${user}#all/${encodeURIComponent(threadId)}`
}
