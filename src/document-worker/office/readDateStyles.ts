import { readXml } from './readXml.ts'

/** The numbers of the formats that every workbook knows without naming them. */
const builtInDates = [
  [14, 22],
  [27, 36],
  [45, 47],
  [50, 58],
] as const
const dayMs = 86_400_000
/** Day 0 of nearly all workbooks, and of those that the first ones for the Mac began. */
const epochs = { usual: Date.UTC(1899, 11, 30), mac: Date.UTC(1904, 0, 1) }

/** The numbers of the cell styles that show a number as a date or a time. */
export function readDateStyles(xml = '') {
  const dateFormats = new Set<number>()
  const styles = new Set<number>()
  let count = 0
  readXml(xml, null, {
    opened(name, attribute, parent) {
      const format = Number(attribute('numFmtId') ?? 0)
      if (name === 'numFmt' && isDateFormat(attribute('formatCode') ?? '')) dateFormats.add(format)
      if (name !== 'xf' || parent !== 'cellXfs') return
      const isBuiltIn = builtInDates.some(([first, last]) => format >= first && format <= last)
      if (isBuiltIn || dateFormats.has(format)) styles.add(count)
      count += 1
    },
  })
  return styles
}

/** What a cell with a date shows, whatever the country; the number itself when it is no date. */
export function dateText(value: string, isMac: boolean) {
  const days = Number(value)
  if (value.trim() === '' || !(days >= 0 && days < 2_958_466)) return value
  // Workbooks count a 29 February 1900, which there never was.
  const missing = !isMac && days >= 1 && days < 60 ? 1 : 0
  const epoch = isMac ? epochs.mac : epochs.usual
  const time = new Date(epoch + Math.round((days + missing) * 86_400) * 1000)
  const [date, clock] = time.toISOString().slice(0, 19).split('T') as [string, string]
  const shown = clock.endsWith(':00') ? clock.slice(0, 5) : clock
  if (days < 1 && !isMac) return shown
  return time.getTime() % dayMs === 0 ? date : `${date} ${shown}`
}

function isDateFormat(code: string) {
  // What stands in quotes, after a backslash or in brackets is text, colour or country.
  const signs = code.replace(/"[^"]*"|\\.|_.|\*.|\[(?!h+\]|m+\]|s+\])[^\]]*\]/gi, '')
  return /[dmyhs]/i.test(signs) && !/general/i.test(signs)
}
