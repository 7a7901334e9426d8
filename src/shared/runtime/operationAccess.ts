const changingVerbs = new Set(
  'accept add apply archive cancel change clear copy create decline delete edit execute forward generate mark modify move post publish remove rename replace reply respond restore run save schedule send set share submit trash unsubscribe update upload write'.split(
    ' ',
  ),
)
const readingVerbs = new Set(
  'download fetch find get inspect list lookup query read search status view'.split(' '),
)

/** What a connector's operation does, as far as its name tells. In doubt it changes something. */
export function operationAccess(operation: string): 'read' | 'mutation' {
  const words = operation
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z\d]+/)
  const reads = words.some((word) => readingVerbs.has(word))
  return reads && !words.some((word) => changingVerbs.has(word)) ? 'read' : 'mutation'
}
