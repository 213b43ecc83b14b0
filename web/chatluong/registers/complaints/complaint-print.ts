// Complaints and nonconforming work on paper: one record, and the book of a year.
import { html } from 'lit-html'
import type { Complaint, NonconformingWork } from '#records/laboratory-registers'
import {
  decisionText,
  decisionsOf,
  KENH,
  KN_TT,
  KP_CONGDOAN,
  KP_TT,
} from '#chatluong/registers/complaints/core/complaints-rules'
import { factsTable, printRegister, printTable } from '#chatluong/register-frame/register-print'
import { showDay } from '#utils/dates'

/**
 * A key that is not in the table prints as an empty string. The badge on the screen differs: it
 * falls back to the first entry of its table.
 */
const label = (all: readonly (readonly [string, string, ...unknown[]])[], key: string) =>
  all.find(([one]) => one === key)?.[1] ?? ''
/** Why it is none of the laboratory's, or what came of it. */
const resultOf = ({ thuocTrachNhiem, lyDoKhongThuoc, ketQuaDieuTra }: Complaint) =>
  (thuocTrachNhiem === false && lyDoKhongThuoc) || ketQuaDieuTra

/**
 * An empty text still gives the heading and an empty box, so the sheet keeps its layout when a
 * part has not been filled in.
 */
const box = (title: string, text: string) =>
  html`<h2>${title}</h2>
    <div class="box">${text}</div>`

/**
 * The overloads tie `kind` to the type of the record, so 'kp' together with a complaint does not
 * compile. The casts inside rest on that pairing.
 */
export function printOne(kind: 'kn', one: Complaint): void
export function printOne(kind: 'kp', one: NonconformingWork): void
export function printOne(kind: 'kn' | 'kp', one: Complaint | NonconformingWork) {
  // The branch has to return: without it the code below would go on and print the same complaint
  // as a sheet for nonconforming work.
  if (kind === 'kn') {
    // TypeScript does not narrow `one` by testing `kind`, since they are separate parameters,
    // hence the cast.
    const row = one as Complaint
    // The sheet is dated by the day of the notice. Its result box goes through `resultOf`: a
    // complaint outside the laboratory's responsibility prints the reason, and if no reason was
    // written, the findings of the investigation. In the last box blank parts are dropped before
    // the join, so a missing day or manner leaves no loose dash.
    return printRegister({
      title: 'Phiếu xử lý khiếu nại',
      name: `Phiếu ${row.so}`,
      subtitle: `ISO/IEC 17025 §7.9 — Số ${row.so}`,
      form: 'KT-KHN',
      signedOn: row.ngayThongBao,
      signs: ['Người điều tra', 'Người phê duyệt'],
      body: html`${factsTable([
        ['Ngày nhận', showDay(row.ngayNhan)],
        ['Kênh tiếp nhận', label(KENH, row.kenh)],
        ['Người khiếu nại', row.nguoiKhieuNai],
        ['Liên hệ', row.lienHe],
        ['Thuộc trách nhiệm của phòng', decisionText(row.thuocTrachNhiem)],
        ['Số phiếu HĐKP', row.maHDKP],
        ['Người điều tra', row.nguoiDieuTra],
        ['Người phê duyệt', row.nguoiPheDuyet],
      ])}
      ${box('Nội dung khiếu nại', row.noiDung)} ${box('Phiếu kết quả, mẫu liên quan', row.hoSoLienQuan)}
      ${box('Kết quả điều tra', resultOf(row))} ${box('Nguyên nhân', row.nguyenNhan)} ${box('Biện pháp', row.bienPhap)}
      ${box('Thông báo kết quả', [showDay(row.ngayThongBao), row.hinhThucThongBao].filter(Boolean).join(' — '))}`,
    })
  }
  const row = one as NonconformingWork
  // The three answers depend on one another, so they come from the shared rule and not from the
  // raw fields. Released, recalled and notice undecided gives 'Có' and 'chưa kết luận'; not
  // released gives '—' for both, even if `thuHoi` still says true.
  const { recall, notice, action } = decisionsOf(row)
  // Dated by the day on which work was allowed to go on. The level is looked up in a table that
  // also has an entry for the empty value, so an unclassified record says so in words.
  printRegister({
    title: 'Phiếu xử lý công việc không phù hợp',
    name: `Phiếu ${row.so}`,
    subtitle: `ISO/IEC 17025 §7.10 — Số ${row.so}`,
    form: 'KT-SKPH',
    signedOn: row.ngayChoPhep,
    signs: ['Người phát hiện', 'Người cho phép tiếp tục'],
    body: html`${factsTable([
      ['Ngày phát hiện', showDay(row.ngayPhatHien)],
      ['Người phát hiện', row.nguoiPhatHien],
      ['Công đoạn', label(KP_CONGDOAN, row.congDoan)],
      ['Mức độ', { nhe: 'Nhẹ', nang: 'Nặng', '': 'chưa phân loại' }[row.mucDo]],
      ['Đã phát hành kết quả', decisionText(row.daPhatHanh)],
      ['Thu hồi báo cáo', recall],
      ['Thông báo khách hàng', notice],
      ['Hành động khắc phục', action],
    ])}
    ${box('Mô tả', row.moTa)} ${box('Đánh giá mức độ nghiêm trọng', row.danhGiaMucDo)}
    ${box('Hành động tức thời', row.hanhDongTucThoi)} ${box('Nguyên nhân', row.nguyenNhan)}
    ${box('Biện pháp', row.bienPhap)}
    ${box('Cho phép tiếp tục công việc', [row.nguoiChoPhep, showDay(row.ngayChoPhep)].filter(Boolean).join(' — '))}`,
  })
}

