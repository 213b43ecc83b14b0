import { html } from 'lit-html'
import { button } from '#components/button'
import { openPrintSheet, paperSheet, paperHead, signatureRow } from '#components/print/print-sheet'

const sheet = paperSheet(
  html`${paperHead(
      ['CÔNG TY CAO SU SUỐI NGỌC', html`<b>NHÀ MÁY SUỐI NGỌC</b>`, 'Số: 0142/BB-NM'],
      ['Mã số: BM-NM-07', 'Lần ban hành: 03', 'Trang: 1/1'],
    )}
    <h1>BIÊN BẢN GIAO NHẬN MỦ NƯỚC</h1>
    <p class="text-center fst-italic">Ngày 14 tháng 10 năm 2025, ca 1</p>
    <table class="k-grid">
      <thead>
        <tr>
          <th>STT</th>
          <th>Số phiếu</th>
          <th>Tổ</th>
          <th>Mủ nước<br />(kg)</th>
        </tr>
      </thead>
      <tbody>
        ${Array.from(
          { length: 60 },
          (_, at) =>
            html`<tr>
              <td class="text-center">${at + 1}</td>
              <td>PC-04${at + 18}</td>
              <td>Tổ ${(at % 6) + 1} Suối Ngọc</td>
              <td class="k-num">3.184,0</td>
            </tr>`,
        )}
      </tbody>
    </table>
    ${signatureRow([
      ['BÊN GIAO', 'Phan Văn Kiệm'],
      ['NGƯỜI CÂN', 'Lê Thị Hoài'],
      ['BÊN NHẬN', 'Hà Thị Ngân'],
    ])}`,
)

export const view = () =>
  html`<section class="card">
    <div class="card-body k-bar">
      ${button('🖨️ Biên bản', () => openPrintSheet({ sheets: sheet, label: 'In biên bản', note: 'Khổ A4 đứng' }))}
    </div>
  </section>`
