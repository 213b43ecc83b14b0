// The cameras in the gardens: where each stands, and under which number its maker knows it.

export const CAMERAS = 'sanluong_cameras'

export interface Camera {
  ten: string
  /** Serial number in capitals; without one it takes no pictures. */
  serial: string
  kenh: string
  lat: number
  lng: number
  /** The lot in which it stands; empty: in none. */
  loCode: string
  loName: string
  ghiChu: string
  createdAt?: string
  createdBy?: string
  updatedAt?: string
  updatedBy?: string
  updatedByName?: string
  deletedAt?: unknown
}

/** A camera as the maker's service lists it. */
export interface CameraDevice {
  serial: string
  ten: string
  kenh: string
}

/** What `sanluongCamSnap` answers. The picture may take some seconds until it can be loaded. */
export interface CameraPicture {
  url: string
  /** ISO time. */
  chupLuc?: string
  /** It was asleep. */
  daDanhThuc?: boolean
}
