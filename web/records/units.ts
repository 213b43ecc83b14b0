// Units of the company and their reception points: `cansanluong_doi` and `cansanluong_to`. The document's id is the code.
import type { Declaration } from './declaration'

/** A production team or a department. */
export interface Unit {
  /** Code, typed by people ("DV.PB.J"); older records lack it: then the document's id is the code. */
  idphongban: string
  /** "Đội sản xuất Veloa" */
  ten_doi?: string
  /** Earlier names: the weighbridge system goes on writing them, and older harvest has them for ever. */
  tenCu?: string[]
  /** What the personnel office calls its department, where that is another name: written by the server. */
  tenPhong?: string[]
  /** First day of its present name, where another unit bore that before: what is older belongs to the other one. */
  tenTu?: string
  /** Without it the unit is a production team. */
  loai_donvi?: 'sanxuat' | 'phongban'
  /** Beginning of the codes of the team's lots, in capitals: "VA". Departments have none. */
  prefix?: string
  /** The same in older records. */
  maLoPrefix?: string
  updatedAt?: string
}

export const UNIT_FIELDS: Declaration<Unit> = {
  name: 'cansanluong_doi',
  holds: { prefix: { is: 'code', label: 'Tiền tố', written: 'joined' } },
  server: ['tenPhong'],
}

/** In `cansanluong_config`: teams that were deleted, by code. Their harvest and plans stay in the reports. */
export const FORMER_UNITS = 'doi_da_xoa'
export interface FormerUnits {
  map?: Record<string, Pick<Unit, 'ten_doi' | 'prefix' | 'tenCu'> & { deletedAt: string; deletedBy: string }>
}

/** By account: the teams that somebody led or belonged to, with the first day, where it is known, and the last one. */
export const FORMER_TEAMS = 'cansanluong_doi_cu'
export interface FormerTeams {
  doi: Record<string, TimeInTeam>
  /** By his own record, as the server saw it last. */
  hienTai?: string[]
}
interface TimeInTeam {
  tu?: string
  den?: string
  /** He was in charge of it. */
  phuTrach?: true
  /** Since when he is here again, and what stood here before: a slip is taken back on its day. */
  lai?: string
  truoc?: TimeInTeam
}

/** Beginning of the codes of the unit's lots: "VA"; '' when none is set, or the stored one was emptied. */
export const unitPrefix = (unit: Pick<Unit, 'prefix' | 'maLoPrefix'> | null | undefined) =>
  (unit?.prefix ?? unit?.maLoPrefix ?? '').trim().toUpperCase()

/** Everything else is a department. */
export const isProductionTeam = ({ loai_donvi }: Pick<Unit, 'loai_donvi'>) => (loai_donvi || 'sanxuat') === 'sanxuat'

/** Where the latex of a group of workers is received and weighed. */
export interface ReceptionPoint {
  /** Code ("DV.PB.J.BP.4"); older records lack it: then the document's id is the code. */
  idbophan: string
  /** The unit it belongs to; empty: none. */
  idphongban: string
  /** As the weighing stations and the ERP write it ("Tổ SX 2_Jalvo"): shown through `pointLabel`. */
  ten_to?: string
  updatedAt?: string
}

/** In `cansanluong_config`: reception points that were deleted, by code. Slips, hand-overs and pay of their days name them. */
export const FORMER_POINTS = 'diem_da_xoa'
export interface FormerPoints {
  map?: Record<string, Pick<ReceptionPoint, 'idphongban' | 'ten_to'> & { deletedAt: string }>
}
