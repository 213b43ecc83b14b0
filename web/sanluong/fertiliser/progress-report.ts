// The progress tables as a workbook in the form of the company's paper reports.
import { notify } from '#utils/notify'
import { BaoCaoExcel, type ReportSheet } from '#utils/papers/excel-report'
import { showDay, thisMoment, today } from '#utils/dates'
import { TEN } from './constants'
import { isDone, tienDo, totalProgress } from './progress'
import { loadWholeYear, SanluongBonPhan, screenState, teamName, programme } from './programme'

const SHEETS = { vc1: 'VoCo_L1', vc2: 'VoCo_L2', hcvs: 'HCVS' } as const

/** Up to this day; the progress view sets it. */
export const progressUntil = { day: '' }

function progressSheets(day: string, team: string): ReportSheet[] {
  const scope = team ? `Đội ${team} - ${teamName(team)}` : 'Toàn công ty'
  return tienDo(programme.cfg, programme.plans, programme.diary, day, team).hang.map(({ k, ten, loai, rows }) => {
    const rate = ({ plannedHa, appliedHa }: { plannedHa: number; appliedHa: number }) =>
      plannedHa > 0 ? (appliedHa / plannedHa) * 100 : 0
    const kilos = ({ plannedKg, appliedKg }: { plannedKg: number[]; appliedKg: number[] }) =>
      loai.flatMap((kind) => [plannedKg[kind]!, appliedKg[kind]!])
    const total = totalProgress(rows)
    return {
      sheet: SHEETS[k],
      huong: 'ngang',
      tieuDe: `THEO DÕI TIẾN ĐỘ BÓN PHÂN NĂM ${programme.nam}`,
      phuDe: `${ten} — đến ngày ${showDay(day)} · ${scope}`,
      donVi: 'Đơn vị tính: ha, kg',
      cot: [
        { ten: 'STT', rong: 5, kieu: 'stt' },
        { ten: 'Vườn cây', rong: 8, kieu: 'ma' },
        { ten: 'Đội', rong: 16, kieu: 'chu' },
        { ten: 'PP bón', rong: 10, kieu: 'chu' },
        { ten: 'Kế hoạch bón (ha)', rong: 10, kieu: 'so2' },
        { ten: 'Lũy kế bón (ha)', rong: 10, kieu: 'so2' },
        { ten: 'Tỷ lệ (%)', rong: 8, kieu: 'pt' },
        ...loai.flatMap((kind) =>
          ['KH', 'TH'].map((name) => ({ ten: name, nhom: `${TEN[kind]} (kg)`, rong: 9, kieu: 'so' as const })),
        ),
        { ten: 'Ghi chú', rong: 8, kieu: 'chu' },
      ],
      dong: rows.map((row, at) => [
        at + 1,
        row.vc,
        `${row.doi} - ${teamName(row.doi)}`,
        row.pp,
        row.plannedHa,
        row.appliedHa,
        rate(row),
        ...kilos(row),
        isDone(row) ? 'Xong' : '',
      ]),
      tong: { nhan: 'CỘNG', gia: ['', '', '', '', total.plannedHa, total.appliedHa, rate(total), ...kilos(total), ''] },
      ky: ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU'],
      ngay: thisMoment(),
    } satisfies ReportSheet
  })
}

export async function xuatExcel(kind: string) {
  if (kind !== 'td' || !(await loadWholeYear())) return
  const trang = progressSheets(progressUntil.day || today(), screenState.doi)
  const name = ['TienDoBonPhan', programme.nam, screenState.doi].filter(Boolean).join('_')
  if (await BaoCaoExcel.xuatNhieu({ tenTep: `${name}.xlsx`, trang })) notify('Đã xuất Excel!', 'success')
}

Object.assign(SanluongBonPhan, { xuatExcel })
