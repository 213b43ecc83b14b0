// "Nhật ký bón": every application that was recorded, with its evidence.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/date-field'
import { narrow } from '#components/narrow'
import { empty, redraw } from '#components/screens'
import { filterSelect } from '#components/select-field'
import { capped } from '#components/unroll'
import type { DiaryRow } from '#records/fertiliser'
import { _arr4, lanOf } from '#sanluong/fertiliser/calculations'
import { TEN, TEN_NGAN } from '#sanluong/fertiliser/constants'
import { _bcNhan, _nkLoc, filter, mayEditRow, moNK } from '#sanluong/fertiliser/diary'
import { mayWriteSome } from '#sanluong/fertiliser/programme'
import { ha, kindsText } from '#sanluong/fertiliser/texts'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'

const dayFilter = (label: string, key: 'from' | 'to') =>
  html`<label class="d-flex align-items-center gap-2"
    >${label}
    ${dateField({
      value: filter[key],
      change: (day: string) => {
        filter[key] = day
        redraw()
      },
    })}
  </label>`

export const filters = () =>
  html`${dayFilter('Từ ngày', 'from')} ${dayFilter('Đến ngày', 'to')}
  ${filterSelect(
    '',
    'Lần bón',
    choices(
      [
        { value: '1', label: 'Lần 1' },
        { value: '2', label: 'Lần 2' },
      ],
      filter.lan,
      'Cả hai lần',
    ),
    (value) => (filter.lan = value as typeof filter.lan),
  )}`

const cells = (row: DiaryRow) => {
  const bao = _arr4(row.bao)
  if (narrow.matches)
    return html`<td>
        <b>${row.loCode}</b><br /><small>${showDay(row.ngay)} · lần ${lanOf(row.lan)} · ${_bcNhan(row)}</small>
      </td>
      <td class="k-wrap">${kindsText(bao)}<br /><small>${ha(row.dtBon)} ha</small></td>`
  return html`<td>${showDay(row.ngay)}</td>
    <td><b>${row.loCode}</b></td>
    <td>Lần ${lanOf(row.lan)}</td>
    ${bao.map((count) => html`<td class="k-num">${count ? showNumber(count) : ''}</td>`)}
    <td class="k-num">${ha(row.dtBon)}</td>
    <td>${row.pp}</td>
    <td>${_bcNhan(row)}</td>
    <td>${row.createdByName}</td>
    <td class="k-wrap">${row.ghiChu}</td>`
}

export function view() {
  const rows = _nkLoc()
  const total = rows.reduce((sum, { dtBon }) => sum + (Number(dtBon) || 0), 0)
  return html`<div class="k-bar align-items-center">
      <b>${showNumber(rows.length)} dòng · ${ha(total)} ha lượt bón</b>
      ${
        mayWriteSome()
          ? html`<button type="button" class="btn btn-primary k-push" @click=${() => moNK()}>📝 Ghi nhật ký</button>`
          : nothing
      }
    </div>
    ${
      rows.length
        ? html`<div class="card">
            <div class="k-scroll">
              <table class="table table-hover k-table mb-0">
                <thead>
                  <tr>
                    ${
                      narrow.matches
                        ? html`<th>Lô</th>
                            <th>Đã bón</th>`
                        : html`<th>Ngày</th>
                            <th>Lô</th>
                            <th>Lần</th>
                            ${TEN_NGAN.map((name, kind) => html`<th class="k-num" title=${TEN[kind]!}>${name} (bao)</th>`)}
                            <th class="k-num">DT (ha)</th>
                            <th>PP bón</th>
                            <th>Bằng chứng</th>
                            <th>Người ghi</th>
                            <th>Ghi chú</th>`
                    }
                    <th></th>
                  </tr>
                </thead>
                <tbody>
                  ${capped(
                    rows,
                    300,
                    narrow.matches ? 3 : 13,
                    (row) =>
                      html`<tr>
                        ${cells(row)}
                        <td>
                          <button
                            type="button"
                            class="btn btn-link"
                            aria-label="Mở dòng nhật ký ${row.loCode}"
                            @click=${() => moNK(row.id)}
                          >
                            ${mayEditRow(row) ? '✎' : '👁'}
                          </button>
                        </td>
                      </tr>`,
                  )}
                </tbody>
              </table>
            </div>
          </div>`
        : empty('Chưa có lần bón nào được ghi')
    }`
}
