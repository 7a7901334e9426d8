/*
 * Checks which addresses an announcement's action accepts, using the first of the maker's hosts.
 */
import { expect, test } from 'vitest'
import { makerHosts } from '../makerHosts.ts'
import { announcementActionSchema } from './announcements.ts'

const [host] = makerHosts

// The whole host is compared, including a port other than the default, so a longer name or `:8443`
// no longer matches.
test.each([
  { url: `https://${host}/news?version=2#top`, accepted: true },
  { url: `http://${host}/news`, accepted: false },
  { url: `https://user@${host}/news`, accepted: false },
  { url: `https://${host}.evil.test/news`, accepted: false },
  { url: `https://${host}:8443/news`, accepted: false },
  { url: 'not an address', accepted: false },
])('an announcement may link to $url: $accepted', ({ url, accepted }) => {
  const result = announcementActionSchema.safeParse({ label: 'View details', url })
  expect(result.success).toBe(accepted)
})
