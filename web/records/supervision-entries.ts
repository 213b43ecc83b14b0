// What supervisors find in the field, `giamsatMuEntries`: violations, and sheets on which the skill of a tapper was scored.
// Entries are only added, each by the person whose account it names.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const SUPERVISION_ENTRIES = 'giamsatMuEntries'

interface Entry {
  /** The day that it is about. */
  ngay: string
  /** Team and reception point, with their stored names of that time; a point and a worker may be left open. */
  doiId: string
  doiTen: string
  toId: string
  toTen: string
  congNhanId: string
  congNhan: string
  /** As typed. */
  lo: string
  soCay: number
  ghiChu: string
  nguoiNhap: string
  uid: string
  createdAt: StoredDate
  createdAtMs: number
}

export interface ViolationEntry extends Entry {
  loai?: undefined
  /** Kinds that were seen; none: the work passed. */
  viPham: string[]
}

export interface InspectedTree {
  /** From 1. */
  stt: number
  /** Three depths in mm. */
  doSau: (number | null)[]
  /** Bark consumption in cm. */
  haoDamCm: number | null
  /** Codes of the ticked faults. */
  loi: string[]
}

export interface InspectionEntry extends Entry {
  loai: 'kiemtra'
  phanCao: string
  /** Cut type: "ngua_ns", "ngua_ts", or one that begins with "up". */
  mieng: string
  /** Tapping age: years 1 and 2, or later. */
  tuoiCao: '12' | '3'
  /** Rhythm: "d3", "d4" … */
  nhip: string
  /** Panel number; none for face-down cuts. */
  bangCao: number | null
  bo2: boolean
  cay: InspectedTree[]
  diemTru: number
  xepLoai: string
  /** By fault, also the classes of depth: the trees that have it. */
  demLoi: Record<string, number>
  /** The company's notice on which the scale rests. */
  vanBan: string
}

export type SupervisionEntry = ViolationEntry | InspectionEntry

export const SUPERVISION_ENTRY_FIELDS: Declaration<ViolationEntry & Pick<InspectionEntry, 'diemTru'>> = {
  name: SUPERVISION_ENTRIES,
  holds: {
    ngay: { is: 'day', label: 'Ngày', from: '2020-01-01', ahead: 1, usualPast: 60 },
    soCay: { is: 'number', label: 'Số cây đã xem', unit: 'cây', min: 0, max: 20_000, usual: [0, 1000], whole: true },
    diemTru: { is: 'number', label: 'Điểm trừ', min: 0, max: 1000 },
  },
  lists: ['viPham'],
  lacking: { viPham: [], toTen: '', lo: '', congNhan: '' },
}

/** What a form knows; the rest is added when it is stored. */
export type NewEntry<Kind = SupervisionEntry> = Kind extends unknown ? Omit<Kind, 'createdAt' | 'createdAtMs'> : never
