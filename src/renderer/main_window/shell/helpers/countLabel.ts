/** A number with its noun: "1 repair", "1,234 repairs". */
export function countLabel(count: number, one: string, many = `${one}s`) {
  return `${count.toLocaleString()} ${count === 1 ? one : many}`
}
