// Company gardens that are handed to people outside the company to tap.
import type { Declaration } from './declaration'

export const OUTSIDE_GARDENS = 'cansanluong_vuon_ngoai'

/** The document's id is the garden's code. */
export interface OutsideGarden {
  /** 1 to 8 capitals or digits ("TLL", "VĐ4"): the end of the vehicle text of the garden's deliveries. */
  ma?: string
  ten: string
  /** Team, and the reception point that takes the latex. */
  idphongban: string
  idbophan: string
  /** Lots. */
  lo: string[]
  /** Hectares of the lots when the garden was saved. */
  dienTich: number
  /** Fully certified, or controlled sources. */
  chungChi: '100P' | 'CS'
  nguoiNhanKhoan: string
  dienThoai: string
  /** Other codes under which Wex may write the garden. */
  maWexKhac: string[]
  ghiChu: string
  /** False: no longer in use. */
  active?: boolean
  createdAt: string
  updatedAt: string
  updatedBy: string
  updatedByName: string
}

/** The yield of the whole company is reckoned with them. */
export const GARDENS_FIELDS: Declaration<OutsideGarden> = {
  name: OUTSIDE_GARDENS,
  holds: { ma: { is: 'code', label: 'Mã vườn', written: 'capitals' } },
  texts: ['ma', 'ten', 'idphongban', 'idbophan', 'chungChi', 'nguoiNhanKhoan', 'dienThoai', 'ghiChu'],
  lists: ['lo', 'maWexKhac'],
  lacking: { lo: [], maWexKhac: [] },
}
