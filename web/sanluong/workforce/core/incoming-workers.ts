// People of a workbook beside those of the register: who works here already, whose days cannot be, and what a file changes.
import { hasLeft, type Worker, WORKER_DAYS_FIELDS } from '#records/workers'
import { doiName } from '#sanluong/core/names'
import { faultsOf } from '#utils/documents/declared'
import { plainCode, unaccented } from '#utils/text'
import { FILE_LABELS, HOSO_FIELDS, isPersonalField } from './file-fields'
import { type FileRecord, registerFieldsOf } from './file-sheet'
import type { ImportRow } from './worker-sheet'

type Newcomer = Pick<ImportRow, 'ten' | 'ngaySinh' | 'ngayVao'> & { idphongban?: string }
/**
 * Who of the workbook works here already, by name and birthday; without a birthday by name and unit: that of his row, else
 * `unit`. Seasonal workers who have left come back under a new code.
 */
export function alreadyHere<Row extends Newcomer>(
  rows: readonly Row[],
  unit: string,
  register: readonly Worker[],
  day: string,
) {
  const nameOf = (name: string | undefined) => plainCode(name).toLowerCase()
  const namesakes = new Map(rows.map(({ ten }): [string, Worker[]] => [nameOf(ten), []]))
  for (const one of register) namesakes.get(nameOf(one.ten_nhanvien))?.push(one)
  return rows.filter(({ ten, ngaySinh, ngayVao, idphongban = unit }) =>
    namesakes
      .get(nameOf(ten))!
      .some(
        (one) =>
          !hasLeft(one, ngayVao || day) &&
          (ngaySinh && one.ngay_sinh ? ngaySinh === one.ngay_sinh.slice(0, 10) : one.idphongban === idphongban),
      ),
  )
}

interface Incoming {
  now: Partial<Worker>
  /** What is stored of him stays, right or not. */
  known?: Worker
}
const daysOf = (workers: readonly Incoming[], doubts: boolean) =>
  workers.flatMap(({ now, known }) => {
    const changes = Object.fromEntries(
      Object.entries(now).filter(([key, value]) => value !== (known as Record<string, unknown> | undefined)?.[key]),
    )
    return faultsOf(WORKER_DAYS_FIELDS, changes, undefined, { ...known, ...now })
      .filter(({ unlikely }) => !!unlikely === doubts)
      .map(({ text }) => `${now.ten_nhanvien || now.idnhanvien || '?'}: ${text}`)
  })

/** What the server would refuse of a workbook, by person; '' for none. */
export function impossibleDays(workers: readonly Incoming[]): string {
  const faults = daysOf(workers, false)
  return faults.length ? `Chưa ghi gì. Sửa trong file rồi nhập lại:\n${firstLines(faults)}` : ''
}
/** What hardly can be, to be asked about once. */
export function unlikelyDays(workers: readonly Incoming[]): string[] {
  const doubts = daysOf(workers, true)
  return doubts.length ? [firstLines(doubts)] : []
}

/** Lines for a person to read, the first eight of them. */
export const firstLines = (lines: readonly string[]) =>
  lines.slice(0, 8).join('\n') + (lines.length > 8 ? `\n… và ${lines.length - 8} chỗ nữa` : '')

/** A row of a workbook of personnel files, and what is stored of the person. */
export interface ComparedFile {
  record: FileRecord
  /** As the register writes it. */
  maNV: string
  worker?: Worker & { id: string }
  file?: Record<string, unknown>
  /** What of the row is news to the register, and where it puts the person. */
  news: FileRecord
  place: Pick<Worker, 'idphongban' | 'idbophan'>
}

/** What the file alone holds, not the register of workers. */
const OWN_FIELDS = HOSO_FIELDS.map(([, key]) => key).filter(
  (key) => !isPersonalField(key) && !/^(maNV|hoTen|phongBan|boPhan|chucVu|tvTu|ngayChinhThuc|ngayNghi)$/.test(key),
)

