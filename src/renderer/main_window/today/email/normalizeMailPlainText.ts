/** White space that mail programs leave on lines that look empty. */
const blank = '[\\t \\u00a0\\u200b-\\u200d\\ufeff]*'
const emptyLines = new RegExp(`\\n${blank}(?:\\n${blank})+\\n`, 'g')

/** A mail's plain text with at most one empty line between its paragraphs. */
export const normalizeMailPlainText = (text: string) =>
  text.replace(/\r\n?/g, '\n').replace(emptyLines, '\n\n')
