/*
 * Turns what the page is set to show into a query for findings, and a link's parameters into such
 * a setting. The table of delta filters serves three ends: the choices with their labels, the
 * check of a link's value, and the label of a single finding.
 */
import type { HealthFindingDelta, HealthQuery } from '../../../shared/records/memoryHealth.ts'

export type HealthLane = 'certain' | 'candidate' | 'coverage' | 'suppressed'
type DeltaFilter = 'attention' | 'all' | HealthFindingDelta
export type HealthFocus = NonNullable<HealthQuery['focus']>

/** What the list of findings shows. */
export interface HealthView {
  lane: HealthLane
  focus: HealthFocus
  delta: DeltaFilter
  text: string
}

export const deltaFilters: { value: DeltaFilter; label: string }[] = [
  { value: 'attention', label: 'Needs attention' },
  { value: 'all', label: 'All' },
  { value: 'new', label: 'New' },
  { value: 'reopened', label: 'Reopened' },
  { value: 'persisting', label: 'Existing' },
  { value: 'resolved', label: 'Resolved' },
]

const lanes: HealthLane[] = ['certain', 'candidate', 'coverage', 'suppressed']

/** As a link to the page asks for it. */
export function initialView(parameters: URLSearchParams): HealthView {
  // No delta at all gives focus 'priority'; any given one, even an unknown one, gives 'all'. So
  // delta=foo ends as delta 'all' with focus 'all'.
  const asked = parameters.get('delta')
  return {
    lane: lanes.find((lane) => lane === parameters.get('lane')) ?? 'certain',
    delta: deltaFilters.find(({ value }) => value === asked)?.value ?? 'all',
    focus: asked === null ? 'priority' : 'all',
    text: '',
  }
}

export function queryOfView({ lane, focus, delta, text }: HealthView): Partial<HealthQuery> {
  // Only the two collective filters need an entry. 'new' is not found here and becomes ['new']
  // below, while 'attention' becomes two deltas.
  const deltas: Record<string, HealthFindingDelta[]> = { all: [], attention: ['new', 'reopened'] }
  const open: HealthQuery['states'] = ['open', 'failed']
  // The suppressed lane is a state, not an evidence class, so it sends no class and replaces the
  // states. There, even delta 'resolved' does not add resolved findings.
  return {
    focus: lane === 'certain' ? focus : 'all',
    evidenceClasses: lane === 'suppressed' ? [] : [lane],
    states:
      lane === 'suppressed' ? ['suppressed'] : delta === 'resolved' ? [...open, 'resolved'] : open,
    deltas: deltas[delta] ?? [delta as HealthFindingDelta],
    text,
    limit: 50,
  }
}

export function findingDeltaLabel(delta: HealthFindingDelta) {
  return deltaFilters.find(({ value }) => value === delta)?.label ?? 'New'
}
