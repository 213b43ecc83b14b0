// What people found on their way through a lot: `sanluong_giamsat`. Checks of fertiliser and of farm work stand there too,
// with a `loai` and fields of their own. Times are ISO texts.

import type { Declaration } from './declaration'
import type { FertiliserAmounts } from './fertiliser'

export const GARDEN_VISITS = 'sanluong_giamsat'

export interface LotVisit {
  /** Lot code, and the key by which all reads select. */
  loCode: string
  loKey: string
  /** `YYYY-MM-DD` */
  ngay: string
  /** Keys of what was looked at, and of the conclusion. */
  topics: string[]
  ketLuan: string
  /** What was found, and what should be done. */
  noiDung: string
  deXuat: string
  /** Where the device was; accuracy in metres. */
  gps: { lat: number; lng: number; acc: number } | null
  /** Addresses, in the order of their upload. */
  photos: string[]
  createdAt: string
  createdBy: string
  createdByName: string
  updatedAt: string
  source: string
  loai?: 'bonphan' | 'nongvu'
}

/** Minutes (`records/field-minutes`) stand here, too, with these members of theirs. */
export const LOT_VISIT_FIELDS: Declaration<
  LotVisit & { bao?: FertiliserAmounts; dtBon?: number; dtLo?: number; so?: object }
> = {
  name: GARDEN_VISITS,
  holds: {
    ngay: { is: 'day', label: 'Ngày', from: '2000-01-01', ahead: 0, usualPast: 60 },
    bao: { is: 'number', label: 'Số bao', unit: 'bao', min: 0, max: 5000, usual: [0, 300], whole: true, many: true },
    dtBon: { is: 'number', label: 'Diện tích thấy đã bón', unit: 'ha', min: 0, max: 300 },
    dtLo: { is: 'number', label: 'Diện tích lô', unit: 'ha', min: 0, max: 300 },
  },
  texts: ['loCode', 'loKey', 'noiDung', 'deXuat', 'ketLuan', 'createdAt', 'createdBy', 'createdByName', 'loai'],
  lists: ['topics', 'photos'],
  lacking: {
    ngay: '',
    loCode: '',
    photos: [],
    topics: [],
    noiDung: '',
    deXuat: '',
    ketLuan: '',
    createdAt: '',
    createdByName: '',
    so: {},
  },
}
