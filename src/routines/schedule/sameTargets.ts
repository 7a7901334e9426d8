/** Whether two runs have the same targets, in whatever order. */
export function sameTargets(one: readonly string[], other: readonly string[]) {
  const [first, second] = [new Set(one), new Set(other)]
  return first.size === second.size && [...first].every((targetId) => second.has(targetId))
}
