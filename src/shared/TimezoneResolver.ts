import {
  type TimezonePreference,
  type TimezoneState,
  timezonePreferenceSchema,
  timezoneStateSchema,
} from './records/timezones.ts'

interface SystemZone {
  timezone(): string
}

/** A zone, or how to ask for the zone in force. */
export type TimezoneSource = string | (() => string)

export function resolveTimezoneSource(source: TimezoneSource) {
  return typeof source === 'string' ? source : source()
}

/** Knows the zone in force in a workspace and tells when it changes. */
export class TimezoneResolver {
  #system: SystemZone
  #onChange: (state: TimezoneState, previous: TimezoneState) => void
  #state: TimezoneState

  constructor(
    preference: TimezonePreference,
    system: SystemZone,
    onChange: (state: TimezoneState, previous: TimezoneState) => void,
  ) {
    this.#system = system
    this.#onChange = onChange
    this.#state = this.resolve(preference)
  }

  /** The zone in force now, also when the computer's zone has changed since the last call. */
  current() {
    return this.refresh().effectiveTimezone
  }

  refresh() {
    return this.update(this.#state.preference)
  }

  update(preference: TimezonePreference): TimezoneState {
    const previous = this.#state
    this.#state = this.resolve(preference)
    if (!isSameState(this.#state, previous)) this.#onChange({ ...this.#state }, previous)
    return { ...this.#state }
  }

  /** The state that a preference would give. */
  resolve(preference: TimezonePreference): TimezoneState {
    const chosen = timezonePreferenceSchema.parse(preference)
    const systemTimezone = this.#system.timezone()
    return timezoneStateSchema.parse({
      preference: chosen,
      systemTimezone,
      effectiveTimezone: chosen === 'system' ? systemTimezone : chosen,
    })
  }
}

function isSameState(one: TimezoneState, other: TimezoneState) {
  return (
    one.preference === other.preference &&
    one.systemTimezone === other.systemTimezone &&
    one.effectiveTimezone === other.effectiveTimezone
  )
}
