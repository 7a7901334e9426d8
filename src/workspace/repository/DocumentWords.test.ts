import { expect, test } from 'vitest'
import { indexedDocument, memoryDocument } from '../../../test/support/memoryDocument.ts'
import { DocumentTable } from './DocumentTable.ts'
import { DocumentWords } from './DocumentWords.ts'

test('searches wait for the words of many documents, and for what changes while these are learned', async () => {
  const table = new DocumentTable()
  const texts = new Map<string, string>()
  const words = new DocumentWords(table, async function* (documents) {
    yield documents.map(({ path }) => memoryDocument(path, texts.get(path)))
  })
  const change = (numbers: number[], text?: string) => {
    const documents = numbers.map((number) => {
      const path = `${number}.md`
      texts.set(path, text ?? '')
      return [path, text === undefined ? undefined : indexedDocument(path, text)] as const
    })
    words.learn(new Map(documents))
    table.apply(new Map(documents))
  }
  const numbers = Array.from({ length: 500 }, (_, number) => number)
  change(numbers, `common before ${numbers.map((number) => `x${number}`).join(' ')}`)
  change([0, 499], 'common after')
  change([1, 498])
  change([1], 'common again')
  const count = async (text: string) => [...(await words.search(text))].length
  const counts = ['common', 'before', 'after', 'again'].map(count)
  expect(await Promise.all(counts)).toEqual([499, 496, 2, 1])
})
