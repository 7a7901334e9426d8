import { asMap } from '../../shared/asMap.ts'
import { compareTexts } from '../../shared/compareTexts.ts'

/** The same text for the same value of a field, in whatever order its keys stand. */
export function canonicalFieldJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalFieldJson).join(',')}]`
  const map = asMap(value)
  if (!map) return JSON.stringify(value ?? null)
  const entries = Object.entries(map).sort(([a], [b]) => compareTexts(a, b))
  return JSON.stringify(entries.map(([key, part]) => [key, canonicalFieldJson(part)]))
}
