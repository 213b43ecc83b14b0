// How green the garden's lots are on satellite pictures. The server's daily job writes it.

export const LOT_CANOPY = 'vetinh_lo'
export const CANOPY_STATE = 'vetinh_meta/trangthai'

/** 0 is bare ground, 0,85 a dense canopy of rubber trees. */
export interface Observation {
  /** Day of the picture. */
  d: string
  v: number
}

export interface LotCanopy {
  /** Lot code. */
  ma?: string
  /** A key of the categories in `sanluong/satellite/core/canopy`. */
  trangThai?: string
  hienTai?: number
  anhMoiNhat?: string
  /** The index 2 to 7 months earlier. */
  moc?: number
  /** The lot's state in the condition book: "KD" is in production. */
  soHienTrang?: string
  /** What somebody found in the lot. */
  xacMinh?: { ketQua?: string; ngay?: string; nguon?: string }
  obs?: Observation[]
}

export interface CanopyState {
  /** Pictures up to this day have been looked at. */
  denNgay?: string
}
