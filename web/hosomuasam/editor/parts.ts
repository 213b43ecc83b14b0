// What other subjects bring into the editor's screens. Each sets its part when its file is loaded (`parts.cacBuoc =
// cacBuoc`); until then the screens go without it. Buttons need nothing here: they show as soon as somebody says
// `on('click', '#btnDocBaoGia', …)`.
import type { PackageDocument } from '#hosomuasam/core/document-sets'
import type { Step } from '#hosomuasam/core/steps'
import type { Finding, ProcurementPackage } from '#records/procurement'

export type { Step, Target, Task } from '#hosomuasam/core/steps'

export interface Parts {
  /** Findings of the steps that the package has reached. */
  kiemGoi: (pack: ProcurementPackage) => Finding[]
  cacBuoc: (pack: ProcurementPackage) => Step[]
  /** One past the last when all are done. */
  buocHienTai: (steps: Step[]) => number
  /** Its signed copy is there and valid. */
  daKyHopLe: (pack: ProcurementPackage, paper: PackageDocument) => boolean
  /** Its signed copy with the buttons for it. */
  oBanKy: (paper: PackageDocument) => unknown
  /** Above the documents: what concerns all signed copies. */
  veBanKyChung: () => unknown
  /** Above the figures: the package is a periodic payment. */
  veCanhDinhKy: () => unknown
  /** Files of a column: "0" to "2" quotations, "nt" the contractor's offer, "hd" the invoice. */
  dsTep: (cot: string) => unknown
  /** Reads quotation files that were dropped: "0" to "2", or "gop" for all columns. */
  moDocBaoGia: (cot: string, files: File[]) => unknown
}
export const parts: Partial<Parts> = {}

/** Further tabs by their key, beside the editor's own. */
export const tabViews: Record<string, (pack: ProcurementPackage) => unknown> = {}
