// The books of centrifuged latex as workbooks, laid out like their paper forms.
import { showToast } from '#components/toast'
import { latexTests } from '#chatluong/sheets/core/latex'
import { sampleStatusTexts } from '#chatluong/samples/core/sample-book'
import { formCodeLines, loadFormTemplates, templateList } from '#chatluong/frame/form-templates'
import { loadLibrary } from '#chatluong/frame/libraries'
import { latexReceiptList, latexReceiveLog, latexSampleList, latexSamples } from './samples'
import { showDay, today } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'

type Report = Omit<Parameters<typeof BaoCaoExcel.xuat>[0], 'maBM'>

async function write(list: { load: () => Promise<boolean> }, form: string, appendix: string, report: () => Report) {
  try {
    await loadLibrary('excel')
  } catch {
    return // has been told
  }
  await list.load() // the book has what others have entered meanwhile
  const made = report()
  if (!made.dong.length) return showToast('Không có dữ liệu để xuất', 'warning')
  if (!templateList.fresh) await loadFormTemplates()
  await BaoCaoExcel.xuat({ ...made, maBM: formCodeLines(form, appendix) })
  showToast('Đã xuất file Excel!', 'success')
}

const results: Partial<Record<string, string>> = { passed: 'Đạt', failed: 'Không đạt' }

export const exportLatexReceiveLog = () =>
  write(latexReceiptList, 'PL6', 'Phụ lục 6', () => ({
    tenTep: `SoNhanMauLatex_PL6_${today()}.xlsx`,
    sheet: 'So nhan mau Latex PL6',
    huong: 'doc',
    tieuDe: 'SỔ NHẬN MẪU KIỂM NGHIỆM LATEX',
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Ngày nhận', rong: 11, kieu: 'ma' },
      { ten: 'Loại latex cô đặc', rong: 16, kieu: 'chu' },
      { ten: 'Số lô NM', rong: 12, kieu: 'ma' },
      { ten: 'Thể tích lô (lít)', rong: 11, kieu: 'so' },
      { ten: 'Người giao', rong: 15, kieu: 'chu' },
      { ten: 'Người nhận', rong: 15, kieu: 'chu' },
      { ten: 'Ghi chú', rong: 16, kieu: 'chu', xuong: true },
    ],
    dong: latexReceiveLog.map(({ receiveDate, latexType, batchNM, volume, sender, receiver, note }, at) => [
      at + 1,
      showDay(receiveDate),
      latexType,
      batchNM,
      volume ?? '',
      sender ?? '',
      receiver ?? '',
      note ?? '',
    ]),
  }))

export const exportLatexSamples = () =>
  write(latexSampleList, 'PL9', 'Phụ lục 9', () => ({
    tenTep: `SoSoanMauLatex_PL9_${today()}.xlsx`,
    sheet: 'So soan mau Latex PL9',
    huong: 'ngang',
    tieuDe: 'SỔ SOẠN MẪU LATEX',
    ghiChu: ['Ký hiệu: x = chỉ tiêu được giao kiểm nghiệm.'],
    cot: [
      { ten: 'STT', rong: 4.5, kieu: 'stt' },
      { ten: 'Ngày soạn', rong: 10, kieu: 'ma' },
      { ten: 'Số lô NM', rong: 10, kieu: 'ma' },
      { ten: 'Số lô P.KN', rong: 10, kieu: 'ma' },
      { ten: 'Hạng dự kiến', rong: 9, kieu: 'ma' },
      ...latexTests.map(([, ten]): ReportColumn => ({
        ten,
        nhom: 'CHỈ TIÊU KIỂM NGHIỆM',
        rong: ten.length > 4 ? 6.5 : 5,
        kieu: 'ma',
      })),
      { ten: 'Nơi lưu mẫu', rong: 11, kieu: 'chu', xuong: true },
      { ten: 'Người soạn', rong: 14, kieu: 'chu' },
      { ten: 'Trạng thái', rong: 12, kieu: 'ma', xuong: true },
      { ten: 'Kết quả', rong: 8, kieu: 'ma' },
      { ten: 'Ghi chú', rong: 14, kieu: 'chu', xuong: true },
    ],
    dong: latexSamples.map((sample, at) => [
      at + 1,
      showDay(sample.sampleDate),
      sample.batchNM ?? '',
      sample.batchPKN ?? '',
      sample.grade ?? '',
      ...latexTests.map(([flag]) => (sample[flag] ? 'x' : '')),
      sample.storage ?? '',
      sample.preparer ?? '',
      sampleStatusTexts[sample.status ?? 'pending'] ?? sample.status,
      results[sample.result ?? ''] ?? '',
      sample.note ?? '',
    ]),
  }))
