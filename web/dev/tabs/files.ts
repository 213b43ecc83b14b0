import { html } from 'lit-html'
import { button } from '#components/button'
import { addDays, showDay, today } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { newPdf, pdfTable, sheetPdf } from '#utils/papers/pdf'
import { mergeFiles, savePdf } from '#utils/papers/pdf-changing'
import { saveFile } from '#utils/papers/save-file'

const rows = Array.from({ length: 90 }, (_, at) => [
  at + 1,
  showDay(addDays(today(), -at)),
  `Đội ${(at % 12) + 1}`,
  1200 + ((at * 377) % 2800),
  27 + ((at * 13) % 80) / 10,
  at % 11 ? '' : 'Lẫn nước mưa, cân lại lần 2 sau khi để lắng',
])

const excel = () =>
  BaoCaoExcel.xuat({
    tenTep: 'San-luong.xlsx',
    sheet: 'SanLuong',
    maBM: ['Phụ lục 2', 'BM-NM-07'],
    tieuDe: 'BÁO CÁO SẢN LƯỢNG MỦ NƯỚC',
    phuDe: 'Ba tháng gần nhất',
    donVi: 'Đơn vị tính: kg',
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Ngày', rong: 11, kieu: 'ma' },
      { ten: 'Đội', rong: 14, kieu: 'chu' },
      { ten: 'Tươi', nhom: 'MỦ NƯỚC', rong: 11, kieu: 'so' },
      { ten: 'DRC', nhom: 'MỦ NƯỚC', rong: 8, kieu: 'pt' },
      { ten: 'Ghi chú', rong: 26, kieu: 'chu', xuong: true },
    ],
    dong: rows,
    tong: { nhan: 'TỔNG CỘNG', gia: [null, null, null, rows.reduce((sum, row) => sum + Number(row[3]), 0)] },
    ghiChu: ['DRC là bình quân của ngày.'],
  })

async function table(protection = {}) {
  const pdf = await newPdf(protection)
  pdf.setFont('times', 'bold')
  pdf.setFontSize(15)
  pdf.text('SỔ NHẬN MỦ NƯỚC', 105, 18, { align: 'center' })
  const head = [['STT', 'Ngày', 'Đội', 'Mủ nước (kg)', 'DRC (%)', 'Ghi chú']]
  await pdfTable(pdf, { startY: 24, head, body: rows.map((row) => row.map(String)) })
  return pdf.output('blob')
}

/** A protected file, and a photo: both must be seen in the result. */
async function merged() {
  const photo = document.createElement('canvas')
  Object.assign(photo, { width: 900, height: 500 })
  const context = photo.getContext('2d')!
  context.fillStyle = '#17663a'
  context.fillRect(0, 0, 900, 500)
  const picture = new Promise<Blob>((done) => photo.toBlob((blob) => done(blob!), 'image/webp'))
  const encryption = { userPassword: '', ownerPassword: 'x', userPermissions: ['print' as const] }
  const { document: made } = await mergeFiles([
    { name: 'so.pdf', content: () => table({ encryption }) },
    { name: 'anh.webp', content: () => picture },
  ])
  return new Blob([await savePdf(made)])
}

const page = async () => (await sheetPdf(document.getElementById('gallerySheet')!, { boxes: 'data-sign' })).file

const save = (name: string, make: () => Promise<Blob>) => async () => saveFile(name, await make(), 'application/pdf')
export const view = () =>
  html`<div class="k-bar mb-3">
      ${button('📥 Báo cáo Excel', excel)} ${button('📄 PDF có bảng', save('Bang.pdf', table))}
      ${button('🖼️ PDF từ màn hình', save('Man-hinh.pdf', page))} ${button('📎 Ghép PDF', save('Ghep.pdf', merged))}
    </div>
    <section class="card card-body" id="gallerySheet">
      <h2 class="h5">Phiếu nhận mủ</h2>
      <table class="table">
        ${rows.map(
          (row) =>
            html`<tr>
              ${row.map((cell) => html`<td>${cell}</td>`)}
            </tr>`,
        )}
      </table>
      <div class="border p-4" data-sign="nhan">Chữ ký bên nhận</div>
    </section>`
