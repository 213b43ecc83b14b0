// What the laboratory has published of a product, as a trace shows it.
import { html, nothing } from 'lit-html'
import type { TracedResult } from '#eudr/trace/core/way-back'
import { localDay, bilingual } from './trace-language'
import { panel } from './trace-cards'

/**
 * Vietnamese text, English text and class of the badge, by the status of a result. A status not
 * listed falls back to the result's own statusText in both languages, with the neutral look.
 */
const conclusions: Record<string, [string, string, string]> = {
  A: ['Đạt hạng', 'Meets grade', 'k-st ok'],
  B: ['Đạt hạng, cần theo dõi', 'Meets grade, to be monitored', 'k-st warn'],
  RH: ['Rớt hạng', 'Below grade', 'k-st bad'],
  pending: ['Chờ kiểm nghiệm', 'Test pending', 'k-st'],
}
/**
 * Keyed by the name in front of any bracket; a name that is missing here stays as it is in English
 * too.
 */
const properties: Record<string, string> = {
  'Tạp chất': 'Dirt',
  Tro: 'Ash',
  'Bay hơi': 'Volatile matter',
  Nitơ: 'Nitrogen',
  Màu: 'Colour',
}
function propertyOf(name: string) {
  // Splits off the bracket, translates only the part before it and joins the rest again: "Tro (x)"
  // becomes "Ash (x)". Vietnamese readers get the name untouched.
  const [base = '', ...rest] = name.split(' (')
  return bilingual(name, [properties[base] ?? base, ...rest].join(' ('))
}

/** "≤ 0,03" is "≤ 0.03" in English. */
const figures = (text: string) => bilingual(text, text.replace(/(\d),(?=\d)/g, '$1.'))

/**
 * The caller decides whether the card starts open: one or two results do, three or more start
 * folded.
 */
function resultCard(one: TracedResult, open: boolean) {
  const [vi, en, look] = conclusions[one.status] ?? [one.statusText, one.statusText, 'k-st']
  // Indicators without data are left out. A primary one shows its method, on phones under the name
  // and on wider screens in a column of its own; the others are indented and greyed and leave the
  // method blank. A value whose own status is RH stands in bold red, whatever the conclusion on
  // the whole lot. Values and limits pass through figures, so that both use the same decimal sign.
  return html`<details ?open=${open} class="border-top py-2">
    <summary>
      <b>${bilingual('Lô', 'Lot')} ${one.lotCode}</b> · ${one.grade} <span class=${look}>${bilingual(vi, en)}</span>
      ${one.labelled ? html`<span class="k-st warn">${bilingual('Nhãn ghi', 'Labelled')} ${one.labelled}</span>` : nothing}
    </summary>
    <p class="text-secondary my-1">
      ${bilingual('Sản xuất', 'Produced')} ${localDay(one.productionDate)} · ${bilingual('kiểm nghiệm', 'tested')}
      ${localDay(one.testDate)} · ${one.standard} · ${bilingual('phiếu', 'report')} <b>${one.certNumber || '—'}</b>
    </p>
    <div class="k-scroll">
      <table class="table k-table mb-0">
        <thead>
          <tr>
            <th>${bilingual('Chỉ tiêu', 'Property')}</th>
            <th class="k-num">${bilingual('Kết quả', 'Result')}</th>
            <th class="k-num">${bilingual('Giới hạn', 'Limit')}</th>
            <th class="d-none d-md-table-cell">${bilingual('Phương pháp', 'Method')}</th>
          </tr>
        </thead>
        <tbody>
          ${one.indicators
            .filter(({ status }) => status !== 'no_data')
            .map(
              ({ name, display, limit, status, primary, method }) =>
                html`<tr>
                  <td class=${primary ? '' : 'text-secondary ps-4'}>
                    ${propertyOf(name)}
                    ${primary ? html`<small class="d-block d-md-none text-secondary text-wrap">${method}</small>` : nothing}
                  </td>
                  <td class=${status === 'RH' ? 'k-num text-danger fw-bold' : 'k-num'}>${figures(display)}</td>
                  <td class="k-num">${figures(limit)}</td>
                  <td class="d-none d-md-table-cell">${primary ? method : ''}</td>
                </tr>`,
            )}
        </tbody>
      </table>
    </div>
  </details>`
}

/** What the laboratory has published of the lots behind the code. */
export const qualityPanel = (results: readonly TracedResult[]) =>
  results.length
    ? panel(
        `🧪 ${bilingual('Kết quả kiểm nghiệm', 'Test results')} (${results.length})`,
        results.map((one) => resultCard(one, results.length < 3)),
      )
    : nothing
