/*
 * Tests the memoized look-up with fake resolvers: first which answers are kept, then how many
 * look-ups run at once and what a stop does to those that wait.
 */
import { expect, test, vi } from 'vitest'
import { memoizeEvidenceResolver } from './memoizeEvidenceResolver.ts'

test('evidence is looked up once, and again only when it was not found', async () => {
  const resolve = vi.fn(async (id: string): Promise<string | null> => `text of ${id}`)
  const find = memoizeEvidenceResolver({ resolve }, new AbortController().signal)
  expect(await Promise.all([find('a'), find('a')])).toEqual(['text of a', 'text of a'])
  expect(resolve).toHaveBeenCalledOnce()

  // Neither a failure nor a null is kept, so both lead to another look-up of 'b'.
  resolve.mockRejectedValueOnce(new Error('Busy')).mockResolvedValueOnce(null)
  await expect(find('b')).rejects.toThrow('Busy')
  expect([await find('b'), await find('b'), await find('b')]).toEqual([
    null,
    'text of b',
    'text of b',
  ])
  // One call for 'a' and three for 'b': rejected, null, found. The last `find('b')` is answered
  // from what was kept.
  expect(resolve).toHaveBeenCalledTimes(4)
})

test('four look-ups at a time, in order, and none after a stop', async () => {
  const asked: number[] = []
  const answers: (() => void)[] = []
  const stop = new AbortController()
  const resolve = (id: number) => {
    asked.push(id)
    return new Promise<number>((answer) => answers.push(() => answer(id)))
  }
  const find = memoizeEvidenceResolver({ resolve }, stop.signal)
  const found = [1, 2, 3, 4, 5, 6].map(find)
  expect(asked).toEqual([1, 2, 3, 4])
  // The third to end hands its place to 5, the first in the queue.
  answers[2]!()
  await found[2]
  expect(asked).toEqual([1, 2, 3, 4, 5])
  stop.abort(new Error('Stopped'))
  // This place goes to 6, whose work looks at the signal before it asks the resolver.
  answers[0]!()
  await expect(found[5]).rejects.toThrow('Stopped')
  // The answer for 1 is kept, but the signal comes before it.
  await expect(find(1)).rejects.toThrow('Stopped')
})
