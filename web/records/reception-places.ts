// Where the reception points lie: one document for each of them, under its code. The navigation page reads them, too.

export const RECEPTION_PLACES = 'sanluong_diemtiepnhan'

export interface Place {
  lat: number
  lng: number
  /** Empty: it has no name of its own. */
  ten: string
}

export interface ReceptionPlace {
  idbophan: string
  /** Its production team, and its name, as the catalog had them at the last save. */
  idphongban: string
  ten: string
  /** At least one: a reception point without places has no document. */
  diem: Place[]
  /** ISO time. */
  updatedAt: string
  updatedBy: string
  updatedByName: string
}

/** Older documents hold a single place. */
export interface OldReceptionPlace extends Omit<ReceptionPlace, 'diem'> {
  lat: number | string
  lng: number | string
  ghiChu?: string
}
