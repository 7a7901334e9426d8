/**
 * Puts a space only after a draft that ends in text: "Hi" and " there " give "Hi there".
 */
export function appendDictatedText(draft: string, dictated: string) {
  const text = dictated.trim()
  if (!text) return draft
  const isApart = draft === '' || /\s$/.test(draft)
  return `${draft}${isApart ? '' : ' '}${text}`
}
