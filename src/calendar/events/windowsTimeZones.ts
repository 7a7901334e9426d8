import windowsZones from 'cldr-core/supplemental/windowsZones.json' with { type: 'json' }

const everywhere = '001'

/** The zone behind each name that Windows gives, as Microsoft's calendars tell it. */
export const windowsTimeZones = new Map([
  ...windowsZones.supplemental.windowsZones.mapTimezones
    .map(({ mapZone }) => mapZone)
    .filter(({ _territory }) => _territory === everywhere)
    .map(({ _other, _type }): [string, string] => [_other, _type]),
  // Stored meetings name these zones so; the table has older or other names for the same.
  ['UTC', 'UTC'],
  ['India Standard Time', 'Asia/Kolkata'],
])