/**
 * Prints the rows as they are handed over: choosing the year and sorting are left to the caller.
 * The overloads pair the kind with its row type, as in `printOne`.
 */
export function printBook(kind: 'kn', rows: readonly Complaint[], year: string): void
export function printBook(kind: 'kp', rows: readonly NonconformingWork[], year: string): void
export function printBook(kind: 'kn' | 'kp', rows: readonly (Complaint | NonconformingWork)[], year: string) {
  // With '2026' the subtitle ends in ' — Năm 2026'. An empty year, meaning no filter, leaves
  // `tail` empty and the subtitle names no year.
  const tail = year && ` — Năm ${year}`
  const common = { wide: true, signs: ['Người lập', 'Lãnh đạo phòng'] }
  // Returns for the same reason as in `printOne`: the other book follows below.
  if (kind === 'kn')
    return printRegister({
      ...common,
      title: 'Sổ theo dõi khiếu nại',
      subtitle: `ISO/IEC 17025 §7.9${tail}`,
      form: 'KT-KHN',
      body: printTable(rows as readonly Complaint[], [
        { label: 'Số phiếu', show: ({ so }) => so },
        { label: 'Ngày nhận', show: ({ ngayNhan }) => showDay(ngayNhan), centred: true },
        { label: 'Người khiếu nại', show: ({ nguoiKhieuNai }) => nguoiKhieuNai },
        { label: 'Nội dung', show: ({ noiDung }) => noiDung },
        { label: 'Thuộc TN phòng', show: ({ thuocTrachNhiem }) => decisionText(thuocTrachNhiem), centred: true },
        { label: 'Kết quả', show: resultOf },
        { label: 'Ngày thông báo', show: ({ ngayThongBao }) => showDay(ngayThongBao), centred: true },
        { label: 'Trạng thái', show: ({ trangThai }) => label(KN_TT, trangThai) },
      ]),
    })
  // The recall and action columns use `decisionsOf` like the single sheet, so book and sheet word
  // the same record alike. Descriptions are passed on in full, whereas the list on the screen
  // shortens them.
  printRegister({
    ...common,
    title: 'Sổ theo dõi thử nghiệm không phù hợp',
    subtitle: `ISO/IEC 17025 §7.10${tail}`,
    form: 'KT-SKPH',
    body: printTable(rows as readonly NonconformingWork[], [
      { label: 'Số phiếu', show: ({ so }) => so },
      { label: 'Ngày phát hiện', show: ({ ngayPhatHien }) => showDay(ngayPhatHien), centred: true },
      { label: 'Công đoạn', show: ({ congDoan }) => label(KP_CONGDOAN, congDoan) },
      { label: 'Mô tả', show: ({ moTa }) => moTa },
      { label: 'Hành động tức thời', show: ({ hanhDongTucThoi }) => hanhDongTucThoi },
      { label: 'Thu hồi KQ', show: (row) => decisionsOf(row).recall, centred: true },
      { label: 'HĐKP', show: (row) => decisionsOf(row).action, centred: true },
      { label: 'Trạng thái', show: ({ trangThai }) => label(KP_TT, trangThai) },
    ]),
  })
}
