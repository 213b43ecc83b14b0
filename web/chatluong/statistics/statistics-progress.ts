// How far the laboratory is with its samples, as a workbook.
import { showToast } from '#components/toast'
import type { LabSample } from '#records/laboratory-samples'
import { loadLibrary } from '#chatluong/frame/libraries'
import { factoryFullName } from '#chatluong/frame/organisation'
import { sampleStatus } from '#chatluong/samples/core/sample-book'
import { latexSampleList, latexSamples, sampleList, samples } from '#chatluong/samples/samples'
import { lotVerdicts } from '#chatluong/verdicts/verdict-year'
import { showDay, today } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'

/**
 * A status that is not listed here is shown as waiting.
 */
const states: Record<string, string> = { completed: 'Hoàn thành', testing: 'Đang KN' }

export async function exportStatsReport() {
  // Both books are read anew, and a single false stops the report, as its totals would otherwise
  // lack lots.
  const read = await Promise.all([sampleList, latexSampleList].map((list) => list.load()))
  if (read.includes(false)) throw new Error('Chưa đọc được sổ mẫu từ máy chủ. Kiểm tra mạng rồi thử lại.')
  // The status of an SVR sample is worked out here from the verdicts of its lot, on a copy, so the
  // row in the book keeps what it had. Latex samples below keep their stored status.
  const svr = samples
    .filter(({ deletedAt }) => !deletedAt)
    .map((sample) => ({ ...sample, status: sampleStatus(sample, lotVerdicts()) }))
  const latex = latexSamples.filter(({ deletedAt }) => !deletedAt)
  const all: (LabSample & { factory?: string; type?: string })[] = [
    ...svr,
    ...latex.map((sample) => ({ ...sample, type: 'Latex' })),
  ]
  // Tested before the library is fetched, so an empty book costs no download.
  if (!all.length) return showToast('Không có dữ liệu', 'warning')
  await loadLibrary('excel')
  // Waiting is what remains after these two, so a status unknown to both counts as waiting, as it
  // does in the rows. Of 10 lots with 6 completed and 3 in testing, 1 waits.
  const count = (status: string) => all.filter((one) => one.status === status).length
  const [done, testing] = [count('completed'), count('testing')]
  // The values of a row go by position and must keep the order of the columns. SVR samples need no
  // type of their own, since the row falls back to SVR.
  await BaoCaoExcel.xuat({
    tenTep: `BaoCaoChatLuong_${today()}.xlsx`,
    sheet: 'Bao cao chat luong',
    huong: 'doc',
    tieuDe: 'BÁO CÁO TÌNH HÌNH KIỂM NGHIỆM CHẤT LƯỢNG',
    phuDe: `Ngày lập ${showDay(today())}`,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Nhà máy', rong: 14, kieu: 'chu', xuong: true },
      { ten: 'Loại', rong: 8, kieu: 'ma' },
      { ten: 'Hạng', rong: 10, kieu: 'ma' },
      { ten: 'Lô NM', rong: 11, kieu: 'ma' },
      { ten: 'Lô P.KN', rong: 11, kieu: 'ma' },
      { ten: 'Ngày soạn mẫu', rong: 11, kieu: 'ma' },
      { ten: 'Trạng thái', rong: 13, kieu: 'ma' },
    ],
    dong: all.map(({ factory, type = 'SVR', grade, batchNM, batchPKN, prepDate, sampleDate, status = '' }, at) => [
      at + 1,
      factoryFullName(factory),
      type,
      grade,
      batchNM,
      batchPKN,
      showDay(prepDate || sampleDate),
      states[status] ?? 'Chờ',
    ]),
    ghiChu: [
      `Tổng ${all.length} lô (SVR ${svr.length} · Latex ${latex.length}): hoàn thành ${done} · đang kiểm nghiệm ${testing} · chờ ${all.length - done - testing}.`,
    ],
  })
  // Reached after the workbook is made; an error on the way leaves the function before this
  // message.
  showToast('Đã xuất báo cáo!', 'success')
}

publish({ exportStatsReport })
