/**
 * Like `Promise.all`, but also after a failure nothing is under way any more: the next change of the
 * workspace may begin then.
 */
export async function finishAll<Works extends readonly unknown[]>(works: [...Works]) {
  await Promise.allSettled(works)
  return Promise.all(works)
}
