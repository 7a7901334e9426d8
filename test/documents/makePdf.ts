/** A PDF with a line of text on each page. */
export function makePdf(pages: string[]) {
  return writePdf(pages.map((text) => `BT /F1 24 Tf 72 700 Td (${text}) Tj ET`))
}

/** "東京" as Japanese programs write it: in the codes of their country, without a font. */
export function makeJapanesePdf() {
  return writePdf(['BT /F2 24 Tf 72 700 Td <938c8b9e> Tj ET'])
}

/** A black sheet as a scanner writes it, in the code of fax machines. */
export function makeScannedPdf() {
  const facts = '/W 64 /H 64 /CS /G /BPC 1 /D [1 0] /F /CCF /DP << /K -1 /Columns 64 /Rows 64 >>'
  return writePdf([`q 612 0 0 792 0 0 cm BI ${facts} ID ${'\xff'.repeat(8)} EI Q`])
}

/** A small PDF with a picture that takes all the memory of whoever draws it. */
export function makeEndlessPdf() {
  return writePdf(['q 600 0 0 600 0 0 cm BI /W 15000 /H 15000 /CS /RGB /BPC 8 ID x EI Q'])
}

/** From the contents of each page. */
function writePdf(pages: string[]) {
  const numberOf = (page: number) => 6 + page * 2
  const kids = pages.map((_, page) => `${numberOf(page)} 0 R`).join(' ')
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids}] /Count ${pages.length} >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    '<< /Type /Font /Subtype /Type0 /BaseFont /Ryumin-Light /Encoding /90ms-RKSJ-H /DescendantFonts [5 0 R] >>',
    '<< /Type /Font /Subtype /CIDFontType0 /BaseFont /Ryumin-Light /CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) /Supplement 2 >> /FontDescriptor << /Type /FontDescriptor /FontName /Ryumin-Light /Flags 4 >> >>',
    ...pages.flatMap((contents, page) => [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Resources << /Font << /F1 3 0 R /F2 4 0 R >> >> /Contents ${numberOf(page) + 1} 0 R >>`,
      `<< /Length ${contents.length} >>\nstream\n${contents}\nendstream`,
    ]),
  ]
  let file = '%PDF-1.4\n'
  const offsets = objects.map((object, index) => {
    const offset = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(offset).padStart(10, '0')} 00000 n \n`
  })
  const table = file.length
  const size = objects.length + 1
  file += `xref\n0 ${size}\n0000000000 65535 f \n${offsets.join('')}`
  return Buffer.from(
    `${file}trailer << /Size ${size} /Root 1 0 R >>\nstartxref\n${table}\n%%EOF`,
    'latin1',
  )
}
