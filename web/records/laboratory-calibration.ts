// The laboratory's instruments in the calibration list of a year.

export const CALIBRATION_LIST = 'equipCalibrationList'

export interface CalibrationItem {
  id: string
  year: number
  /** Its place in the list. */
  stt?: number
  tenThietBi?: string
  /** The device's number. */
  soHieu?: string
  /** The indicators that it serves, of block rubber and of latex. */
  chiTieuSD?: string[]
  /** The calibration's conclusion: fit, unfit, or none yet. */
  ketLuan?: 'PH' | 'KPH' | ''
}
