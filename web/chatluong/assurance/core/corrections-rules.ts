// Corrective actions: their kinds, states and numbers, and what the management system reads of them.
import { lacking } from '#chatluong/frame/core/lacking'
import type { CorrectionKind, CorrectionStatus, CorrectiveAction } from '#records/corrective-actions'
import { isDay } from '#utils/dates'
import { documentId } from '#utils/text'
import type { SharedFields, SharedStatus } from '#records/shared-register'

export const CAR_LOAI = {
  yhk: {
    label: 'Phiếu yêu cầu hành động khắc phục',
    short: 'Phiếu yêu cầu HĐKP',
    prefix: 'HĐKP-',
    book: 'Sổ theo dõi hành động khắc phục',
  },
  suachua: { label: 'Phiếu sửa chữa', short: 'Phiếu sửa chữa', prefix: 'SC-', book: 'Sổ theo dõi sửa chữa' },
} as const satisfies Record<CorrectionKind, object>
export const correctionKind = ({ loaiPhieu }: Pick<CorrectiveAction, 'loaiPhieu'>): CorrectionKind =>
  loaiPhieu === 'suachua' ? 'suachua' : 'yhk'

/** Where sheets come from. Those of audits name their round. */
export const CAR_NGUON: Readonly<Record<string, string>> = {
  audit_int: 'Đánh giá nội bộ',
  audit_ext: 'Đánh giá bên ngoài',
  PT: 'Thử nghiệm thành thạo',
  PL4: 'Đánh giá tay nghề',
  khieunai: 'Khiếu nại',
  kph: 'Công việc không phù hợp',
  other: 'Nguồn khác',
}
/** Offered by hand. */
export const CAR_NGUON_TAY = ['PT', 'PL4', 'khieunai', 'kph', 'other'] as const

/** Label, look, and the state in the shared register. */
export const CAR_TRANGTHAI: Record<CorrectionStatus, readonly [label: string, look: string, shared: SharedStatus]> = {
  open: ['Mới lập', 'k-st info', 'open'],
  in_progress: ['Đang khắc phục', 'k-st warn', 'corrective_action'],
  submitted: ['Đã báo cáo, chờ xác nhận', 'k-st warn', 'verifying'],
  rejected: ['Bị trả lại, làm lại', 'k-st bad', 'corrective_action'],
  accepted: ['Đã được chấp nhận', 'k-st ok', 'closed'],
  closed: ['Đã đóng', 'k-st ok', 'closed'],
}
const sharedStatus = (status: CorrectionStatus | undefined): SharedStatus =>
  CAR_TRANGTHAI[status || 'open']?.[2] ?? 'open'

/** "HĐKP-2025-007/QLCL": the seventh of "HĐKP-2025". */
export function placeOfSheet({ carCode = '' }: { carCode?: string }): [series: string, number: number] | undefined {
  const kind = Object.values(CAR_LOAI).find(({ prefix }) => carCode.startsWith(prefix))
  const [, year, number] = (kind && /-(\d{4})-(\d+)(?:\/.*)?$/.exec(carCode)) || []
  return kind && year ? [kind.prefix + year, Number(number)] : undefined
}

/** "HĐKP-2025-007/QLCL": the largest number of the kind in the year, and one. The unit behind it is no part of it. */
export function nextSheetNumber(
  kind: string,
  year: number,
  sheets: readonly Pick<CorrectiveAction, 'carCode'>[],
  unit = '',
) {
  const { prefix } = CAR_LOAI[kind === 'suachua' ? 'suachua' : 'yhk']
  const places = sheets.map((one) => placeOfSheet(one) ?? [])
  const numbers = places.map(([series, number = 0]) => (series === prefix + year ? number : 0))
  return `${prefix}${year}-${String(Math.max(0, ...numbers) + 1).padStart(3, '0')}${unit}`
}

/** The year in a sheet's number: sheets of an audit belong to its year. */
export const correctionYear = ({ carCode, createdDate = '' }: Pick<CorrectiveAction, 'carCode' | 'createdDate'>) =>
  /-(\d{4})-/.exec(carCode)?.[1] ?? createdDate.slice(0, 4)

/** Were both raised for the same finding, evaluation or result? */
export const isSameCause = (one: CorrectiveAction, other: CorrectiveAction) =>
  one.findingId
    ? one.findingId === other.findingId && one.auditRoundId === other.auditRoundId
    : !!one.sourceId &&
      one.sourceId === other.sourceId &&
      one.source === other.source &&
      (one.indicator || '') === (other.indicator || '')

/** One sheet for a cause: two windows that raise it make the same one. Undefined for sheets without a cause. */
export function causeId({ findingId, auditRoundId, source, sourceId, indicator }: CorrectiveAction) {
  const cause = findingId ? ['dg', auditRoundId, findingId] : sourceId ? [source, sourceId, indicator] : []
  return cause.length ? `hdkp_${documentId(cause.filter(Boolean).join('_'), '_')}` : undefined
}

/** What the management system reads of a sheet. */
export const sharedCorrection = (
  sheet: CorrectiveAction,
  personId: (name: string) => string,
): Omit<SharedFields, 'domain' | 'labKind' | 'standard'> => ({
  ncrCode: sheet.carCode || '',
  description: sheet.issueDescription || '',
  rootCause: sheet.rootCauseAnalysis || '',
  correctiveAction: sheet.bienPhap || sheet.ketQuaThucHien || '',
  dueDate: isDay(sheet.thoiGianHoanThanh) ? sheet.thoiGianHoanThanh : '', // some older ones say it in words
  verifyNote: sheet.evidence || '',
  severity: correctionKind(sheet) === 'suachua' ? 'minor' : 'major',
  assigneeUid: personId(sheet.nguoiThucHien || ''),
  labStatus: sheet.status || 'open',
  status: sharedStatus(sheet.status),
})

/** The laboratory's own fields as they are stored. */
export const storedCorrection = ({ status, ...fields }: Partial<CorrectiveAction>) =>
  status === undefined ? fields : { ...fields, labStatus: status || 'open', status: sharedStatus(status) }

export const isSigned = (sheet: Pick<CorrectiveAction, 'tepDaKy'> | undefined) => !!sheet?.tepDaKy?.length
export const isPending = ({ status }: CorrectiveAction) => sharedStatus(status) !== 'closed'

/** What an auditor looks for on a request that is done. */
export const lackingOf = ({ rootCauseAnalysis, bienPhap, actionsText, evidence, tepBangChung }: CorrectiveAction) =>
  lacking([
    [rootCauseAnalysis, 'nguyên nhân'],
    [bienPhap || actionsText, 'biện pháp'],
    [evidence || tepBangChung?.length, 'bằng chứng hoàn thành'],
  ]).join(', ')
