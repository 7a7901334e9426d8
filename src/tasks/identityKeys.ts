import type { ObligationCounterparty } from '../shared/records/tasks.ts'

/** Texts that differ only in letter case, signs and white space become the same. */
export function normalizeMatchText(text: string) {
  return text
    .normalize('NFKC')
    .toLocaleLowerCase('en-US')
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()
}

export function emailIdentityKey(address: string) {
  return `email:${address.trim().toLocaleLowerCase('en-US')}`
}

export function nameIdentityKey(name: string) {
  return `name:${normalizeMatchText(name)}`
}

/** The person with keys by which others find the same person: first the name's, ten at most. */
export function normalizeCounterparty(counterparty: ObligationCounterparty | null) {
  if (!counterparty) return null
  const keys = [nameIdentityKey(counterparty.displayName)]
  for (const key of counterparty.identityKeys) keys.push(normalizeKey(key))
  const usable = keys.filter((key) => !/^\w+:$/.test(key) && key.length <= 320)
  return { ...counterparty, identityKeys: [...new Set(usable)].slice(0, 10) }
}

function normalizeKey(key: string) {
  const [, kind, value] = /^\s*(email|name):(.*)$/is.exec(key) ?? []
  if (kind)
    return kind.toLowerCase() === 'email' ? emailIdentityKey(value!) : nameIdentityKey(value!)
  return key.includes('@') ? emailIdentityKey(key) : nameIdentityKey(key)
}