/** Empty cells empty what is stored: right for who has left production, wrong for a column that nobody filled. */
function lostOf({ record, maNV, worker, file, news, place }: ComparedFile): string[] {
  const now = registerFieldsOf(news)
  const lost = [
    worker?.idphongban && place.idphongban === '' && `không còn thuộc ${doiName(worker.idphongban)}`,
    worker?.ngay_vao_lam && now.ngay_vao_lam === '' && 'mất ngày vào làm',
    worker?.ngay_nghi_viec && now.ngay_nghi_viec === '' && 'mất ngày nghỉ việc',
    worker?.chuc_vu && now.chuc_vu === '' && 'mất chức vụ',
    ...OWN_FIELDS.map((key) => record[key] === '' && !!file?.[key] && `mất ${FILE_LABELS[key]!.toLowerCase()}`),
  ]
  return lost.flatMap((text) => (text ? [`${maNV}: ${text}`] : []))
}

/** Personal data are not read for an import: of these only the empty cells are known. */
function emptied(people: readonly ComparedFile[]) {
  const personal = HOSO_FIELDS.map(([, key]) => key).filter(isPersonalField)
  const filled = people.filter(({ record }) => personal.some((key) => record[key]))
  return personal.flatMap((key) => {
    const count = filled.filter(({ record }) => record[key] === '').length
    return count ? [`${FILE_LABELS[key]}: ${count} ô trống, số đang lưu của những người này sẽ bị xoá`] : []
  })
}

/** What somebody should look at before these files are stored, the gravest first. */
export function doubtsOf(
  people: readonly ComparedFile[],
  register: readonly Worker[],
  day: string,
  { panelsOf, seesPersonalData }: { panelsOf: (code: string) => number; seesPersonalData: boolean },
): string[] {
  // A file whose codes have slipped by a row would give everybody another one's data.
  const renamed = people.flatMap(({ record: { maNV, hoTen }, worker }) => {
    const before = worker?.ten_nhanvien
    return hoTen && before && unaccented(before) !== unaccented(hoTen) ? [`${maNV}: ${before} → ${hoTen}`] : []
  })
  const unknown = people.flatMap(({ record, maNV, worker, file, place: { idphongban = '' } }) => {
    const { hoTen: ten = '', ngaySinh = '', ngayChinhThuc, tvTu = '' } = record
    return worker || file ? [] : [{ maNV, ten, ngaySinh, ngayVao: ngayChinhThuc || tvTu, idphongban }]
  })
  const named = unknown.filter(({ ten }) => ten)
  // Whoever moves by the worker's own form gives them up; a file may be wrong for hundreds, and would free them for good.
  const holders = people.flatMap(({ maNV, worker, place: { idphongban: next } }) => {
    const panels = worker?.idphongban && next !== undefined && next !== worker.idphongban && panelsOf(maNV)
    return panels ? [`${maNV}: ${doiName(worker.idphongban)} → ${doiName(next) || '—'}, ${panels} phần cạo`] : []
  })
  const nameOf = ({ maNV, ten }: (typeof unknown)[number]) => `${maNV}: ${ten}`
  const fresh = unknown.length < people.length ? unknown.map(nameOf) : []
  const first = (lines: readonly string[], what: string) =>
    lines.length ? [`${lines.length} ${what}:`, ...lines.slice(0, 3)] : []
  return [
    ...(renamed.length ? ['Mã đang có tên khác, kiểm lại:', ...renamed.slice(0, 5)] : []),
    ...(seesPersonalData ? emptied(people) : []),
    // Under two codes a person stands on each list twice, and his latex is split.
    ...first(
      alreadyHere(named, '', register, day).map(nameOf),
      'mã mới trùng họ tên, ngày sinh với người đang làm dưới mã khác, kiểm lại kẻo một người có hai mã',
    ),
    ...first(fresh, 'mã chưa có trong danh mục, sẽ thành người mới'),
    ...first(people.flatMap(lostOf), 'chỗ đang có số liệu sẽ bị xoá vì ô trong file trống hoặc không khớp'),
    ...first(holders, 'người chuyển đội vẫn đứng tên phần cạo ở đội cũ, nhập xong hãy giao lại cho người khác'),
  ]
}
