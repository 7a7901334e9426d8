import {
  Composer,
  Document,
  Lexer,
  type ParsedNode,
  Parser,
  parseDocument,
  YAMLParseError,
} from 'yaml'

type Options = NonNullable<Parameters<typeof parseDocument>[1]>

/** Both far beyond what people write. */
const deepest = 50
const mostParts = 20_000

/**
 * Reads a text that anybody may have written. The library works itself down into nested values, and V8
 * ends the whole process when it has to compile a regular expression near the stack's end. Also, it
 * compares each key with all others. So a text that is too deep or too long gives an error instead.
 */
export function parseYaml(source: string, options: Options = {}): Document.Parsed {
  try {
    const composer = new Composer<ParsedNode>(options)
    const [document, second] = composer.compose(readTokens(source), true, source.length)
    if (document && !second && !document.errors.length) return document
  } catch (error) {
    if (!(error instanceof YAMLParseError)) throw error
    const refused = new Document(null, options) as Document.Parsed
    refused.errors.push(error)
    return refused
  }
  // This tells also where the errors are, at some cost.
  return parseDocument(source, options)
}

function* readTokens(source: string) {
  const parser = new Parser()
  let parts = 0
  for (const lexeme of new Lexer().lex(source)) {
    parts += 1
    if (parts > mostParts) throw refusal('The front matter has too many parts to be read.')
    yield* parser.next(lexeme)
    if (parser.stack.length > deepest) throw refusal('The front matter is nested too deeply.')
  }
  yield* parser.end()
}

function refusal(message: string) {
  return new YAMLParseError([0, 0], 'RESOURCE_EXHAUSTION', message)
}
