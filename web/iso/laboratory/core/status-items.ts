// Where the laboratory's system needs attention, from its registers.
import type { Nonconformity } from '#records/iso-audits'
import type { CorrectiveAction } from '#records/corrective-actions'
import type { AuditRound, Evaluation, PtRound } from '#records/laboratory-assurance'
import type { LabDevice } from '#records/laboratory-devices'
import type { Chemical, Complaint, ManagementReview, RiskRound, Supplier } from '#records/laboratory-registers'
import type { Moved } from '#records/shared-register'
import { addDays, showDay } from '#utils/dates'
import { expiryOf, reviewDue } from '#chatluong/laboratory-expiry'

type Rows<Row> = (Row & { id: string; deleted?: boolean })[]
/** A register that could not be read is missing: nothing is told of it. */
export interface LabRegisters {
  /**
   * Expected to be narrowed already by the query in status.ts, to devices with a calibration date
   * no later than SOON days ahead; statusItems does not test that upper limit again.
   */
  devices?: Rows<LabDevice>
  chemicals?: Rows<Chemical>
  suppliers?: Rows<Supplier>
  /**
   * Only complaints still open are asked for, so each row that is not deleted counts without a
   * look at its state. The same holds for failed evaluations and for risk rounds in progress.
   */
  complaints?: Rows<Complaint>
  olderWork?: Rows<Moved & { so?: string }>
  evaluations?: Rows<Evaluation>
  /** Also those of the year before. */
  ptRounds?: Rows<PtRound>
  riskRounds?: Rows<RiskRound>
  reviews?: Rows<ManagementReview>
  auditRounds?: Rows<AuditRound>
  olderActions?: Rows<Moved & Partial<CorrectiveAction>>
  shared?: Rows<Nonconformity>
}
export interface StatusItem {
  label: string
  /**
   * Length of the list, or 0 for a yearly duty not yet done, which the dialog shows without a
   * number.
   */
  n: number
  sub?: string
  list?: string[]
}

/**
 * Also sets how far ahead status.ts asks for devices, so the query and the label "trong 30 ngày"
 * stay in step.
 */
export const SOON = 30
/** From this month on, what has to happen once a year and has not is told. */
const LATE_IN_YEAR = '10'

/**
 * Works on the given rows and day alone. Days are compared as texts, which is right only for the
 * form year-month-day with leading zeros. The order of the calls below is the order on the screen.
 */
