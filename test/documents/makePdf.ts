/** A PDF with a line of text on each page. */
export function makePdf(pages: string[]) {
  return writePdf(
    pages.map((text) => {
      const words = `BT /F1 24 Tf 72 700 Td (${text}) Tj ET`
      return `<< /Length ${words.length} >>\nstream\n${words}\nendstream`
    }),
  )
}

/** A small PDF with a picture that takes all the memory of whoever draws it. */
export function makeEndlessPdf() {
  const picture = 'q 600 0 0 600 0 0 cm BI /W 15000 /H 15000 /CS /RGB /BPC 8 ID x EI Q'
  return writePdf([`<< /Length ${picture.length} >>\nstream\n${picture}\nendstream`])
}

/** From the contents of each page. */
function writePdf(pages: string[]) {
  const numberOf = (page: number) => 4 + page * 2
  const kids = pages.map((_, page) => `${numberOf(page)} 0 R`).join(' ')
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids}] /Count ${pages.length} >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    ...pages.flatMap((contents, page) => [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Resources << /Font << /F1 3 0 R >> >> /Contents ${numberOf(page) + 1} 0 R >>`,
      contents,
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
