/*
 * Times the conversion of two large HTML mails against a bare parser run over the same text.
 */
import { Parser } from 'htmlparser2'
import { convertMailHtml } from '../src/shared/node/mail/convertMailHtml.ts'
import { medianTimes, report } from './report.ts'

// What a mail may cost is up to whoever writes it.
const rows = '<tr><td>Oak, first choice</td><td>12</td><td>1,200.00</td></tr>'
const mails = {
  'a mail with a table of 7,000 rows': `<table>${rows.repeat(7000)}</table>`,
  'a long newsletter':
    '<div><p>What <b>others</b> say of <a href="https://a.example">oak</a></p></div>'.repeat(6000),
}

for (const [name, html] of Object.entries(mails)) {
  const [own, floor] = await medianTimes(
    9,
    () => void convertMailHtml(html),
    () => void new Parser({}).end(html),
  )
  report(`Reading ${name}, against finding its tags`, own, floor, 40)
}
