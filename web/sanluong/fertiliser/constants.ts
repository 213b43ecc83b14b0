// What the fertiliser programme presumes. For the company to confirm: doses, prices and the wording of kinds and states.
import type { ApprovalState, GardenClass, WorkItem } from '#records/fertiliser'

/** The four kinds, as records hold them. */
export const TEN = ['Urê (U)', 'Lân (L)', 'Kali (K)', 'Hữu cơ vi sinh (HCVS)'] as const
export const FERTILISER_LETTERS = ['U', 'L', 'K', 'H'] as const
export const APPLICATIONS = [
  { value: '1', label: 'Lần 1' },
  { value: '2', label: 'Lần 2' },
]
/** Kilograms in a bag. */
export const BAG_KG = 50
export const GARDEN_CLASSES: readonly GardenClass[] = ['KD', 'KTCB', 'TM-TC']
export const GARDEN_GROUP_NAMES = { KD: 'KD', KTCB: 'KTCB / TM-TC' } as const

/** A structure that says: not fertilised this year. */
export const KHONG_BON = 'Không bón'

export const WORK_ITEMS: readonly { key: WorkItem; label: string; kinds: readonly number[] }[] = [
  { key: 'vc1', label: 'Vô cơ lần 1', kinds: [0, 1, 2] },
  { key: 'vc2', label: 'Vô cơ lần 2', kinds: [0, 1, 2] },
  { key: 'hcvs', label: 'HCVS cả năm', kinds: [3] },
]

export const TRANG_THAI: Record<ApprovalState, { label: string; look: string }> = {
  lap: { label: 'Đang lập', look: 'k-st' },
  cho: { label: 'Chờ duyệt', look: 'k-st warn' },
  duyet: { label: 'Đã duyệt — khóa', look: 'k-st ok' },
}

/** Kilograms of the inorganic kinds per hectare, by the technical procedure. */
export const QTKT_MD: readonly number[] = [130, 250, 130]
/** Kilograms of each kind per hectare in one application: more is asked about. */
export const USUAL_DOSES: readonly number[] = [300, 500, 300, 2000]
/** Đồng per kilogram. */
export const DON_GIA_MD: readonly number[] = [11500, 4200, 12500, 5800]
export const HE_SO_MD = 1
export const PP_MD: readonly string[] = ['Thủ công', 'Cơ giới']
/** Percent of its area that a team may fertilise where nobody has said it. */
export const DEFAULT_SHARE = 100