export function statusItems(from: LabRegisters, day: string): StatusItem[] {
  const items: StatusItem[] = []
  const tell = (label: string, rows: readonly string[], sub?: string) => {
    if (rows.length) items.push({ label, n: rows.length, sub, list: [...rows] })
  }
  // A missing register becomes an empty list here, and tell then adds nothing for it.
  const kept = <Row extends { deleted?: boolean }>(rows: readonly Row[] = []) => rows.filter(({ deleted }) => !deleted)
  const limit = addDays(day, SOON)
  const soon = `trong ${SOON} ngày`

  const devices = kept(from.devices).filter(({ status }) => status !== 'broken')
  const deviceName = ({ code, name }: LabDevice) => code || name || ''
  const calibration = ({ nextCalibDate }: LabDevice) => String(nextCalibDate ?? '')
  // A device due on the day itself is already counted as overdue, whereas a chemical that ends on
  // the day is still among those that end soon.
  tell('Thiết bị quá hạn hiệu chuẩn', devices.filter((one) => calibration(one) <= day).map(deviceName))
  tell('Thiết bị sắp đến hạn hiệu chuẩn', devices.filter((one) => calibration(one) > day).map(deviceName), soon)

  const bottles = kept(from.chemicals)
    .filter(({ daHuy }) => !daHuy)
    .flatMap((one) => {
      // Bottles without a known last day drop out here and appear in neither list.
      const end = expiryOf(one)?.day
      return end ? [{ text: `${one.ten} (${showDay(end)})`, end }] : []
    })
  const texts = (rows: typeof bottles) => rows.map(({ text }) => text)
  tell('Hóa chất, chất chuẩn hết hạn', texts(bottles.filter(({ end }) => end < day)))
  tell('Hóa chất, chất chuẩn sắp hết hạn', texts(bottles.filter(({ end }) => end >= day && end <= limit)), soon)

  const suppliers = kept(from.suppliers)
  const names = (rows: readonly Supplier[]) => rows.map(({ ten }) => ten)
  tell('Nhà cung cấp chưa được phê duyệt', names(suppliers.filter(({ daPheDuyet }) => !daPheDuyet)))
  // Suppliers not yet approved are left out, as they are told of in the item before; so nobody
  // stands in both.
  const due = (one: Supplier) => one.daPheDuyet && !!reviewDue(one) && reviewDue(one) <= day
  tell('Nhà cung cấp đến hạn đánh giá lại', names(suppliers.filter(due)))
  tell(
    'Khiếu nại chưa đóng',
    kept(from.complaints).map(({ so }) => so),
  )

  const open = kept(from.shared).filter(({ status }) => status !== 'closed')
  const codes = (rows: readonly Nonconformity[]) => rows.map(({ ncrCode, id }) => ncrCode || id)
  // Rows already moved to the shared register are counted there; without this they would be told
  // twice.
  const left = <Row extends Moved>(rows: readonly Row[] = []) => rows.filter((one) => !one.migratedToIsoNCRs)
  const work = open.filter(({ labKind }) => labKind === 'nonconforming')
  tell('Công việc không phù hợp chưa đóng', [
    ...codes(work),
    ...left(kept(from.olderWork)).map(({ so, id }) => so || id),
  ])
  // The exact opposite of the test for work, so each open row of the shared register falls in one
  // of the two items, and one without a kind counts as an action.
  const actions = open.filter(({ labKind }) => labKind !== 'nonconforming')
  // Counts rows of the shared register only. A row without a due date, or due on the day itself,
  // is not late.
  const late = actions.filter(({ dueDate }) => dueDate && dueDate < day).length
  tell(
    'Hành động khắc phục chưa đóng',
    [...codes(actions), ...left(kept(from.olderActions)).map(({ carCode, id }) => carCode || id)],
    late ? `${late} phiếu quá hạn` : undefined,
  )

  tell(
    'Đánh giá tay nghề không đạt, chưa lập hành động khắc phục',
    kept(from.evaluations)
      .filter(({ correctiveActionId }) => !correctiveActionId)
      .map(({ indicator, evalDate }) => `${indicator} (${showDay(evalDate)})`),
  )
  // One round can give several entries, one for each doubtful criterion that has no corrective
  // action yet.
  tell(
    'Kết quả thử nghiệm thành thạo đáng ngờ, chưa lập hành động khắc phục',
    kept(from.ptRounds).flatMap(({ nam, dot, chiTieu }) =>
      chiTieu
        .filter(({ kyHieu, correctiveActionId }) => (kyHieu === '1*' || kyHieu === '2*') && !correctiveActionId)
        .map(({ ma }) => `${ma} (đợt ${dot}/${nam})`),
    ),
  )
  tell(
    'Đợt nhận diện rủi ro đang thực hiện',
    kept(from.riskRounds).map(({ maDot, id }) => maDot || id),
  )

  // Undefined stands for a register that could not be read, an empty list for one with nothing in
  // it; only the second may be told as a duty not done. Proficiency rounds are narrowed to the
  // current year because those of the year before are read too, and the year is compared as text
  // since it may be stored as a number.
  const yearly: [rows: readonly unknown[] | undefined, label: string][] = [
    [
      from.ptRounds && kept(from.ptRounds).filter(({ nam }) => String(nam) === day.slice(0, 4)),
      'Chưa tham gia thử nghiệm thành thạo',
    ],
    [from.reviews && kept(from.reviews), 'Chưa có xem xét của lãnh đạo về phòng thử nghiệm'],
    [
      from.auditRounds && kept(from.auditRounds).filter(({ loai }) => loai !== 'benngoai'),
      'Chưa đánh giá nội bộ phòng thử nghiệm',
    ],
  ]
  // Two-digit months compare rightly as texts: '09' is below '10', so on 30 September nothing is
  // told and on 1 October it is.
  if (day.slice(5, 7) >= LATE_IN_YEAR)
    for (const [rows, label] of yearly)
      if (rows && !rows.length) items.push({ label, n: 0, sub: `năm ${day.slice(0, 4)}` })
  return items
}
