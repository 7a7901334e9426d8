import type * as z from 'zod'
import { asMap } from '../../shared/asMap.ts'
import { parseJson } from '../../shared/parseJson.ts'

/** What the AI has answered to one question. */
export interface AdjudicationAnswer {
  /** The structured answer, if there is one. */
  value?: unknown
  text: string
}

/** Why a judgment can't be used, for the program and for the AI. */
export interface JudgmentFault<Code extends string> {
  code: Code
  issue: string
}

interface Question<Given, Judgment, Code extends string> {
  /** Of what is judged. */
  ids: string[]
  /** The field in which a judgment names one of them. */
  idField: string
  schema: z.ZodType<Given>
  accept(given: Given, id: string): { accepted: Judgment } | JudgmentFault<Code>
}

export interface CollectedJudgments<Judgment, Code extends string> {
  judgments: Map<string, Judgment>
  /** What has no judgment, and why. */
  failures: Map<string, Code | 'invalid-structured-output'>
  /** What the AI has to do better. */
  issues: string[]
}

const mostIssues = 12

/** Takes from an answer one judgment for each id, as far as they can be used. */
export function collectJudgments<Given, Judgment, Code extends string>(
  answer: AdjudicationAnswer,
  { ids, idField, schema, accept }: Question<Given, Judgment, Code>,
): CollectedJudgments<Judgment, Code> {
  const judgments = new Map<string, Judgment>()
  const failures = new Map<string, Code | 'invalid-structured-output'>()
  const issues = new Set<string>()
  const elements = readElements(answer)
  if (!elements) issues.add('invalid JSON envelope')

  for (const element of elements ?? []) {
    const named = asMap(element)?.[idField]
    const id = ids.find((id) => id === named)
    if (id === undefined || judgments.has(id)) {
      issues.add(`unknown or duplicate ${idField}`)
      continue
    }
    const { data, error } = schema.safeParse(element)
    for (const { path } of error?.issues ?? [])
      issues.add(`invalid field ${path.join('.') || 'judgment'}`)
    const result = data && accept(data, id)
    if (result && 'accepted' in result) {
      judgments.set(id, result.accepted)
      failures.delete(id)
      continue
    }
    if (result) issues.add(result.issue)
    failures.set(id, result?.code ?? 'invalid-structured-output')
  }

  for (const id of ids) {
    if (judgments.has(id) || failures.has(id)) continue
    failures.set(id, 'invalid-structured-output')
    issues.add('missing judgment')
  }
  return { judgments, failures, issues: [...issues].slice(0, mostIssues) }
}

/** The list of judgments, however it is wrapped. */
function readElements({ value, text }: AdjudicationAnswer) {
  const inWords = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  const output = value ?? parseJson(text) ?? parseJson(inWords)
  const list = Array.isArray(output) ? output : asMap(output)?.judgments
  return Array.isArray(list) ? (list as unknown[]) : undefined
}
