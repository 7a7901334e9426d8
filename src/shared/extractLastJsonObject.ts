import { parseJson } from './parseJson.ts'

/** The last JSON that a model has put into its answers, also among words; nothing when there is none. */
export function extractLastJsonObject(answers: string | readonly string[]): unknown {
  return [answers]
    .flat()
    .map((answer) => jsonWithin(answer.trim()))
    .findLast((value) => value !== undefined)
}

function jsonWithin(answer: string) {
  const [, fenced] = /^```(?:json)?(.*)```$/is.exec(answer) ?? []
  const object = answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1)
  return [answer, fenced, object]
    .map((text) => (text ? parseJson(text) : undefined))
    .find((value) => value !== undefined)
}
