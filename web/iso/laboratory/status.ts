// The state of the laboratory's system, read from its registers when it is asked for and kept for some minutes.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { AUDIT_ROUNDS, EVALUATIONS, PT_ROUNDS } from '#records/laboratory-assurance'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { CHEMICALS, COMPLAINTS, REVIEWS, RISK_ROUNDS, SUPPLIERS } from '#records/laboratory-registers'
import { ISO_NCRS, OLDER_CORRECTIONS, OLDER_NONCONFORMING } from '#records/shared-register'
import { collection, db } from '#utils/db'
import { addDays, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { readMany, type Conditions } from '#utils/lists/whole-collection'
import { type LabRegisters, SOON, type StatusItem, statusItems } from './core/status-items'

export interface LabStatus {
  items: StatusItem[]
  /** "Thiết bị: …" for each register that could not be read. */
  errors: string[]
}
const MAX_AGE_MS = 300_000
/** After a failure nothing is read again by itself for so long. */
const RETRY_MS = 60_000

let status: LabStatus | undefined
let _labLoadedAt = 0
let failedAt = 0
let _labLoading: Promise<LabStatus | undefined> | undefined
export const labStatus = () => status
export const isLoading = () => !!_labLoading

type Read = [source: string, key: keyof LabRegisters, collection: string, ...narrowed: Conditions]
function reads(day: string): Read[] {
  const now = +day.slice(0, 4)
  const year = ['nam', 'in', [now, String(now)]] as const // registers hold the year as a number or a text
  // A doubtful result of December still waits in January.
  const twoYears = ['nam', 'in', [now, String(now), now - 1, String(now - 1)]] as const
  const limit = addDays(day, SOON)
  return [
    ['Thiết bị', 'devices', LAB_EQUIPMENT, ['nextCalibDate', '>', ''], ['nextCalibDate', '<=', limit]],
    ['Hoá chất', 'chemicals', CHEMICALS],
    ['Nhà cung cấp', 'suppliers', SUPPLIERS],
    ['Khiếu nại', 'complaints', COMPLAINTS, ['trangThai', 'in', ['moi', 'dieutra', 'dathongbao']]],
    ['Công việc KPH', 'olderWork', OLDER_NONCONFORMING, ['trangThai', 'in', ['moi', 'xuly']]],
    ['Đánh giá độ chính xác', 'evaluations', EVALUATIONS, ['overallResult', '==', 'fail']],
    ['Thử nghiệm thành thạo', 'ptRounds', PT_ROUNDS, twoYears],
    ['Rủi ro', 'riskRounds', RISK_ROUNDS, ['trangThai', '==', 'dangthuchien']],
    ['Xem xét lãnh đạo', 'reviews', REVIEWS, year],
    ['Đánh giá nội bộ PTN', 'auditRounds', AUDIT_ROUNDS, year],
    [
      'Hành động khắc phục (sổ cũ)',
      'olderActions',
      OLDER_CORRECTIONS,
      ['status', 'in', ['open', 'in_progress', 'submitted', 'rejected']],
    ],
    ['Sổ sự không phù hợp chung', 'shared', ISO_NCRS, ['domain', '==', 'lab17025']],
  ]
}

async function load(): Promise<LabStatus | undefined> {
  const [day, errors] = [today(), [] as string[]]
  const found: Record<string, unknown> = {}
  const all = reads(day)
  await Promise.all(
    all.map(async ([source, key, name, ...narrowed]) => {
      try {
        found[key] = (await readMany<object>(collection(db, name), narrowed)).map(({ id, data }) => ({ ...data, id }))
      } catch (error) {
        errors.push(`${source}: ${reasonOf(error)}`)
      }
    }),
  )
  try {
    if (errors.length === all.length) throw new Error(errors[0])
    status = { items: statusItems(found as LabRegisters, day), errors }
    _labLoadedAt = Date.now()
  } catch (error) {
    failedAt = Date.now()
    console.warn('[17025] tải tình trạng:', error)
  }
  return status
}

/** All who ask meanwhile get the same answer. */
export function loadLab17025Status(force = false): Promise<LabStatus | undefined> {
  if (_labLoading) return _labLoading
  if (!force && status && Date.now() - _labLoadedAt < MAX_AGE_MS) return Promise.resolve(status)
  _labLoading = load().finally(() => {
    _labLoading = undefined
    redraw()
  })
  return _labLoading
}

/** For views: the first reading, and one that failed again after a pause. */
export function loadOnce() {
  if (!status && !_labLoading && me.id && Date.now() - failedAt > RETRY_MS) void loadLab17025Status()
}

publish({ loadLab17025Status })
