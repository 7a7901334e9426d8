import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeOfficeFile } from '../../test/documents/makeOfficeFile.ts'
import { makeTestFolder } from '../../test/support/makeTestFolder.ts'
import type { DocumentFormat } from '../shared/documents/officeFormats.ts'
import { readDocumentText } from './readDocumentText.ts'

async function read(format: DocumentFormat, file: string | Buffer, maximumCharacters = 10_000) {
  const path = join(await makeTestFolder(), 'document')
  await writeFile(path, file)
  const { pieces, truncated } = await readDocumentText({ path, format, maximumCharacters })
  return { text: pieces.map(({ lead, text }) => lead + text).join(''), pieces, truncated }
}

const wordPart = (body: string) =>
  `<w:document xmlns:w="w" xmlns:mc="mc"><w:body>${body}</w:body></w:document>`
const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`

test('a letter in Word keeps its lines, and every word once', async () => {
  const box = `<w:txbxContent><w:p>${run('In the box')}</w:p></w:txbxContent>`
  const file = await makeOfficeFile({
    'word/document.xml': wordPart(`
      <w:p><w:pPr><w:tabs><w:tab w:pos="9"/></w:tabs></w:pPr>
        <w:r><w:t>Main Street 1</w:t><w:br/><w:t>12345 Springfield</w:t><w:tab/><w:t>USA</w:t></w:r></w:p>
      <w:p/>
      <w:p>${run('Before')}<w:r><mc:AlternateContent><mc:Choice>${box}</mc:Choice>
        <mc:Fallback>${box}</mc:Fallback></mc:AlternateContent></w:r>${run(' and behind &amp; after')}</w:p>
      <w:p><w:del><w:r><w:delText>Gone</w:delText></w:r></w:del><w:moveFrom>${run('Moved')}</w:moveFrom></w:p>`),
    'word/footer1.xml': `<w:ftr><w:p>${run('Page 1')}</w:p></w:ftr>`,
    'word/media/image1.png': 'no text',
  })
  const { text, pieces } = await read('word', file)
  expect(text).toBe(
    'Main Street 1\n12345 Springfield\tUSA\nBefore and behind & after\nIn the box\n\n## footer1\n\nPage 1',
  )
  expect(pieces.map(({ locator }) => locator)).toEqual([
    { kind: 'whole-document' },
    { kind: 'section', section: 'footer1' },
  ])
})

test('a workbook gives each cell with its place', async () => {
  const file = await makeOfficeFile({
    'xl/workbook.xml':
      '<workbook xmlns:r="r"><sheets><sheet name="A &amp; B" sheetId="1" r:id="rId7"/><sheet name="Empty" sheetId="2" r:id="rId8"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="rId7" Target="/xl/worksheets/sheet3.xml"/><Relationship Id="rId8" Target="worksheets/sheet4.xml"/></Relationships>',
    'xl/sharedStrings.xml':
      '<sst><si><r><t>Two\nlines</t></r><r><t> | one cell</t></r></si><si><t>東京</t><rPh><t>トウキョウ</t></rPh></si></sst>',
    'xl/worksheets/sheet3.xml': `<worksheet><sheetData>
      <row><c r="A1" t="s"><v>0</v></c><c r="B1"/><c r="C1"><f>1+1</f><v>2</v></c></row>
      <row/><row><c r="A3" t="s"><v>1</v></c><c r="B3" t="inlineStr"><is><t>x</t></is></c></row></sheetData></worksheet>`,
    'xl/worksheets/sheet4.xml': '<worksheet/>',
  })
  const { text, pieces } = await read('spreadsheet', file)
  expect(text.trim()).toBe(
    '## Sheet: A & B\n\nA1: Two\nlines | one cell | C1: 2 (formula: 1+1)\nA3: 東京 | B3: x\n\n## Sheet: Empty\n\n[No readable cells]',
  )
  expect(pieces[0]).toMatchObject({
    text: 'A1: Two\nlines | one cell',
    locator: { kind: 'sheet-cell', sheet: 'A & B', cell: 'A1' },
  })
})

test('a part that several sheets name is read only once', async () => {
  const file = await makeOfficeFile({
    'xl/workbook.xml':
      '<workbook xmlns:r="r"><sheets><sheet name="One" r:id="a"/><sheet name="Two" r:id="a"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="a" Target="worksheets/sheet1.xml"/></Relationships>',
    'xl/worksheets/sheet1.xml': '<worksheet><row><c r="A1"><v>7</v></c></row></worksheet>',
  })
  const { text } = await read('spreadsheet', file)
  expect(text.trim()).toBe('## Sheet: One\n\nA1: 7\n\n## Sheet: Two\n\n[No readable cells]')
})

test("a presentation's notes stay with their slide", async () => {
  const slide = (text: string) => `<p:sld><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sld>`
  const file = await makeOfficeFile({
    'ppt/slides/slide1.xml': '<p:sld/>',
    'ppt/slides/slide2.xml': slide('Two'),
    'ppt/slides/slide10.xml': slide('Ten'),
    'ppt/slides/_rels/slide10.xml.rels':
      '<Relationships><Relationship Id="rId1" Target="../notesSlides/notesSlide1.xml"/></Relationships>',
    'ppt/notesSlides/notesSlide1.xml': slide('Smile'),
  })
  const { text } = await read('presentation', file)
  expect(text.trim()).toBe(
    '## Slide 1\n\n[No readable text]\n\n## Slide 2\n\nTwo\n\n## Slide 3\n\nTen\n\n### Notes for slide 3\n\nSmile',
  )
})

test('rich text is read without its pictures and in its own encoding', async () => {
  const file = String.raw`{\rtf1\ansi\ansicpg1252{\fonttbl{\f0 Times;}}{\info{\title Draft}}Dear M\u252\'fcller,\par
{\*\shppict{\pict\pngblip 89504e47}}{\pict{\*\picprop}\wmetafile8 0100}\trowd one\cell two\cell\row Yours\line \{Ada\}}`
  const { text } = await read('rich-text', file)
  expect(text).toBe('Dear Müller,\none\ttwo\t\nYours\n{Ada}')
})

test.each([
  {
    name: 'with an attachment',
    mail: `Content-Type: multipart/mixed; boundary="a"

