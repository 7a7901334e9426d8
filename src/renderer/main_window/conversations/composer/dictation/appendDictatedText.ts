export function appendDictatedText(draft: string, dictated: string) {
  const text = dictated.trim()
  const isApart = draft === '' || /\s$/.test(draft)
  return (text && `${draft}${isApart ? '' : ' '}${text}`) || draft
}
