/*
 * Follows a page of found posts through the schema and into a scan, with one unusable address and
 * two addresses of the same post.
 */
import { expect, test } from 'vitest'
import {
  newContentPulseAccount,
  type PulseScan,
  pulsePostSchema,
} from '../../shared/records/contentPulse.ts'
import { foundEntries } from '../browser/foundEntries.ts'
import { takeUpPost } from './takeUpPost.ts'

const host = 'https://www.linkedin.com'
const activity = `${host}/feed/update/urn:li:activity:7/`

test('a page of posts is taken up whatever one of them is like, and each post once', () => {
  const account = { profileUrl: `${host}/in/anna/`, name: 'Anna' }
  const review = newContentPulseAccount(account)
  const scan: PulseScan = {
    id: 'scan',
    from: '2030-05-01',
    through: '2030-05-31',
    startedAt: '2030-05-31T08:00:00Z',
    cursor: null,
    complete: false,
    pending: [],
    discovered: [],
    followersRead: false,
  }
  // An address of this form is turned down by the schema and must not cost the page its other
  // posts.
  const unknown = `${host}/feed/update/urn:li:share:8/`
  const page = [activity, unknown, `${host}/posts/anna_oak-activity-7-xyz?utm=a`].map((url) => ({
    id: 'seen',
    url,
    publishedDate: '2030-05-02',
    publishedAt: null,
    topic: 'Oak',
    context: '',
  }))
  // Two of the three entries are usable, both for activity 7.
  const { usable, unusable } = foundEntries(pulsePostSchema, 5).parse(page)
  expect(unusable).toEqual([unknown])
  for (const post of usable) takeUpPost(review, scan, post)
  // Weeks later the same post is only "2w" old.
  takeUpPost(review, scan, { ...usable[0]!, publishedDate: '2030-05-06' })
  // The first date seen must outlast the later, rougher one.
  const publishedDate = '2030-05-02'
  expect(review.posts).toMatchObject([{ id: 'urn:li:activity:7', url: activity, publishedDate }])
  // Taken up three times in all, the post still waits only once.
  expect(scan.pending).toEqual(['urn:li:activity:7'])
})