--a
Content-Type: multipart/alternative; boundary="b"

--b
Content-Type: text/plain; charset=iso-8859-1
Content-Transfer-Encoding: quoted-printable

Dear M=FCller
--b--
--a
Content-Type: application/pdf; name="x.pdf"
Content-Transfer-Encoding: base64

JVBERi0=
--a--`,
    body: 'Dear Müller',
  },
  {
    name: 'written as a page',
    mail: 'Content-Type: text/html; charset=utf-8\n\n<style>p{}</style><p>Dear <b>Ada</b>,<p>see you',
    body: 'Dear Ada,\n\nsee you',
  },
])('an e-mail $name is read in words', async ({ mail, body }) => {
  const headers =
    'Subject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?=\nFrom: Bo\n <bo@example.com>\nX-Other: 1\nMIME-Version: 1.0\n'
  const { text } = await read('email', headers + mail)
  expect(text).toBe(`From: Bo <bo@example.com>\nSubject: Grüße\n\n${body}`)
})

test('what is too long is cut and marked, what is unsafe is refused', async () => {
  const word = await makeOfficeFile({
    'word/document.xml': wordPart(`<w:p>${run('12345678')}</w:p>`),
  })
  expect(await read('word', word, 5)).toMatchObject({ text: '12345', truncated: true })
  expect(await read('word', word, 8)).toMatchObject({ text: '12345678', truncated: false })

  const expansion = 'The office document expands beyond the safe inspection limit.'
  const many = Object.fromEntries(Array.from({ length: 2001 }, (_, n) => [`${n}`, '']))
  const nested = wordPart('<w:p>'.repeat(2000))
  await expect(read('word', await makeOfficeFile(many))).rejects.toThrow(expansion)
  await expect(read('word', await makeOfficeFile({ 'word/document.xml': nested }))).rejects.toThrow(
    expansion,
  )
  await expect(read('word', 'no archive')).rejects.toThrow(
    /^The office document could not be opened: /,
  )
})

test.each([
  { style: 0, value: '46095', shown: '46095' },
  { style: 1, value: '46095', shown: '2026-03-14' },
  { style: 2, value: '46095.604167', shown: '2026-03-14 14:30' },
  { style: 3, value: '0.75', shown: '18:00' },
  { style: 4, value: '46095', shown: '46095' },
  { style: 1, value: '59', shown: '1900-02-28' },
  { style: 1, value: 'soon', shown: 'soon' },
])('a cell with $value in style $style shows $shown', async ({ style, value, shown }) => {
  const file = await makeOfficeFile({
    'xl/workbook.xml': '<workbook/>',
    'xl/styles.xml': `<styleSheet><numFmts><numFmt numFmtId="164" formatCode="[$-407]d\\. mmmm yyyy\\ hh:mm"/><numFmt numFmtId="165" formatCode="0.00&quot; days&quot;"/></numFmts>
      <cellStyleXfs><xf numFmtId="14"/></cellStyleXfs>
      <cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="164"/><xf numFmtId="20"/><xf numFmtId="165"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet><row><c r="A1" s="${style}"><v>${value}</v></c></row></worksheet>`,
  })
  const { pieces } = await read('spreadsheet', file)
  expect(pieces[0]?.text).toBe(`A1: ${shown}`)
})
