// An audit round on paper: who looked at what, and what was found.
import { html } from 'lit-html'
import type { AuditRound } from '#records/laboratory-assurance'
import { auditPeriod, findingLevel, auditName, auditKind, sheetOf } from '#chatluong/assurance/core/audits-rules'
import { factsTable, printRegister, printTable } from '#chatluong/register-frame/register-print'
import { corrections } from './assurance-books'

/**
 * lead comes from leadOf() in audits.ts: the outside body or the name of the leader. The sheet
 * numbers are looked up in corrections.rows as they stand, which is why printAudit() loads them
 * first; a finding without a sheet gets no number.
 */
export function printRound(round: AuditRound, lead: string) {
  const outside = auditKind(round) === 'benngoai'
  // An internal audit is signed by its leader, whose name goes along with the title. For an
  // outside one lead is an organisation, so it stands among the facts but not among the
  // signatures.
  printRegister({
    title: outside ? 'Tổng hợp đợt đánh giá bên ngoài' : 'Tổng hợp đợt đánh giá nội bộ',
    subtitle: `ISO/IEC 17025 §8.8 — ${auditName(round)}`,
    wide: true,
    signs: outside ? ['Người lập', 'Lãnh đạo phòng'] : [['Trưởng đoàn đánh giá', lead], 'Lãnh đạo phòng'],
    body: html`${factsTable([
      ['Thời gian', auditPeriod(round)],
      [outside ? 'Tổ chức đánh giá' : 'Trưởng đoàn', lead],
      ['Phạm vi', round.phamVi],
      ['Thành viên đoàn', round.thanhVien],
    ])}
    ${printTable(round.phatHien, [
      { label: 'Mã', show: ({ ma }) => ma, centred: true },
      { label: 'Mức', show: ({ mucDo }) => findingLevel(mucDo).nhan, centred: true },
      { label: 'Điều khoản', show: ({ dieuKhoan }) => dieuKhoan, centred: true },
      { label: 'Bộ phận', show: ({ boPhan }) => boPhan },
      { label: 'Mô tả phát hiện', show: ({ moTa }) => moTa },
      { label: 'Số phiếu', show: (one) => sheetOf(round.id, one, corrections.rows)?.carCode, centred: true },
    ])}
    ${round.ghiChu ? html`<p>${round.ghiChu}</p>` : ''}`,
  })
}
