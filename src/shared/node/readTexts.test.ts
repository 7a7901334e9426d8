import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { readTexts } from './readTexts.ts'

test.each([3, 700])(
  '%i files give their texts in order, and null where one is missing',
  async (count) => {
    const folder = await makeTestFolder()
    const texts = Array.from({ length: count }, (_, index) => (index === 1 ? null : `ä ${index}`))
    const files = texts.map((_, index) => join(folder, `${index}.md`))
    await Promise.all(texts.map((text, index) => text && writeFile(files[index]!, text)))

    const read = []
    for await (const batch of readTexts(files)) read.push(...batch)
    expect(read).toEqual(texts)
  },
)
